#pragma once

#include "Platform/System/Error.h"
#include "Platform/System/Path.h"
#include "VantorAudio/Recognition/BytePairs.h"

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace vantor {

/// Splits text into a model's tokens. Uses byte-pair encoding (BPE), which begins with single characters and
/// joins pairs of neighbours as listed in a "tokenizer.json". Immutable, so thread-safe.
class BpeTokenizer {
public:
    class Error : public platform::Error {
    public:
        enum class Case { fileNotFound, invalidJSON, missingField, unsupportedTokenizerType };
        Error(Case kind, const std::string& text) : platform::Error(text), kind(kind) {}
        Case kind;
    };

    /// Reads the "tokenizer.json" in that folder. Throws Error, platform::FileError and platform::JsonError.
    static BpeTokenizer load(const platform::Path& folder);

    /// Returns the ids of the text's tokens, ignoring case. Each space becomes a word boundary mark.
    /// `prependWordBoundary` adds such a mark at the beginning, too.
    std::vector<int> encode(std::string_view text, bool prependWordBoundary) const;
    /// Whether there is a token for every piece of the text.
    bool canEncode(std::string_view text) const;

private:
    BpeTokenizer() = default;
    std::vector<std::string> pieces(std::string_view text, bool prependWordBoundary) const;
    int idOf(const std::string& piece) const;

    /// The ids of all pieces. The file's "added_tokens" override its "vocab".
    std::unordered_map<std::string, int> vocab_;
    PairRanks ranks_; ///< which pairs to join first
};

} // namespace vantor
