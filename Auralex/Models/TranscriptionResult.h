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
    platform::Json toJson() const; ///< without "seekTime" when there is none
};

/// The result of a transcription, shared between those who make it and those who read it. Each property has a
/// lock of its own: `result->text.get()`.
class TranscriptionResult {
public:
    TranscriptionResult(std::string text, std::vector<TranscriptionSegment> segments, std::string language,
                        const TranscriptionTimings& timings, std::optional<float> seekTime = std::nullopt);

    tensyl::PropertyLock<std::string> text;
    tensyl::PropertyLock<std::vector<TranscriptionSegment>> segments; ///< in order of time
    tensyl::PropertyLock<std::string> language;                       ///< a code
    tensyl::PropertyLock<TranscriptionTimings> timings;
    /// Where this audio begins within a longer recording, in seconds; set for a part of one.
    tensyl::PropertyLock<std::optional<float>> seekTime;

    std::vector<WordTiming> allWords() const;
    void logSegments() const; ///< a line each, for debugging
    void logTimings() const;  ///< a report, as information

    static std::shared_ptr<TranscriptionResult> fromJson(const platform::Json& json);
    platform::Json toJson() const; ///< "seekTime" is null when there is none
};

using TranscriptionResults = std::vector<std::shared_ptr<TranscriptionResult>>;

using platform::Outcome;

/// Nothing where the work failed.
std::vector<std::optional<TranscriptionResults>>
toOptionalArrays(const std::vector<Outcome<TranscriptionResults>>& outcomes);

/// Hears how a window's decoding goes on, on threads that wait for nobody: possibly on several at once, and
/// possibly still when the transcription has returned, so it must own what it uses. False ends that window
/// early.
using TranscriptionCallback = std::function<std::optional<bool>(const TranscriptionProgress&)>;
/// Hears the segments of each window, once, possibly on several threads at once.
using SegmentDiscoveryCallback = std::function<void(const std::vector<TranscriptionSegment>&)>;

} // namespace auralex
