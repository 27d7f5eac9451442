#pragma once

#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace lavena {

/// Detects that the user's microphone is turned down too far, so that a SpeechSegmenter misses their speech.
/// The evidence is a quiet voice while the others are silent. A voice that is heard while the others speak
/// counts against that, because it may come from the user's headphones or from somebody else in the room. Not
/// thread-safe.
class QuietSpeechDetector {
public:
    /// Takes 16 kHz sound from the microphone. `at` is the position of its first sample; gaps count as
    /// silence. If an utterance ends in this sound and lowers `minThreshold()`, returns the utterance,
    /// because most of it was missed until now.
    std::optional<Utterance> feed(std::span<const float> samples, std::int64_t at, bool othersSpeak);
    /// Ends the stream. Returns the open utterance if it lowers `minThreshold()`.
    std::optional<Utterance> flush();

    /// Returns the quietest level that can be the user's speech. It is meant for
    /// `SpeechSegmenter::Config::minThreshold`.
    float minThreshold() const;
    /// Returns a segmenter that has heard the same sound, but also finds very quiet speech.
    const SpeechSegmenter& sensitiveSegmenter() const { return sensitiveSegmenter_; }

    /// Returns whether the samples contain enough speech for an utterance.
    static bool hasVoice(std::span<const float> samples);
    /// Returns the factor by which a recording must be amplified, so that a segmenter also hears the quiet
    /// voices in it. It is at least 1.
    static float gain(std::span<const float> recording);

private:
    bool updateThreshold(const Utterance& utterance);
    void updateEvidence(const Utterance& utterance, bool isOfOthers);

    static constexpr float quietest = 0.002f; ///< level of the quietest speech that can be detected
    SpeechSegmenter sensitiveSegmenter_{{.minThreshold = quietest}}; ///< also hears much that isn't speech
    std::size_t openSamples_ = 0, openSamplesWithOthers_ = 0;        ///< samples of the open utterance
    int evidence_ = 2; ///< for a quiet microphone; from 4 on, the threshold is lowered
};

} // namespace lavena
