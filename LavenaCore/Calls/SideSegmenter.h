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

/// Cuts one side of a meeting into utterances, even if the user's microphone is turned down too far. A value
/// type without threads or a clock of its own.
class SideSegmenter {
public:
    explicit SideSegmenter(Speaker speaker) : speaker_(speaker) {}

    /// As in `SpeechSegmenter`.
    std::int64_t position() const { return segmenter_.position(); }
    std::int64_t returnedUntil() const { return segmenter_.returnedUntil(); }
    /// Returns where the last utterance ended, not counting those that were missed at first.
    std::int64_t spokenUntil() const { return spoken_.empty() ? 0 : spoken_.back().second; }

    /// Takes 16 kHz sound, with the position of its first sample; gaps count as silence. Returns the
    /// utterances that end there, and the missed parts of the one that reveals a quiet microphone.
    std::vector<Utterance> feed(std::span<const float> samples, std::int64_t at, bool othersSpeak,
                                bool isFirstFromDevice);
    /// Ends the stream and returns what is still open.
    std::vector<Utterance> flush();

private:
    void addMissed(const std::optional<Utterance>& sentence, std::vector<Utterance>& utterances) const;

    Speaker speaker_;
    SpeechSegmenter segmenter_;
    MicrophoneLevel microphone_;
    /// Where the segmenter's utterances began and ended, in samples.
    std::vector<std::pair<std::int64_t, std::int64_t>> spoken_;
};

} // namespace lavena
