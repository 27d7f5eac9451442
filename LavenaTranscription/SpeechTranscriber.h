#pragma once

#include "LavenaCore/Records/TimedWord.h"

#include <span>
#include <string>
#include <vector>

namespace lavena {

struct RecognisedSpeech {
    std::string text;
    std::vector<TimedWord> words; ///< seconds from the first sample
};

/// Turns 16 kHz mono sound into text. Blocks its caller and throws what goes wrong.
class SpeechTranscriber {
public:
    virtual ~SpeechTranscriber() = default;

    virtual std::string transcribe(std::span<const float> samples) = 0;
    /// The same text, as quickly, with about when each word was said.
    virtual RecognisedSpeech transcribeTimed(std::span<const float> samples) {
        return {transcribe(samples), {}};
    }
    /// With exact times. The recogniser listens for these, too: the text may be another one, and where a
    /// pause is long, this takes longer. Neither has words where the recogniser has no times for them.
    virtual RecognisedSpeech transcribeWords(std::span<const float> samples) {
        return {transcribe(samples), {}};
    }
};

} // namespace lavena
