#pragma once

#include "Platform/Json/Json.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace auralex {

/// The log probabilities of tokens at one position in a text, by token id. There is nearly always a single
/// entry, which is stored without an allocation.
class TokenLogProbs {
public:
    TokenLogProbs() = default;
    TokenLogProbs(int token, float logProb) : first_(Entry{token, logProb}) {}

    std::optional<float> find(int token) const;
    void set(int token, float logProb);
    std::size_t size() const { return first_ ? 1 + others_.size() : 0; }
    /// Compares the entries regardless of their order.
    bool operator==(const TokenLogProbs& other) const;

    static TokenLogProbs fromJson(const platform::Json& json);
    platform::Json toJson() const;

private:
    struct Entry {
        int token;
        float logProb;
    };
    std::optional<Entry> first_;
    std::vector<Entry> others_;
};

/// A word and its times, in seconds from the start of the audio.
struct WordTiming {
    std::string word; ///< with its leading space
    std::vector<int> tokens;
    float start = 0;
    float end = 0;
    float probability = 0;

    float duration() const { return end - start; }
    bool operator==(const WordTiming&) const = default;

    static WordTiming fromJson(const platform::Json& json);
    platform::Json toJson() const;
};

/// A part of the text, such as a sentence, with its times.
struct TranscriptionSegment {
    std::int64_t id = 0;
    std::int64_t seek = 0; ///< position of its window in the audio, in samples
    float start = 0;       ///< seconds from the start of the audio
    float end = 0;
    std::string text;
    std::vector<int> tokens;
    std::vector<TokenLogProbs> tokenLogProbs; ///< one per token
    // The next four values describe the window's whole text, as in DecodingResult.
    float temperature = 0;
    float avgLogprob = 0;
    float compressionRatio = 0;
    float noSpeechProb = 0;
    std::optional<std::vector<WordTiming>> words; ///< absent unless the times of words were requested

    float duration() const { return end - start; }
    bool operator==(const TranscriptionSegment&) const = default;

    static TranscriptionSegment fromJson(const platform::Json& json);
    platform::Json toJson() const;
};

} // namespace auralex
