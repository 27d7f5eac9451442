#pragma once

#include "Platform/Text/Characters.h"
#include "TensylCore/Tokenizers/TokenizerModel.h"

#include <cstdint>

namespace tensyl {

/// Byte-pair encoding: neighbouring symbols merge in the order of the model's merge list. Text that is
/// missing from the vocabulary becomes byte tokens ("<0x0A>"), never the unknown token.
class BPETokenizer : public TokenizingModel {
public:
    /// Throws TokenizerError.
    BPETokenizer(const Config& tokenizerConfig, const Config& tokenizerData, const TokenIds& addedTokens);

    std::vector<std::string> tokenize(std::string_view text) const override;
    std::optional<int> convertTokenToId(std::string_view token) const override;
    std::optional<std::string> convertIdToToken(int id) const override;

    /// Returns the symbols that remain after all merges, separated by spaces.
    std::string bpe(std::string_view token) const;
    static std::vector<std::string> hexaEncode(std::string_view text);
    /// Reads merges written as "a b" or ["a", "b"]. Returns nothing if there is no list.
    static std::optional<std::vector<std::vector<std::string>>> mergesFromConfig(const Config& merges);

private:
    /// Two neighbouring symbols, by number.
    struct BytePair {
        int a, b;
        bool operator==(const BytePair&) const = default;
    };
    struct PairHash {
        std::size_t operator()(BytePair pair) const {
            return (static_cast<std::uint64_t>(static_cast<unsigned>(pair.a)) << 32 |
                    static_cast<unsigned>(pair.b)) *
                       0x9e3779b97f4a7c15u >>
                   16;
        }
    };
    struct Merge {
        int rank;   ///< the lowest merges first
        int symbol; ///< the result of the merge
    };

    const Merge* mergeOf(int a, int b) const;
    std::vector<std::string_view> mergedSymbols(std::string_view token) const;

    std::unordered_map<BytePair, Merge, PairHash> bpeRanks_;
    std::unordered_map<std::string, int, platform::text::Hash, platform::text::Equal> symbols_;
    TokenIds tokensToIds_;
    std::unordered_map<int, std::string> idsToTokens_;
};

} // namespace tensyl
