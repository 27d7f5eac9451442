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

/// Determines who speaks when in live audio. Takes the audio in pieces of any length, and collects the
/// speakers' segments in a timeline.
///
///     diarizer.addAudio(samples, 48000);
///     if (const auto update = diarizer.process()) show(update->finalizedSegments);
///
/// Audio has the model's sample rate unless another one is given. Not all diarizers are thread-safe, but
/// their timelines are. Functions that need a model throw if there is none.
class Diarizer {
public:
    virtual ~Diarizer() = default;

    virtual bool isAvailable() const = 0;                ///< whether there is a model
    virtual std::int64_t numFramesProcessed() const = 0; ///< output frames whose results are final
    virtual std::optional<std::int64_t> targetSampleRate() const = 0; ///< the model's sample rate
    virtual std::optional<double> modelFrameHz() const = 0;           ///< output frames per second
    virtual std::optional<std::int64_t> numSpeakers() const = 0;      ///< how many speakers it can tell apart
    virtual std::shared_ptr<DiarizerTimeline> timeline() const = 0;

    virtual void addAudio(std::span<const float> samples, std::optional<double> sourceSampleRate = {}) = 0;
    /// Processes the audio added so far. Returns nothing if that isn't enough for the model yet.
    virtual std::optional<DiarizerTimelineUpdate> process() = 0;
    std::optional<DiarizerTimelineUpdate> process(std::span<const float> samples,
                                                  std::optional<double> sourceSampleRate = {}) {
        addAudio(samples, sourceSampleRate);
        return process();
    }
    /// Ends the stream and returns the results for its last audio, if any.
    virtual std::optional<DiarizerTimelineUpdate> finalizeSession() = 0;

    /// Called after each chunk with the number of samples processed so far, their total number, and the
    /// number of chunks so far. Samples are counted at the model's rate.
    using ProgressCallback =
        std::function<void(std::int64_t samples, std::int64_t total, std::int64_t chunks)>;
    struct CompleteOptions {
        /// Whether enrolled speakers stay. By default, they stay for the first recording after enrolment.
        std::optional<bool> keepingEnrolledSpeakers = {};
        bool finalizeOnCompletion = true; ///< ends the stream after the recording
        ProgressCallback progressCallback = {};
    };
    /// Starts over and processes a whole recording. Returns the diarizer's timeline.
    virtual std::shared_ptr<DiarizerTimeline> processComplete(std::span<const float> samples,
                                                              std::optional<double> sourceSampleRate,
                                                              const CompleteOptions& options) = 0;
    virtual std::shared_ptr<DiarizerTimeline> processComplete(const platform::Path& audioFile,
                                                              const CompleteOptions& options) = 0;

    /// Learns a voice from a clip in which nobody else speaks. On success, the timeline is empty except for
    /// its speakers. Returns null if no speech was found, or if the voice matches a speaker who has a name
    /// and `overwritingAssignedSpeakerName` is false. If it returns null or throws, nothing has changed.
    virtual std::shared_ptr<DiarizerSpeaker> enrollSpeaker(std::span<const float> samples,
                                                           std::optional<double> sourceSampleRate,
                                                           const std::optional<std::string>& name,
                                                           bool overwritingAssignedSpeakerName) = 0;

    virtual void reset() = 0;   ///< prepares for another stream; removes all speakers
    virtual void cleanup() = 0; ///< releases the model, and may empty the timeline
};

} // namespace vantor
