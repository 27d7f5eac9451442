#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <span>
#include <string>
#include <vector>

namespace vantor {

struct SenseVoiceTagScore {
    std::string tag; ///< "en", "HAPPY", "Laughter"
    float probability = 0;
    bool operator==(const SenseVoiceTagScore&) const = default;
};

/// What a recording may be, the most probable first. Empty where the model doesn't say.
struct SenseVoiceTagScores {
    std::vector<SenseVoiceTagScore> language, emotion, event;
    bool operator==(const SenseVoiceTagScores&) const = default;
};

namespace SenseVoiceTagScoring {

struct Candidate {
    int id = 0; ///< the tag's token
    std::string tag;
    bool operator==(const Candidate&) const = default;
};
/// The tags that a vocabulary has for each question.
struct Candidates {
    explicit Candidates(const TokenPieces& vocabulary);
    std::vector<Candidate> language, emotion, event;
};

/// How probable each candidate is among them all, by the scores of one frame.
std::vector<SenseVoiceTagScore> score(std::span<const float> scores, std::span<const Candidate> candidates);

} // namespace SenseVoiceTagScoring
} // namespace vantor
