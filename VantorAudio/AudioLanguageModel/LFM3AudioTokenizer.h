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

/// Turns prompts into the numbers of the audio language model's tokens, and what it answers into text: byte
/// pairs, merged as a "tokenizer.json" says.
///
/// `encode` remembers words, so one thread at a time; `decode` may run beside it.
class LFM3AudioTokenizer {
public:
    /// Throws LFM3AudioError `invalidModel`, and the errors of files, JSON and regular expressions.
    explicit LFM3AudioTokenizer(const platform::Path& file);

    /// Added tokens like "<|im_end|>" count wherever they stand.
    std::vector<std::int32_t> encode(std::string_view text);
    /// Unknown tokens are left out, and special ones on request.
    std::string decode(std::span<const std::int32_t> ids, bool skipSpecial) const;

private:
    struct Token {
        std::string text;
        bool isAdded = false; ///< its text stands for itself
        bool isSpecial = false;
    };
    struct AddedToken {
        std::string content;
        std::int32_t id;
    };
    void encodeOrdinary(std::string_view text, std::vector<std::int32_t>& ids);
    std::vector<std::int32_t> bpe(std::string_view word) const;

    std::unordered_map<std::string, std::int32_t> vocab_;
    std::unordered_map<std::int32_t, Token> tokens_;
    PairRanks ranks_;
    std::vector<AddedToken> added_; ///< the longest first
    platform::Regex regex_;         ///< words
    bool ignoreMerges_ = false;     ///< for words that are tokens
    std::unordered_map<std::string, std::vector<std::int32_t>> cache_;
};

} // namespace vantor
