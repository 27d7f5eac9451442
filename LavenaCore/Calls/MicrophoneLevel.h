#pragma once

#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace lavena {

/// Detects a microphone that is turned down too far: it picks up a voice that speaks while the others are
/// silent, but more quietly than a segmenter expects. A voice that speaks at the same time as the others
/// comes from the user's headphones or from somebody else in the room. A value type without threads or a
/// clock of its own.
class MicrophoneLevel {
public:
    /// Takes 16 kHz sound from the microphone, with the position of its first sample on the user's timeline,
    /// and whether the others were speaking. Gaps count as silence. Returns the utterance that ends there if
    /// it lowers the threshold, as little of it could be heard until then.
    std::optional<Utterance> feed(std::span<const float> samples, std::int64_t at, bool othersSpeak);
    /// Ends the stream. Returns the open utterance if it lowers the threshold.
    std::optional<Utterance> flush();

    /// Returns the quietest level that can be the user's speech: `SpeechSegmenter::Config::minThreshold` for
    /// the microphone side.
    float minThreshold() const;
    /// A segmenter that hears everything that may be speech, and doesn't mistake a quiet voice for noise.
    const SpeechSegmenter& sensitiveSegmenter() const { return sensitiveSegmenter_; }

    /// Returns whether the samples have as much voice as an utterance needs.
    static bool hasVoice(std::span<const float> samples);
    /// Returns how many times louder a whole recording must be for a segmenter to hear everybody in it.
    static float gain(std::span<const float> recording);

private:
    bool lowersThreshold(const Utterance& utterance);
    void judge(const Utterance& utterance, bool isOfOthers);

    static constexpr float quietest = 0.002f;
    SpeechSegmenter sensitiveSegmenter_{{.minThreshold = quietest}}; ///< also hears much that isn't speech
    std::size_t heard_ = 0, heardWithOthers_ = 0;                    ///< samples of its open utterance
    int evidence_ = 2; ///< for a quiet microphone; at first a single sentence is enough
};

} // namespace lavena
