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
    /// Does the same as transcribe(), about as fast, and also returns approximate times of the words. `words`
    /// is empty if the recogniser can't tell them.
    virtual RecognisedSpeech transcribeWithRoughTimes(std::span<const float> samples) {
        return {transcribe(samples), {}};
    }
    /// Does the same with more exact times. The text may differ from that of the other two functions, and
    /// sound with long pauses takes longer.
    virtual RecognisedSpeech transcribeWords(std::span<const float> samples) {
        return {transcribe(samples), {}};
    }
};

} // namespace lavena
