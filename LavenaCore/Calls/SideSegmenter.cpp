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
                                           bool isNewMicrophone) {
    const std::int64_t gap = at - position(); // counts as silence
    std::vector<Utterance> completed = segmenter_.advanceSilence(gap);
    std::ranges::move(segmenter_.feed(samples), std::back_inserter(completed));
    for (const Utterance& utterance : completed)
        utteranceBounds_.emplace_back(utterance.startSample, endOf(utterance));
    if (side_ == Speaker::others) return completed;

    if (isNewMicrophone) { // adds what `segmenter_` has missed from the previous microphone
        addMissedParts(quietSpeech_.flush(), completed);
        quietSpeech_ = {};
    }
    if (const auto quietUtterance = quietSpeech_.feed(samples, at, othersSpeak)) {
        // `segmenter_` takes the user's voice for noise, so a copy of the sensitive segmenter replaces it.
        // But if an utterance that began before the quiet one is still open in `segmenter_`, nothing is
        // replaced: words from the previous microphone could be lost.
        const std::int64_t openUtteranceStart = completedUntil(); // position() if no utterance is open
        const bool hasEarlierUtterance = openUtteranceStart < quietUtterance->startSample;
        if (!hasEarlierUtterance) segmenter_ = quietSpeech_.sensitiveSegmenter();
        addMissedParts(quietUtterance, completed);
        // The open utterance of the new `segmenter_` may begin with speech that the old one has returned.
        // Then end the utterance here, and add only the rest.
        const bool isPartlyReturned = completedUntil() < lastUtteranceEnd();
        if (isPartlyReturned) addMissedParts(segmenter_.flush(), completed);
    }
    // The threshold isn't raised during an utterance, even if the microphone changes, so that its end is
    // heard.
    const bool isUtteranceOpen = completedUntil() < position() && completed.empty();
    const float threshold = quietSpeech_.minThreshold();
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
    addMissedParts(quietSpeech_.flush(), last);
    return last;
}

/// Adds the parts with speech that are neither within `utteranceBounds_`, and so returned already, nor in the
/// open utterance of `segmenter_`, which will be returned later.
void SideSegmenter::addMissedParts(const std::optional<Utterance>& quietUtterance,
                                   std::vector<Utterance>& completed) const {
    if (!quietUtterance) return;
    const std::int64_t end = std::min(endOf(*quietUtterance), completedUntil());
    std::int64_t begin = quietUtterance->startSample;
    const auto addUntil = [&](std::int64_t until) {
        if (until <= begin) return;
        const auto first = quietUtterance->samples.begin() + (begin - quietUtterance->startSample);
        Utterance part{begin, {first, first + (until - begin)}};
        if (QuietSpeechDetector::hasVoice(part.samples)) completed.push_back(std::move(part));
    };
    for (const auto& [from, until] : utteranceBounds_) {
        addUntil(std::min(from, end));
        begin = std::max(begin, until);
    }
    addUntil(end);
}

} // namespace lavena
