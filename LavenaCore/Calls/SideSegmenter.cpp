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
        utteranceBounds_.emplace_back(utterance.startSample, endOf(utterance));
    if (speaker_ == Speaker::others) return completed;

    if (isFirstFromDevice) addMissed(std::exchange(microphone_, {}).flush(), completed);
    if (const auto sentence = microphone_.feed(samples, at, othersSpeak)) {
        // The segmenter has taken the user's voice for noise, so the sensitive one replaces it. It isn't
        // replaced if it holds an utterance that began before the sentence: that may have words from the
        // previous microphone.
        if (completedUntil() >= sentence->startSample) segmenter_ = microphone_.sensitiveSegmenter();
        addMissed(sentence, completed);
        // The new segmenter may hold an utterance whose beginning the old one has already returned. Then it
        // is ended here, and only the missing parts are added.
        if (completedUntil() < lastUtteranceEnd()) addMissed(segmenter_.flush(), completed);
    }
    // The threshold isn't raised during an utterance, even if the microphone changes, so that its end is
    // heard.
    const bool isUtteranceOpen = completedUntil() < position() && completed.empty();
    const float threshold = microphone_.minThreshold();
    segmenter_.setMinThreshold(isUtteranceOpen ? std::min(threshold, segmenter_.config().minThreshold)
                                               : threshold);
    return completed;
}

std::vector<Utterance> SideSegmenter::flush() {
    std::vector<Utterance> last;
    if (auto utterance = segmenter_.flush()) {
        utteranceBounds_.emplace_back(utterance->startSample, endOf(*utterance));
        last.push_back(std::move(*utterance));
    }
    addMissed(microphone_.flush(), last);
    return last;
}

/// Adds those parts of a sentence that the segmenter has missed, if they contain speech. It hasn't missed
/// what it has returned or still holds.
void SideSegmenter::addMissed(const std::optional<Utterance>& sentence,
                              std::vector<Utterance>& utterances) const {
    if (!sentence) return;
    const std::int64_t end = std::min(endOf(*sentence), completedUntil());
    std::int64_t begin = sentence->startSample;
    const auto addUntil = [&](std::int64_t until) {
        if (until <= begin) return;
        const auto first = sentence->samples.begin() + (begin - sentence->startSample);
        Utterance part{begin, {first, first + (until - begin)}};
        if (QuietSpeechDetector::hasVoice(part.samples)) utterances.push_back(std::move(part));
    };
    for (const auto& [from, until] : utteranceBounds_) {
        addUntil(std::min(from, end));
        begin = std::max(begin, until);
    }
    addUntil(end);
}

} // namespace lavena
