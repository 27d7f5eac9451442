#pragma once

#include "VantorAudio/Diarization/LSEEND/LSEENDFeatureProvider.h"
#include "VantorAudio/Diarization/Timeline/Diarizer.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <memory>
#include <optional>
#include <string>
#include <utility>

namespace vantor {

/// Determines who speaks when in live audio, with an LS-EEND model. Such a model has a fixed number of slots
/// for speakers, and assigns each speaker to one of them.
///
///     LSEENDDiarizer diarizer(LSEENDModel::load());
///     const auto timeline = diarizer.processComplete(samples, 48000, {});
///     for (const auto& [slot, speaker] : timeline->speakers()) … speaker->finalizedSegments() …
///
/// All predictions are final at once: there are no tentative frames. Throws LSEENDError, and the errors of
/// model, audio converter and timeline. If `process` fails or is cancelled, no audio is lost: the next call
/// continues with the same chunk.
class LSEENDDiarizer : public Diarizer {
public:
    /// The configuration's speaker count and frame duration apply only until there is a model.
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
    /// Replaces the timeline, for example by one from a snapshot. It must be for `numSpeakers` speakers.
    void setTimeline(std::shared_ptr<DiarizerTimeline> timeline) { timeline_ = std::move(timeline); }

    void addAudio(std::span<const float> samples, std::optional<double> sourceSampleRate = {}) override;
    using Diarizer::process;
    std::optional<DiarizerTimelineUpdate> process() override { return processChunks(/*isEnrolment=*/false); }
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
    /// Returns the features of the current session. Throws LSEENDError `notInitialized` if there is no model.
    LSEENDFeatureProvider& session() const;
    /// Runs the network on all complete chunks and adds the results to the timeline. `isEnrolment` is true
    /// for a clip from which the diarizer only learns a voice.
    std::optional<DiarizerTimelineUpdate> processChunks(bool isEnrolment,
                                                        const ProgressCallback& progressCallback = {});
    std::shared_ptr<DiarizerSpeaker> learnVoice(std::span<const float> samples,
                                                std::optional<double> sourceSampleRate,
                                                const std::optional<std::string>& name,
                                                bool overwritingAssignedSpeakerName);
    void appendFinalSilence(); ///< does so only once, even if ending the stream is retried
    void beginStream();

    DiarizerTimelineConfig timelineConfig_;
    std::shared_ptr<const LSEENDModel> model_;
    /// The current session's audio, features and network state. Null without a model.
    std::unique_ptr<LSEENDFeatureProvider> session_;
    std::shared_ptr<DiarizerTimeline> timeline_;
    /// How much of the stream the model has got, in output frames. Enrolment clips don't count.
    std::int64_t framesFedToModel_ = 0;
    std::vector<float> predictions_; ///< results that aren't in the timeline yet
    bool hasFinalSilence_ = false;
    bool finalized_ = false; ///< the stream has ended, and nothing was added since
    AppLogger logger_{"LSEENDDiarizer"};
};

} // namespace vantor
