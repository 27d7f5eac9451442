#pragma once

#include "VantorAudio/Diarization/LSEEND/LSEENDFeatureProvider.h"
#include "VantorAudio/Diarization/Timeline/Diarizer.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <memory>
#include <optional>
#include <string>
#include <utility>

namespace vantor {

/// The diarizer for LS-EEND models:
///
///     LSEENDDiarizer diarizer(LSEENDModel::load());
///     const auto timeline = diarizer.processComplete(samples, 48000, {});
///     for (const auto& [slot, speaker] : timeline->speakers()) … speaker->finalizedSegments() …
///
/// All predictions are final at once: there are no tentative frames. Throws LSEENDError, and what model,
/// converter and timeline throw. If a chunk fails or the task is cancelled, nothing is lost: the next call
/// continues from there.
class LSEENDDiarizer : public Diarizer {
public:
    /// Once there is a model, its slots and frame duration replace the configuration's.
    explicit LSEENDDiarizer(
        const DiarizerTimelineConfig& timelineConfig = DiarizerTimelineConfig::defaults(1, 0.1f));
    explicit LSEENDDiarizer(std::shared_ptr<const LSEENDModel> model,
                            const DiarizerTimelineConfig& timelineConfig = {});
    /// Starts over with another model and a new timeline. Changes nothing if it throws.
    void initialize(std::shared_ptr<const LSEENDModel> model);

    bool isAvailable() const override { return model_ != nullptr; }
    std::int64_t numFramesProcessed() const override { return timeline_->numFinalizedFrames(); }
    std::optional<std::int64_t> targetSampleRate() const override;
    std::optional<double> modelFrameHz() const override;
    std::optional<std::int64_t> numSpeakers() const override;
    std::shared_ptr<DiarizerTimeline> timeline() const override { return timeline_; }
    /// Replaces the timeline, for example by one from a snapshot. It needs as many slots as the model has.
    void setTimeline(std::shared_ptr<DiarizerTimeline> timeline) { timeline_ = std::move(timeline); }

    void addAudio(std::span<const float> samples, std::optional<double> sourceSampleRate = {}) override;
    using Diarizer::process;
    std::optional<DiarizerTimelineUpdate> process() override { return processChunks(true); }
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
    LSEENDFeatureProvider& session() const;
    /// `isStream` is false for an enrolment clip.
    std::optional<DiarizerTimelineUpdate> processChunks(bool isStream,
                                                        const ProgressCallback& progressCallback = {});
    std::shared_ptr<DiarizerSpeaker> learnVoice(std::span<const float> samples,
                                                std::optional<double> sourceSampleRate,
                                                const std::optional<std::string>& name, bool overwrites);
    void drain(); ///< appends the final silence, but only once, even if ending the stream is retried
    void beginStream();

    DiarizerTimelineConfig timelineConfig_;
    std::shared_ptr<const LSEENDModel> model_;
    std::unique_ptr<LSEENDFeatureProvider> session_; ///< null without a model
    std::shared_ptr<DiarizerTimeline> timeline_;
    std::int64_t framesFedToModel_ = 0; ///< output frames, without enrolment clips
    std::vector<float> predictions_;    ///< not yet in the timeline
    bool drained_ = false;              ///< the final silence has been appended
    bool finalized_ = false;            ///< the stream has ended, and nothing was added since
    AppLogger logger_{"LSEENDDiarizer"};
};

} // namespace vantor
