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

/// Determines who speaks when in live audio, with a Sortformer model. Tells up to four speakers apart, even
/// if they talk at the same time, and recognises them hours later.
///
///     SortformerDiarizer diarizer;
///     diarizer.initialize(SortformerModels::loadFromHuggingFace(diarizer.config()));
///     const auto timeline = diarizer.processComplete("meeting.flac", {});
///
/// Thread-safe; calls wait for each other, even while the network runs. A progress callback may only read
/// from the diarizer. Throws SortformerError, and the errors of model and audio converter. If `process` fails
/// or is cancelled, no audio is lost: the next call continues with the same chunk.
class SortformerDiarizer : public Diarizer {
public:
    explicit SortformerDiarizer(
        const SortformerConfig& config =
            ModelNames::Sortformer::defaultConfiguration(ModelNames::Sortformer::defaultVariant),
        const DiarizerTimelineConfig& timelineConfig = DiarizerTimelineConfig::sortformerDefault());

    /// Replaces the model and starts over. If the model was built for other chunk or memory lengths than the
    /// configured ones, uses it nevertheless, but logs an error.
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

    /// Ignores the audio if the session has ended; `reset` starts another.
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
    // The caller of these functions has locked `mutex_`.
    const SortformerModels& models() const; ///< throws SortformerError `notInitialized` if there are none
    MelChunkStream makeStream() const;
    void beginStream();
    void resetSession();
    /// Runs the network on a chunk and adds its results to `predictions`.
    void step(const MelChunkStream::Chunk& chunk, SortformerStreamingState& state,
              StreamingUpdateResult& predictions) const;
    /// Runs the network on the chunks of the stream that are complete, including their right context. If the
    /// stream `hasEnded`, also processes the last chunks, whose right context is incomplete.
    void runReadyChunks(bool hasEnded);

    const SortformerConfig config_;
    const SortformerStateUpdater updater_;
    const std::shared_ptr<DiarizerTimeline> timeline_;
    mutable std::recursive_mutex mutex_; ///< always locked before the timeline's mutex
    std::optional<SortformerModels> models_;
    SortformerStreamingState state_;
    MelChunkStream stream_;
    StreamingUpdateResult pendingPredictions_; ///< results that aren't in the timeline yet
    bool hasAudio_ = false;                    ///< audio was added since the last reset or enrolment
    bool finalized_ = false;
    bool warnedDroppedAudio_ = false;
    AppLogger logger_{"SortformerDiarizerPipeline"};
};

} // namespace vantor
