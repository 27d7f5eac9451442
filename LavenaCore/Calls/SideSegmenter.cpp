#include "LavenaCore/Calls/SideSegmenter.h"

#include <algorithm>
#include <iterator>

namespace lavena {

namespace {

std::int64_t endOf(const Utterance& utterance) {
    return utterance.startSample + std::int64_t(utterance.samples.size());
}

} // namespace

std::vector<Utterance> SideSegmenter::feed(std::span<const float> samples, std::int64_t at, bool othersSpeak,
                                           bool isFirstFromDevice) {
    std::vector<Utterance> completed = segmenter_.advanceSilence(at - position());
    std::ranges::move(segmenter_.feed(samples), std::back_inserter(completed));
    for (const Utterance& utterance : completed)
        spoken_.emplace_back(utterance.startSample, endOf(utterance));
    if (speaker_ == Speaker::others) return completed;

    if (isFirstFromDevice) addMissed(std::exchange(microphone_, {}).flush(), completed);
    if (const auto sentence = microphone_.feed(samples, at, othersSpeak)) {
        // The old segmenter took the user's voice for noise. But it may still hold words from the previous
        // microphone.
        if (returnedUntil() >= sentence->startSample) segmenter_ = microphone_.sensitiveSegmenter();
        addMissed(sentence, completed);
        // If the sentence goes on, the new segmenter may hold words that the old one has already returned.
        if (returnedUntil() < spokenUntil()) addMissed(segmenter_.flush(), completed);
    }
    // The threshold isn't raised during a sentence, even if the microphone changes, so that its end is heard.
    const bool isUtteranceOpen = returnedUntil() < position() && completed.empty();
    const float threshold = microphone_.minThreshold();
    segmenter_.setMinThreshold(isUtteranceOpen ? std::min(threshold, segmenter_.config().minThreshold)
                                               : threshold);
    return completed;
}

std::vector<Utterance> SideSegmenter::flush() {
    std::vector<Utterance> last;
    if (auto utterance = segmenter_.flush()) {
        spoken_.emplace_back(utterance->startSample, endOf(*utterance));
        last.push_back(std::move(*utterance));
    }
    addMissed(microphone_.flush(), last);
    return last;
}

/// Adds the parts of a sentence that the segmenter has neither returned nor still holds, if they contain
/// speech.
void SideSegmenter::addMissed(const std::optional<Utterance>& sentence,
                              std::vector<Utterance>& utterances) const {
    if (!sentence) return;
    const std::int64_t end = std::min(endOf(*sentence), returnedUntil());
    std::int64_t begin = sentence->startSample;
    const auto addUntil = [&](std::int64_t until) {
        if (until <= begin) return;
        const auto first = sentence->samples.begin() + (begin - sentence->startSample);
        Utterance part{begin, {first, first + (until - begin)}};
        if (MicrophoneLevel::hasVoice(part.samples)) utterances.push_back(std::move(part));
    };
    for (const auto& [from, until] : spoken_) {
        addUntil(std::min(from, end));
        begin = std::max(begin, until);
    }
    addUntil(end);
}

} // namespace lavena
