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
    explicit SideSegmenter(Speaker side) : side_(side) {}

    /// position() and completedUntil() return the same as those of SpeechSegmenter.
    std::int64_t position() const { return segmenter_.position(); }
    std::int64_t completedUntil() const { return segmenter_.completedUntil(); }
    /// Returns the position at which the last utterance ended, or 0 if there was none. Speech that was missed
    /// at first, because the microphone is too quiet, doesn't count.
    std::int64_t lastUtteranceEnd() const {
        return utteranceBounds_.empty() ? 0 : utteranceBounds_.back().second;
    }

    /// Takes 16 kHz sound and returns the utterances that end in it. `at` is the position of its first
    /// sample; gaps count as silence. If the microphone turns out to be too quiet, the result includes speech
    /// that was missed before.
    ///
    /// `othersSpeak` tells whether the other people in the meeting are speaking now, and `isNewMicrophone`
    /// whether the microphone has just been opened. Only the user's side needs these two flags.
    std::vector<Utterance> feed(std::span<const float> samples, std::int64_t at, bool othersSpeak,
                                bool isNewMicrophone);
    /// Ends the stream and returns the speech that hasn't been returned yet.
    std::vector<Utterance> flush();

private:
    /// Adds to `completed` those parts of the quiet utterance that `segmenter_` has missed.
    void addMissedParts(const std::optional<Utterance>& quietUtterance,
                        std::vector<Utterance>& completed) const;

    Speaker side_;
    SpeechSegmenter segmenter_;
    QuietSpeechDetector quietSpeech_;
    /// Where the utterances that `segmenter_` has returned begin and end, in samples.
    std::vector<std::pair<std::int64_t, std::int64_t>> utteranceBounds_;
};

} // namespace lavena
