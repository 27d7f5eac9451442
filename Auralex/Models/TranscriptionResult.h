#pragma once

#include "Auralex/Models/TranscriptionSegment.h"
#include "Auralex/Models/TranscriptionTimings.h"
#include "Platform/Tasks/Outcome.h"
#include "TensylCore/Runtime/Concurrency.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace auralex {

/// The result of a transcription as a plain value, without the locks of a TranscriptionResult.
struct TranscriptionResultStruct {
    std::string text;
    std::vector<TranscriptionSegment> segments;
    std::string language;
    TranscriptionTimings timings;
    std::optional<float> seekTime; ///< where the audio begins in a longer recording, in seconds

    bool operator==(const TranscriptionResultStruct&) const = default;
    static TranscriptionResultStruct fromJson(const platform::Json& json);
    platform::Json toJson() const; ///< omits "seekTime" if there is none
};

/// The result of a transcription. Several threads may share it, because each property has its own lock:
/// `text.get()` returns a copy.
class TranscriptionResult {
public:
    TranscriptionResult(std::string text, std::vector<TranscriptionSegment> segments, std::string language,
                        const TranscriptionTimings& timings, std::optional<float> seekTime = std::nullopt);

    tensyl::PropertyLock<std::string> text;
    tensyl::PropertyLock<std::vector<TranscriptionSegment>> segments; ///< in the order of transcription
    tensyl::PropertyLock<std::string> language;                       ///< a code
    tensyl::PropertyLock<TranscriptionTimings> timings;
    /// The position of this chunk in seconds, if the audio was transcribed in chunks. Otherwise absent.
    tensyl::PropertyLock<std::optional<float>> seekTime;

    std::vector<WordTiming> allWords() const;
    void logSegments() const; ///< logs one line for each segment, at debug level
    void logTimings() const;  ///< logs a report, at info level

    static std::shared_ptr<TranscriptionResult> fromJson(const platform::Json& json);
    platform::Json toJson() const; ///< "seekTime" is null if there is none
};

using TranscriptionResults = std::vector<std::shared_ptr<TranscriptionResult>>;

using platform::Outcome;

/// Returns the value of each outcome, or nothing for one that failed.
std::vector<std::optional<TranscriptionResults>>
toOptionalArrays(const std::vector<Outcome<TranscriptionResults>>& outcomes);

/// Receives the progress of a window while it is decoded. If it returns false, this attempt to decode the
/// window ends. If it returns true or nothing, the decoder continues.
///
/// Calls come from background threads, possibly from several at once. They may come even after the
/// transcription has returned, so the callback must own what it uses.
using TranscriptionCallback = std::function<std::optional<bool>(const TranscriptionProgress&)>;
/// Receives the segments of each window when it is finished, possibly on several threads at once.
using SegmentDiscoveryCallback = std::function<void(const std::vector<TranscriptionSegment>&)>;

} // namespace auralex
