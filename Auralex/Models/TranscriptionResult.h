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

/// The result of a transcription as a plain value.
struct TranscriptionResultStruct {
    std::string text;
    std::vector<TranscriptionSegment> segments;
    std::string language;
    TranscriptionTimings timings;
    std::optional<float> seekTime;

    bool operator==(const TranscriptionResultStruct&) const = default;
    static TranscriptionResultStruct fromJson(const platform::Json& json);
    platform::Json toJson() const; ///< omits "seekTime" if there is none
};

/// The result of a transcription, shared between the threads that write and read it. Each property has its
/// own lock: `result->text.get()`.
class TranscriptionResult {
public:
    TranscriptionResult(std::string text, std::vector<TranscriptionSegment> segments, std::string language,
                        const TranscriptionTimings& timings, std::optional<float> seekTime = std::nullopt);

    tensyl::PropertyLock<std::string> text;
    tensyl::PropertyLock<std::vector<TranscriptionSegment>> segments; ///< in order of time
    tensyl::PropertyLock<std::string> language;                       ///< a code
    tensyl::PropertyLock<TranscriptionTimings> timings;
    /// Where this audio begins in a longer recording, in seconds; absent if it isn't part of one.
    tensyl::PropertyLock<std::optional<float>> seekTime;

    std::vector<WordTiming> allWords() const;
    void logSegments() const; ///< one line each, at debug level
    void logTimings() const;  ///< a report, at info level

    static std::shared_ptr<TranscriptionResult> fromJson(const platform::Json& json);
    platform::Json toJson() const; ///< "seekTime" is null if there is none
};

using TranscriptionResults = std::vector<std::shared_ptr<TranscriptionResult>>;

using platform::Outcome;

/// Returns the values, with nothing for each failed outcome.
std::vector<std::optional<TranscriptionResults>>
toOptionalArrays(const std::vector<Outcome<TranscriptionResults>>& outcomes);

/// Called as the decoding of a window progresses. Runs on background threads, possibly on several at once and
/// even after the transcription has returned, so it must own what it uses. Returning false ends the window
/// early.
using TranscriptionCallback = std::function<std::optional<bool>(const TranscriptionProgress&)>;
/// Called once with the segments of each window, possibly on several threads at once.
using SegmentDiscoveryCallback = std::function<void(const std::vector<TranscriptionSegment>&)>;

} // namespace auralex
