#pragma once

#include "LavenaCore/Calls/MicrophoneLevel.h"
#include "LavenaCore/Calls/SpeechSegmenter.h"
#include "LavenaCore/Records/Speaker.h"

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

namespace lavena {

/// Cuts one side of a call into utterances, the user's also where nobody turned up his microphone. A value
/// without threads or clocks.
class SideSegmenter {
public:
    explicit SideSegmenter(Speaker speaker) : speaker_(speaker) {}

    /// As in `SpeechSegmenter`.
    std::int64_t position() const { return segmenter_.position(); }
    std::int64_t returnedUntil() const { return segmenter_.returnedUntil(); }
    /// Where the last utterance ended. One that was missed at first doesn't count.
    std::int64_t spokenUntil() const { return spoken_.empty() ? 0 : spoken_.back().second; }

    /// Takes 16 kHz sound, with the place of its first sample: what is left out was silence. Returns the
    /// utterances that end there, and what was missed of the one that shows how quiet the user's device is.
    std::vector<Utterance> feed(std::span<const float> samples, std::int64_t at, bool othersSpeak,
                                bool isFromNextDevice);
    /// Ends the stream: returns what is still open.
    std::vector<Utterance> flush();

private:
    void addMissed(const std::optional<Utterance>& sentence, std::vector<Utterance>& utterances) const;

    Speaker speaker_;
    SpeechSegmenter segmenter_;
    MicrophoneLevel microphone_;
    /// Where the segmenter's utterances began and ended.
    std::vector<std::pair<std::int64_t, std::int64_t>> spoken_;
};

} // namespace lavena
