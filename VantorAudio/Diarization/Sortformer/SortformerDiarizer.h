#pragma once

#include "VantorAudio/Diarization/MelChunkStream.h"
#include "VantorAudio/Diarization/Sortformer/SortformerModels.h"
#include "VantorAudio/Diarization/Timeline/Diarizer.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <memory>
#include <mutex>
#include <optional>
#include <string>

namespace vantor {

/// The streaming diarizer for Sortformer models. Tells up to four speakers apart, even if they overlap, and
/// recognises them hours later.
///
///     SortformerDiarizer diarizer;
///     diarizer.initialize(SortformerModels::loadFromHuggingFace(diarizer.config()));
///     const auto timeline = diarizer.processComplete("meeting.flac", {});
///
/// Thread-safe; calls wait for each other, even while the network runs. A progress callback may only read.
/// Throws SortformerError, and what model and converter throw. If a chunk fails or the task is cancelled,
/// nothing is lost: the next call continues from there.
class SortformerDiarizer : public Diarizer {
public:
    explicit SortformerDiarizer(
        const SortformerConfig& config =
            ModelNames::Sortformer::defaultConfiguration(ModelNames::Sortformer::defaultVariant),
        const DiarizerTimelineConfig& timelineConfig = DiarizerTimelineConfig::sortformerDefault());

    /// Starts over with this model. Logs an error if it was built for other lengths than the configured ones.
    void initialize(SortformerModels models);
    void initialize(const platform::Path& mainModelPath,
                    std::optional<platform::MLComputeUnits> computeUnits = {});

    const SortformerConfig& config() const { return config_; }
    SortformerStreamingState state() const;
    bool isAvailable() const override;
    std::int64_t numFramesProcessed() const override { return timeline_->numFinalizedFrames(); }
    std::optional<std::int64_t> targetSampleRate() const override { return config_.sampleRate; }
    std::optional<double> modelFrameHz() const override { return 1 / double(config_.frameDurationSeconds()); }
    std::optional<std::int64_t> numSpeakers() const override { return config_.numSpeakers; }
    std::shared_ptr<DiarizerTimeline> timeline() const override { return timeline_; }

    /// Ignores audio after the session's end, until the next `reset`.
    void addAudio(std::span<const float> samples, std::optional<double> sourceSampleRate = {}) override;
    using Diarizer::process;
    std::optional<DiarizerTimelineUpdate> process() override;
    std::optional<DiarizerTimelineUpdate> finalizeSession() override;
    std::shared_ptr<DiarizerTimeline> processComplete(std::span<const float> samples,
                                                      std::optional<double> sourceSampleRate,
                                                      const CompleteOptions& options) override;
    std::shared_ptr<DiarizerTimeline> processComplete(const platform::Path& audioFile,
                                                      const CompleteOptions& options) override;
    std::shared_ptr<DiarizerSpeaker> enrollSpeaker(std::span<const float> samples,
                                                   std::optional<double> sourceSampleRate,
                                                   const std::optional<std::string>& name,
                                                   bool overwritingAssignedSpeakerName) override;
    void reset() override;
    void cleanup() override;

private:
    // All of these are called with `mutex_` held.
    const SortformerModels& models() const;
    MelChunkStream makeStream() const;
    void beginStream();
    void resetSession();
    /// Runs the network on a chunk and adds its results to `predictions`.
    void step(const MelChunkStream::Chunk& chunk, SortformerStreamingState& state,
              StreamingUpdateResult& predictions) const;
    void runReadyChunks(bool isLast);

    const SortformerConfig config_;
    const SortformerStateUpdater updater_;
    const std::shared_ptr<DiarizerTimeline> timeline_;
    mutable std::recursive_mutex mutex_; ///< locked before the timeline's
    std::optional<SortformerModels> models_;
    SortformerStreamingState state_;
    MelChunkStream stream_;
    StreamingUpdateResult pendingPredictions_; ///< not yet in the timeline
    bool hasAudio_ = false;                    ///< audio was added since the last reset or enrolment
    bool finalized_ = false;
    bool warnedDroppedAudio_ = false;
    AppLogger logger_{"SortformerDiarizerPipeline"};
};

} // namespace vantor
