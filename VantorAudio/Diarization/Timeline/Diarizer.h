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

/// Tells live who speaks when: sound goes in, in pieces of any length, and segments collect in a timeline.
///
///     diarizer.addAudio(samples, 48000);
///     if (const auto update = diarizer.process()) show(update->finalizedSegments);
///
/// A rate of none means the model's own. One caller at a time; only the timeline is for any thread. Before
/// there is a model, what needs one throws.
class Diarizer {
public:
    virtual ~Diarizer() = default;

    virtual bool isAvailable() const = 0; ///< there is a model
    virtual std::int64_t numFramesProcessed() const = 0;
    virtual std::optional<std::int64_t> targetSampleRate() const = 0; ///< the model's
    virtual std::optional<double> modelFrameHz() const = 0;
    virtual std::optional<std::int64_t> numSpeakers() const = 0; ///< at most
    virtual std::shared_ptr<DiarizerTimeline> timeline() const = 0;

    virtual void addAudio(std::span<const float> samples, std::optional<double> sourceSampleRate = {}) = 0;
    /// What the sound so far brings; nothing when there isn't enough for the model yet.
    virtual std::optional<DiarizerTimelineUpdate> process() = 0;
    std::optional<DiarizerTimelineUpdate> process(std::span<const float> samples,
                                                  std::optional<double> sourceSampleRate = {}) {
        addAudio(samples, sourceSampleRate);
        return process();
    }
    /// Ends the stream: what the model still holds back comes out. Nothing the second time.
    virtual std::optional<DiarizerTimelineUpdate> finalizeSession() = 0;

    /// Samples at the model's rate done so far and in all, and chunks done.
    using ProgressCallback =
        std::function<void(std::int64_t samples, std::int64_t total, std::int64_t chunks)>;
    struct CompleteOptions {
        /// By default those stay who were enrolled for this recording: when nobody has spoken yet.
        std::optional<bool> keepingEnrolledSpeakers = {};
        bool finalizeOnCompletion = true;
        ProgressCallback progressCallback = {};
    };
    /// A whole recording, in place of everything before.
    virtual std::shared_ptr<DiarizerTimeline> processComplete(std::span<const float> samples,
                                                              std::optional<double> sourceSampleRate,
                                                              const CompleteOptions& options) = 0;
    virtual std::shared_ptr<DiarizerTimeline> processComplete(const platform::Path& audioFile,
                                                              const CompleteOptions& options) = 0;

    /// Learns a voice from a clip in which nobody else speaks. Null when no slot answers to it, or only one
    /// with another name and `overwritingAssignedSpeakerName` is false; then, and when it throws, nothing has
    /// changed. After success the timeline is empty but for its speakers.
    virtual std::shared_ptr<DiarizerSpeaker> enrollSpeaker(std::span<const float> samples,
                                                           std::optional<double> sourceSampleRate,
                                                           const std::optional<std::string>& name,
                                                           bool overwritingAssignedSpeakerName) = 0;

    virtual void reset() = 0;   ///< for another stream; all speakers go
    virtual void cleanup() = 0; ///< lets go of the model; the timeline stays readable
};

} // namespace vantor
