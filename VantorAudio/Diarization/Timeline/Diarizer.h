#pragma once

#include "Platform/System/Path.h"
#include "VantorAudio/Diarization/Timeline/DiarizerTimeline.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

namespace vantor {

/// Live diarization: takes audio in pieces of any length, and collects the speakers' segments in a timeline.
///
///     diarizer.addAudio(samples, 48000);
///     if (const auto update = diarizer.process()) show(update->finalizedSegments);
///
/// The default sample rate is the model's. One caller at a time, but the timeline is thread-safe. Functions
/// that need a model throw if there is none.
class Diarizer {
public:
    virtual ~Diarizer() = default;

    virtual bool isAvailable() const = 0; ///< there is a model
    virtual std::int64_t numFramesProcessed() const = 0;
    virtual std::optional<std::int64_t> targetSampleRate() const = 0; ///< the model's
    virtual std::optional<double> modelFrameHz() const = 0;
    virtual std::optional<std::int64_t> numSpeakers() const = 0; ///< maximum
    virtual std::shared_ptr<DiarizerTimeline> timeline() const = 0;

    virtual void addAudio(std::span<const float> samples, std::optional<double> sourceSampleRate = {}) = 0;
    /// Processes the audio so far. Returns nothing if that isn't enough for the model yet.
    virtual std::optional<DiarizerTimelineUpdate> process() = 0;
    std::optional<DiarizerTimelineUpdate> process(std::span<const float> samples,
                                                  std::optional<double> sourceSampleRate = {}) {
        addAudio(samples, sourceSampleRate);
        return process();
    }
    /// Ends the stream, and returns what the model was still holding back; nothing the second time.
    virtual std::optional<DiarizerTimelineUpdate> finalizeSession() = 0;

    /// Gets the numbers of processed and total samples, at the model's rate, and of processed chunks.
    using ProgressCallback =
        std::function<void(std::int64_t samples, std::int64_t total, std::int64_t chunks)>;
    struct CompleteOptions {
        /// By default, enrolled speakers stay if nobody has spoken since: they are for this recording.
        std::optional<bool> keepingEnrolledSpeakers = {};
        bool finalizeOnCompletion = true;
        ProgressCallback progressCallback = {};
    };
    /// Processes a whole recording and discards everything before it.
    virtual std::shared_ptr<DiarizerTimeline> processComplete(std::span<const float> samples,
                                                              std::optional<double> sourceSampleRate,
                                                              const CompleteOptions& options) = 0;
    virtual std::shared_ptr<DiarizerTimeline> processComplete(const platform::Path& audioFile,
                                                              const CompleteOptions& options) = 0;

    /// Learns a voice from a clip in which nobody else speaks. Returns null if no slot responds to it, or
    /// only one that has a name and `overwritingAssignedSpeakerName` is false. Nothing changes then, or if it
    /// throws. On success, the timeline is empty except for its speakers.
    virtual std::shared_ptr<DiarizerSpeaker> enrollSpeaker(std::span<const float> samples,
                                                           std::optional<double> sourceSampleRate,
                                                           const std::optional<std::string>& name,
                                                           bool overwritingAssignedSpeakerName) = 0;

    virtual void reset() = 0;   ///< prepares for another stream; removes all speakers
    virtual void cleanup() = 0; ///< releases the model; the timeline stays readable
};

} // namespace vantor
