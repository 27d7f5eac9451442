#pragma once

#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>

namespace lavena {

/// Notices a microphone that nobody turned up: there is a voice in it that speaks while the others are
/// silent, and more quietly than a segmenter expects. One that speaks with them comes out of the user's
/// headphones, or is somebody else's in the room. A value without threads or clocks.
class MicrophoneLevel {
public:
    /// Takes what the microphone heard, at 16 kHz, with the place of the first sample on the user's timeline,
    /// and whether the others were speaking. What is left out was silence. Returns the sentence that ends
    /// there if it lowers the threshold: until then, little of it could be heard.
    std::optional<Utterance> hear(std::span<const float> samples, std::int64_t at, bool othersSpeak);
    /// Ends the stream: returns the open sentence if it would lower the threshold.
    std::optional<Utterance> flush();

    /// The quietest that can be the user's speech: `SpeechSegmenter::Config::minThreshold` for his side.
    float minThreshold() const;
    /// Hears all that may be speech, and doesn't take a quiet voice for noise.
    const SpeechSegmenter& listener() const { return listener_; }

    /// Whether there is as much voice in it as an utterance needs.
    static bool hasVoice(std::span<const float> samples);
    /// How many times louder a whole recording must be for a segmenter to hear everybody in it.
    static float gain(std::span<const float> recording);

private:
    bool showsQuiet(const Utterance& utterance);
    void judge(const Utterance& utterance, bool isOfOthers);

    static constexpr float quietest = 0.002f;
    SpeechSegmenter listener_{{.minThreshold = quietest}}; ///< hears much that is no speech, too
    std::size_t heard_ = 0, heardWithOthers_ = 0;          ///< samples of its open utterance
    int evidence_ = 2; ///< for a quiet microphone; at first a single sentence is enough
};

} // namespace lavena
