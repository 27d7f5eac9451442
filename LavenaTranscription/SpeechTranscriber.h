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

/// Turns 16 kHz mono sound into text. Blocks the caller; throws on failure.
class SpeechTranscriber {
public:
    virtual ~SpeechTranscriber() = default;

    virtual std::string transcribe(std::span<const float> samples) = 0;
    /// Returns the same text, as quickly, with approximate word times.
    virtual RecognisedSpeech transcribeTimed(std::span<const float> samples) {
        return {transcribe(samples), {}};
    }
    /// Returns the text with exact word times. They are decoded together, so the text may differ, and long
    /// pauses take longer. Neither function returns words if the recogniser has no times for them.
    virtual RecognisedSpeech transcribeWords(std::span<const float> samples) {
        return {transcribe(samples), {}};
    }
};

} // namespace lavena
