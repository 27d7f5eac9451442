#pragma once

#include "Platform/Text/Characters.h"
#include "TensylCore/Tokenizers/TokenizerModel.h"

#include <cstdint>

namespace tensyl {

/// Splits text into tokens with byte-pair encoding (BPE). At first, each character is a symbol. Neighbouring
/// symbols then merge in the order of the model's list, such as "t" and "h" to "th". Text that isn't in the
/// vocabulary becomes one token per byte, such as "<0x0A>".
class BPETokenizer : public TokenizingModel {
public:
    /// Throws TokenizerError.
    BPETokenizer(const Config& tokenizerConfig, const Config& tokenizerData, const TokenIds& addedTokens);

    std::vector<std::string> tokenize(std::string_view text) const override;
    std::optional<int> convertTokenToId(std::string_view token) const override;
    std::optional<std::string> convertIdToToken(int id) const override;

    /// Returns the symbols that remain after all merges, separated by spaces.
    std::string bpe(std::string_view token) const;
    static std::vector<std::string> hexaEncode(std::string_view text); ///< such as "<0x0A>"
    /// Reads merges written as "a b" or ["a", "b"]. Returns nothing if there is no list.
    static std::optional<std::vector<std::vector<std::string>>> mergesFromConfig(const Config& merges);

private:
    /// The numbers of two neighbouring symbols.
    struct BytePair {
        int a, b;
        bool operator==(const BytePair&) const = default;
    };
    /// Multiplies by 2^64 divided by the golden ratio, which spreads the hashes well. The lowest 16 bits,
    /// which are the least mixed, are dropped.
    struct PairHash {
        std::size_t operator()(BytePair pair) const {
            return (static_cast<std::uint64_t>(static_cast<unsigned>(pair.a)) << 32 |
                    static_cast<unsigned>(pair.b)) *
                       0x9e3779b97f4a7c15u >>
                   16;
        }
    };
    struct Merge {
        int rank;         ///< position in the model's list; lower ranks merge first
        int mergedNumber; ///< number of the symbol that results
    };

    const Merge* mergeOf(int a, int b) const;
    std::vector<std::string_view> mergedSymbols(std::string_view token) const;

    std::unordered_map<BytePair, Merge, PairHash> merges_;
    /// A number for each symbol that occurs in merges, even if it isn't a token of the vocabulary.
    std::unordered_map<std::string, int, platform::text::Hash, platform::text::Equal> symbolNumbers_;
    TokenIds tokensToIds_;
    std::unordered_map<int, std::string> idsToTokens_;
};

} // namespace tensyl
