#pragma once

#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace lavena {

/// Detects that the user's microphone is turned down so far that a SpeechSegmenter with the default threshold
/// misses their speech. The evidence is a quiet voice while the other people in the meeting are silent. A
/// voice that is heard while they speak reduces the evidence, because it may come from the user's headphones
/// or from somebody else in the room. Not thread-safe.
class QuietSpeechDetector {
public:
    /// Takes 16 kHz sound from the microphone. `at` is the position of its first sample; gaps count as
    /// silence. `othersSpeak` tells whether other people in the meeting are speaking at the same time.
    ///
    /// An utterance that ends in this sound may prove that the microphone is turned down. Then lowers
    /// minThreshold() and returns the utterance, because an ordinary segmenter has missed most of it.
    std::optional<Utterance> feed(std::span<const float> samples, std::int64_t at, bool othersSpeak);
    /// Ends the stream. Returns its last utterance under the same condition as feed().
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
    void updateEvidence(const Utterance& utterance);

    static constexpr float lowThreshold = 0.002f; ///< level of the quietest speech that can be detected
    SpeechSegmenter sensitiveSegmenter_{{.minThreshold = lowThreshold}}; ///< also hears much besides speech
    std::size_t openUtteranceSamples_ = 0; ///< how many samples the unfinished utterance has so far
    std::size_t samplesWithOthers_ = 0;    ///< how many of these were recorded while other people spoke

    /// The evidence that the microphone is turned down. Each quiet sentence of the user adds 2, and noise or
    /// a voice while others speak can take 1 away. From `enoughEvidence` on, the microphone counts as turned
    /// down. With `nearlyEnough`, as at the beginning, a single quiet sentence suffices.
    static constexpr int evidenceOfSentence = 2, enoughEvidence = 4;
    static constexpr int nearlyEnough = enoughEvidence - evidenceOfSentence;
    int evidence_ = nearlyEnough;
};

} // namespace lavena
