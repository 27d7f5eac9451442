#include "VantorAudio/SenseVoice/SenseVoiceTagScoring.h"

#include "Platform/Text/Forms.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <string_view>

namespace vantor::SenseVoiceTagScoring {

namespace {

constexpr std::array emotions{"HAPPY",     "SAD",       "ANGRY", "NEUTRAL",    "FEARFUL",
                              "DISGUSTED", "SURPRISED", "OTHER", "EMO_UNKNOWN"};
constexpr std::array events{"Speech", "BGM",   "Laughter", "Applause",     "Cry",      "Sneeze",
                            "Breath", "Cough", "Sing",     "Speech_Noise", "Event_UNK"};

} // namespace

Candidates::Candidates(const TokenPieces& vocabulary) {
    constexpr std::string_view before = "<|", after = "|>";
    std::map<std::string, int, std::less<>> tags; // names with ids
    for (const auto& [id, piece] : vocabulary) {
        if (piece.size() <= before.size() + after.size() || !piece.starts_with(before) ||
            !piece.ends_with(after))
            continue;
        const auto name = piece.substr(before.size(), piece.size() - before.size() - after.size());
        const auto [tag, isNew] = tags.emplace(name, id);
        if (!isNew) tag->second = std::min(tag->second, id); // the vocabulary has the tag twice
    }
    const auto find = [&](const auto& names) {
        std::vector<Candidate> found;
        for (const std::string_view name : names)
            if (const auto tag = tags.find(name); tag != tags.end())
                found.push_back({tag->second, tag->first});
        return found;
    };
    emotion = find(emotions);
    event = find(events);
    // Tags in lower case are languages, except those for the text's form, which contain "itn".
    for (const auto& [name, id] : tags)
        if (platform::text::lowercased(name) == name && name.find("itn") == name.npos)
            language.push_back({id, name});
    std::ranges::sort(language, {}, &Candidate::id);
}

std::vector<SenseVoiceTagScore> score(std::span<const float> scores, std::span<const Candidate> candidates) {
    std::vector<SenseVoiceTagScore> tags;
    std::vector<float> tagScores;
    for (const Candidate& candidate : candidates) {
        if (candidate.id < 0 || candidate.id >= std::ssize(scores)) continue;
        const float tagScore = scores[std::size_t(candidate.id)];
        if (!std::isfinite(tagScore)) continue;
        tags.push_back({.tag = candidate.tag});
        tagScores.push_back(tagScore);
    }
    if (tags.empty()) return tags;
    // Subtracting the greatest score prevents an overflow, and doesn't change the probabilities.
    const float greatest = std::ranges::max(tagScores);
    float sum = 0;
    for (std::size_t i = 0; i < tags.size(); ++i) {
        tags[i].probability = std::exp(tagScores[i] - greatest);
        sum += tags[i].probability;
    }
    for (SenseVoiceTagScore& tag : tags) tag.probability /= sum;
    std::ranges::stable_sort(tags, std::greater<>(), &SenseVoiceTagScore::probability);
    return tags;
}

} // namespace vantor::SenseVoiceTagScoring
