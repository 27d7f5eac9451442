#pragma once

#include "Platform/System/Path.h"
#include "Platform/Text/Regex.h"
#include "VantorAudio/Recognition/BytePairs.h"

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace vantor {

/// Converts prompts into token ids of the audio language model, and its answers into text. Uses byte-pair
/// encoding: frequent words are a single token, and others are composed of several. The tokens are from a
/// "tokenizer.json".
///
/// `encode` has a cache, so only one thread at a time may call it; `decode` may run in parallel.
class LFM3AudioTokenizer {
public:
    /// Throws LFM3AudioError `invalidModel`, and the errors of files, JSON and regular expressions.
    explicit LFM3AudioTokenizer(const platform::Path& file);

    /// Also recognises tokens that aren't part of the language, such as "<|im_end|>".
    std::vector<std::int32_t> encode(std::string_view text);
    /// Skips unknown tokens and, with `skipSpecial`, special ones.
    std::string decode(std::span<const std::int32_t> ids, bool skipSpecial) const;

private:
    struct Token {
        std::string text;
        bool isAdded = false; ///< its text is literal, not encoded bytes
        bool isSpecial = false;
    };
    struct AddedToken {
        std::string content;
        std::int32_t id;
    };
    /// Encodes text that contains no added tokens, and appends the ids to `ids`.
    void encodeOrdinary(std::string_view text, std::vector<std::int32_t>& ids);
    /// Splits a word into tokens by byte-pair encoding (BPE).
    std::vector<std::int32_t> bpe(std::string_view word) const;

    std::unordered_map<std::string, std::int32_t> vocab_; ///< id of each token
    std::unordered_map<std::int32_t, Token> tokens_;
    PairRanks ranks_;
    std::vector<AddedToken> added_; ///< longest first
    platform::Regex regex_;         ///< matches words
    bool ignoreMerges_ = false;     ///< whether a word that is itself a token stays whole in any case
    std::unordered_map<std::string, std::vector<std::int32_t>> cache_; ///< ids of earlier words
};

} // namespace vantor
