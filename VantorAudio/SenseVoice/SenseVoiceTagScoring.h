#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <span>
#include <string>
#include <vector>

namespace vantor {

/// A tag, which names a language, an emotion or a kind of sound, and its probability.
struct SenseVoiceTagScore {
    std::string tag; ///< for example "en", "HAPPY" or "Laughter"
    float probability = 0;
    bool operator==(const SenseVoiceTagScore&) const = default;
};

/// The possible tags of a recording in each category, most probable first. A list is empty if the model
/// returns no tags.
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
/// The tags that a vocabulary has in each category.
struct Candidates {
    explicit Candidates(const TokenPieces& vocabulary);
    std::vector<Candidate> language, emotion, event;
};

/// Returns the probability of each candidate compared with the others. `scores` are the model's scores of all
/// tokens for one frame.
std::vector<SenseVoiceTagScore> score(std::span<const float> scores, std::span<const Candidate> candidates);

} // namespace SenseVoiceTagScoring
} // namespace vantor
