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
    /// Without words where the recogniser has no times for them.
    virtual RecognisedSpeech transcribeWords(std::span<const float> samples) {
        return {transcribe(samples), {}};
    }
};

} // namespace lavena
