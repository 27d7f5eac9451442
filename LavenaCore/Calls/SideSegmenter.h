#pragma once

#include "LavenaCore/Calls/QuietSpeechDetector.h"
#include "LavenaCore/Calls/SpeechSegmenter.h"
#include "LavenaCore/Records/Speaker.h"

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace lavena {

/// Cuts the sound of one side of a meeting into utterances. Unlike a SpeechSegmenter alone, it also finds the
/// user's speech if their microphone is turned down too far. Not thread-safe.
class SideSegmenter {
public:
    explicit SideSegmenter(Speaker speaker) : speaker_(speaker) {}

    /// These two return the same as those of SpeechSegmenter.
    std::int64_t position() const { return segmenter_.position(); }
    std::int64_t completedUntil() const { return segmenter_.completedUntil(); }
    /// Returns the position at which the last utterance ended, or 0 if there was none. Utterances that were
    /// missed at first don't count.
    std::int64_t lastUtteranceEnd() const {
        return utteranceBounds_.empty() ? 0 : utteranceBounds_.back().second;
    }

    /// Takes 16 kHz sound and returns the utterances that end in it. `at` is the position of its first
    /// sample; gaps count as silence. `isFirstFromDevice` tells that the microphone has just been opened. If
    /// the microphone turns out to be too quiet, the result includes speech that was missed before.
    std::vector<Utterance> feed(std::span<const float> samples, std::int64_t at, bool othersSpeak,
                                bool isFirstFromDevice);
    /// Ends the stream and returns the speech that hasn't been returned yet.
    std::vector<Utterance> flush();

private:
    void addMissed(const std::optional<Utterance>& sentence, std::vector<Utterance>& utterances) const;

    Speaker speaker_;
    SpeechSegmenter segmenter_;
    QuietSpeechDetector microphone_;
    /// Where the segmenter's utterances began and ended, in samples.
    std::vector<std::pair<std::int64_t, std::int64_t>> utteranceBounds_;
};

} // namespace lavena
