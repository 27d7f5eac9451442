#pragma once

#include "VantorAudio/Diarization/LSEEND/LSEENDFeatureProvider.h"
#include "VantorAudio/Diarization/Timeline/Diarizer.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <memory>
#include <optional>
#include <string>
#include <utility>

namespace vantor {

/// The diarizer of the LS-EEND family of networks:
///
///     LSEENDDiarizer diarizer(LSEENDModel::load());
///     const auto timeline = diarizer.processComplete(samples, 48000, {});
///     for (const auto& [slot, speaker] : timeline->speakers()) … speaker->finalizedSegments() …
///
/// What the network says is final at once: there are no tentative frames. Throws LSEENDError, and what model,
/// converter and timeline throw. When a chunk fails or the task is cancelled, nothing is lost: the next call
/// goes on from there.
class LSEENDDiarizer : public Diarizer {
public:
    /// Slots and frame duration of the configuration are the model's as soon as there is one.
    explicit LSEENDDiarizer(
        const DiarizerTimelineConfig& timelineConfig = DiarizerTimelineConfig::defaults(1, 0.1f));
    explicit LSEENDDiarizer(std::shared_ptr<const LSEENDModel> model,
                            const DiarizerTimelineConfig& timelineConfig = {});
    /// Begins anew with another model and timeline. When it throws, nothing has changed.
    void initialize(std::shared_ptr<const LSEENDModel> model);

    bool isAvailable() const override { return model_ != nullptr; }
    std::int64_t numFramesProcessed() const override { return timeline_->numFinalizedFrames(); }
    std::optional<std::int64_t> targetSampleRate() const override;
    std::optional<double> modelFrameHz() const override;
    std::optional<std::int64_t> numSpeakers() const override;
    std::shared_ptr<DiarizerTimeline> timeline() const override { return timeline_; }
    /// In place of its own, such as one that comes back from a snapshot: with as many slots as the model has.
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
    /// `isStream`: false for an enrolment's clip.
    std::optional<DiarizerTimelineUpdate> processChunks(bool isStream,
                                                        const ProgressCallback& progressCallback = {});
    std::shared_ptr<DiarizerSpeaker> learnVoice(std::span<const float> samples,
                                                std::optional<double> sourceSampleRate,
                                                const std::optional<std::string>& name, bool overwrites);
    void drain(); ///< once behind the last sound, however often its end is tried
    void beginStream();

    DiarizerTimelineConfig timelineConfig_;
    std::shared_ptr<const LSEENDModel> model_;
    std::unique_ptr<LSEENDFeatureProvider> session_; ///< there is one when there is a model
    std::shared_ptr<DiarizerTimeline> timeline_;
    std::int64_t framesFedToModel_ = 0; ///< of the stream, in output frames
    std::vector<float> predictions_;    ///< not yet in the timeline
    bool drained_ = false;              ///< silence follows the last sound
    bool finalized_ = false;            ///< nothing was added since the stream's end
    AppLogger logger_{"LSEENDDiarizer"};
};

} // namespace vantor
