#include "VantorAudio/SenseVoice/SenseVoiceTagScoring.h"

#include "Platform/Text/Forms.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <limits>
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
    std::map<std::string, int, std::less<>> tags;
    for (const auto& [id, piece] : vocabulary) {
        if (piece.size() <= before.size() + after.size() || !piece.starts_with(before) ||
            !piece.ends_with(after))
            continue;
        const auto [known, isNew] =
            tags.emplace(piece.substr(before.size(), piece.size() - before.size() - after.size()), id);
        if (!isNew) known->second = std::min(known->second, id);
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
    std::vector<SenseVoiceTagScore> kept;
    float greatest = -std::numeric_limits<float>::infinity();
    for (const Candidate& candidate : candidates) {
        if (candidate.id < 0 || candidate.id >= std::ssize(scores)) continue;
        const float value = scores[std::size_t(candidate.id)];
        if (!std::isfinite(value)) continue;
        kept.push_back({candidate.tag, value});
        greatest = std::max(greatest, value);
    }
    float sum = 0;
    for (SenseVoiceTagScore& tagScore : kept)
        sum += tagScore.probability = std::exp(tagScore.probability - greatest);
    for (SenseVoiceTagScore& tagScore : kept) tagScore.probability /= sum;
    std::ranges::stable_sort(kept, std::greater<>(), &SenseVoiceTagScore::probability);
    return kept;
}

} // namespace vantor::SenseVoiceTagScoring
