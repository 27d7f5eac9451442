#pragma once

#include "Platform/System/Error.h"
#include "Platform/System/Path.h"
#include "VantorAudio/Recognition/BytePairs.h"

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace vantor {

/// Splits a text into the pieces that a model knows, by the byte-pair encoding of a "tokenizer.json". Never
/// changes: any thread.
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

    /// Letter case doesn't count. Each space becomes the mark of a word's start; `prependWordBoundary` puts
    /// one in front of the text, too.
    std::vector<int> encode(std::string_view text, bool prependWordBoundary) const;
    /// Whether there is a token for every piece of the text.
    bool knows(std::string_view text) const;

private:
    BpeTokenizer() = default;
    std::vector<std::string> pieces(std::string_view text, bool prependWordBoundary) const;
    int idOf(const std::string& piece) const;

    std::unordered_map<std::string, int> vocab_; ///< added tokens go before the model's own
    PairRanks ranks_;
};

} // namespace vantor
