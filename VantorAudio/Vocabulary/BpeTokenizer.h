#pragma once

#include "Platform/System/Error.h"
#include "Platform/System/Path.h"
#include "VantorAudio/Recognition/BytePairs.h"

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace vantor {

/// Splits text into a model's tokens, using the byte-pair encoding of a "tokenizer.json". Immutable, so
/// thread-safe.
class BpeTokenizer {
public:
    class Error : public platform::Error {
    public:
        enum class Case { fileNotFound, invalidJSON, missingField, unsupportedTokenizerType };
        Error(Case kind, const std::string& text) : platform::Error(text), kind(kind) {}
        Case kind;
    };

    /// Reads the file in that folder. Throws Error, platform::FileError and platform::JsonError.
    static BpeTokenizer load(const platform::Path& folder);

    /// Ignores case. Each space becomes a word boundary mark; `prependWordBoundary` puts one first, too.
    std::vector<int> encode(std::string_view text, bool prependWordBoundary) const;
    /// Whether there is a token for every piece of the text.
    bool canEncode(std::string_view text) const;

private:
    BpeTokenizer() = default;
    std::vector<std::string> pieces(std::string_view text, bool prependWordBoundary) const;
    int idOf(const std::string& piece) const;

    std::unordered_map<std::string, int> vocab_; ///< added tokens override the model's own
    PairRanks ranks_;
};

} // namespace vantor
