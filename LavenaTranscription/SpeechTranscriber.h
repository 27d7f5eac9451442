#pragma once

#include "LavenaCore/Records/TimedWord.h"

#include <span>
#include <string>
#include <vector>

namespace lavena {

struct RecognisedSpeech {
    std::string text;
    std::vector<TimedWord> words; ///< with times in seconds from the first sample
};

/// Turns 16 kHz mono sound into text. Blocks the caller; throws on failure.
class SpeechTranscriber {
public:
    virtual ~SpeechTranscriber() = default;

    virtual std::string transcribe(std::span<const float> samples) = 0;
    /// Returns the same text as transcribe(), about as fast, and also approximate times of the words. `words`
    /// is empty if the recogniser doesn't know the times.
    virtual RecognisedSpeech transcribeWithRoughTimes(std::span<const float> samples) {
        return {transcribe(samples), {}};
    }
    /// Returns the text with more exact times of the words than transcribeWithRoughTimes(). The text may
    /// differ a little from that of the other functions, and sound with long pauses takes longer.
    virtual RecognisedSpeech transcribeWords(std::span<const float> samples) {
        return {transcribe(samples), {}};
    }
};

} // namespace lavena
