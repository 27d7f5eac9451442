#include "VantorAudio/Diarization/LSEEND/LSEENDDiarizer.h"

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AudioConverter.h"

#include <algorithm>
#include <map>
#include <utility>

namespace vantor {

LSEENDDiarizer::LSEENDDiarizer(const DiarizerTimelineConfig& timelineConfig)
    : timelineConfig_(timelineConfig), timeline_(std::make_shared<DiarizerTimeline>(timelineConfig)) {}

LSEENDDiarizer::LSEENDDiarizer(std::shared_ptr<const LSEENDModel> model,
                               const DiarizerTimelineConfig& timelineConfig)
    : timelineConfig_(timelineConfig) {
    initialize(std::move(model));
}

void LSEENDDiarizer::initialize(std::shared_ptr<const LSEENDModel> model) {
    const LSEENDMetadata& metadata = model->metadata();
    DiarizerTimelineConfig config = timelineConfig_;
    config.numSpeakers = metadata.maxSpeakers;
    config.frameDurationSeconds = metadata.frameDurationSeconds;
    auto session = std::make_unique<LSEENDFeatureProvider>(metadata); // audio and features of a stream
    timeline_ = std::make_shared<DiarizerTimeline>(config);
    timelineConfig_ = config;
    session_ = std::move(session);
    model_ = std::move(model);
    beginStream();
}

std::optional<std::int64_t> LSEENDDiarizer::targetSampleRate() const {
    return model_ ? std::optional(model_->metadata().sampleRate) : std::nullopt;
}

std::optional<double> LSEENDDiarizer::modelFrameHz() const {
    return model_ ? std::optional(1 / double(model_->metadata().frameDurationSeconds)) : std::nullopt;
}

std::optional<std::int64_t> LSEENDDiarizer::numSpeakers() const {
    return model_ ? std::optional(model_->metadata().maxSpeakers) : std::nullopt;
}

LSEENDFeatureProvider& LSEENDDiarizer::session() const {
    if (!session_) throw LSEENDError(LSEENDError::Case::notInitialized, "The LS-EEND diarizer has no model");
    return *session_;
}

void LSEENDDiarizer::addAudio(std::span<const float> samples, std::optional<double> sourceSampleRate) {
    if (samples.empty()) return;
    session().enqueueAudio(samples, sourceSampleRate);
    hasFinalSilence_ = finalized_ = false;
}

void LSEENDDiarizer::appendFinalSilence() {
    if (!std::exchange(hasFinalSilence_, true)) session().drainRightContextWithSilence();
}

std::optional<DiarizerTimelineUpdate>
LSEENDDiarizer::processChunks(bool isEnrolment, const ProgressCallback& progressCallback) {
    LSEENDFeatureProvider& features = session();
    const LSEENDMetadata& metadata = model_->metadata();
    const std::int64_t chunkSamples = metadata.samplesPerChunk(),
                       total = std::int64_t(features.readyChunks()) * chunkSamples;
    for (std::int64_t done = 1; LSEENDInput* input = features.emitNextChunk(); ++done) {
        platform::checkCancellation();
        // The network's output lags behind by `convDelay` frames. So the first output frames of a stream
        // belong to what came before it, and are dropped. The delay doesn't matter when a voice is enrolled.
        if (!isEnrolment)
            input->warmupFrames =
                std::clamp<std::int64_t>(metadata.convDelay - framesFedToModel_, 0, metadata.chunkSize);
        const std::vector<float> chunk = model_->predict(*input);
        features.advance();
        if (!isEnrolment) framesFedToModel_ += metadata.chunkSize;
        predictions_.insert(predictions_.end(), chunk.begin(), chunk.end());
        if (progressCallback) progressCallback(done * chunkSamples, total, done);
    }
    if (predictions_.empty()) return std::nullopt;
    return timeline_->addPredictions(std::exchange(predictions_, {}), {});
}

std::optional<DiarizerTimelineUpdate> LSEENDDiarizer::finalizeSession() {
    if (finalized_) return std::nullopt;
    appendFinalSilence();
    auto update = processChunks(/*isEnrolment=*/false);
    timeline_->finalize();
    finalized_ = true;
    return update;
}

std::shared_ptr<DiarizerTimeline> LSEENDDiarizer::processComplete(const platform::Path& audioFile,
                                                                  const CompleteOptions& options) {
    session(); // throws if there is no model
    return processComplete(AudioConverter(double(*targetSampleRate())).resampleAudioFile(audioFile), {},
                           options);
}

std::shared_ptr<DiarizerTimeline> LSEENDDiarizer::processComplete(std::span<const float> samples,
                                                                  std::optional<double> sourceSampleRate,
                                                                  const CompleteOptions& options) {
    session(); // throws if there is no model
    // By default, keep speakers who were just enrolled, but not those of an earlier recording.
    const bool keepsSpeakers = options.keepingEnrolledSpeakers.value_or(!timeline_->hasSegments());
    beginStream();
    timeline_->reset(keepsSpeakers);
    addAudio(samples, sourceSampleRate);
    if (options.finalizeOnCompletion) appendFinalSilence();
    processChunks(/*isEnrolment=*/false, options.progressCallback);
    if (options.finalizeOnCompletion) {
        timeline_->finalize();
        finalized_ = true;
    }
    return timeline_;
}

std::shared_ptr<DiarizerSpeaker> LSEENDDiarizer::enrollSpeaker(std::span<const float> samples,
                                                               std::optional<double> sourceSampleRate,
                                                               const std::optional<std::string>& name,
                                                               bool overwritingAssignedSpeakerName) {
    auto sessionBefore = session().takeSnapshot();
    const auto timelineBefore = timeline_->takeSnapshot();
    const std::int64_t framesBefore = framesFedToModel_;
    const std::vector<float> predictionsBefore = predictions_;
    const auto rollback = [&] {
        session().rollback(std::move(sessionBefore), /*keepingState=*/false);
        timeline_->rollback(timelineBefore, /*keepingSpeakers=*/false);
        framesFedToModel_ = framesBefore;
        predictions_ = predictionsBefore;
    };
    if (timeline_->hasSegments())
        logger_.warning("Enrolling speaker mid session. The timeline will be reset if successful.");

    std::shared_ptr<DiarizerSpeaker> speaker;
    try {
        speaker = learnVoice(samples, sourceSampleRate, name, overwritingAssignedSpeakerName);
    } catch (...) {
        rollback(); // otherwise the clip would count as part of the stream
        throw;
    }
    if (!speaker) {
        rollback();
        return nullptr;
    }
    // The network remembers the voice. The stream that follows begins with frame 0.
    timeline_->reset(/*keepingSpeakers=*/true);
    framesFedToModel_ = 0;
    return speaker;
}

std::shared_ptr<DiarizerSpeaker> LSEENDDiarizer::learnVoice(std::span<const float> samples,
                                                            std::optional<double> sourceSampleRate,
                                                            const std::optional<std::string>& name,
                                                            bool overwritingAssignedSpeakerName) {
    session().drainRightContextWithSilence(); // finishes the audio before the clip
    processChunks(/*isEnrolment=*/false);
    const auto speakers = timeline_->speakers();
    // A slot is taken if it has a speaker. But a speaker without a name gives way to one with a name.
    const auto isTaken = [&](std::int64_t slot) {
        const auto speaker = speakers.find(slot);
        if (speaker == speakers.end()) return false;
        const bool givesWay = name && !speaker->second->name();
        return !givesWay;
    };

    session().enqueueAudio(samples, sourceSampleRate, /*eagerPreprocessing=*/false);
    session().drainRightContextWithSilence();
    const auto update = processChunks(/*isEnrolment=*/true);
    if (!update || update->finalizedSegments.empty()) return nullptr;
    std::map<std::int64_t, float> scores;
    for (const auto* segments : {&update->finalizedSegments, &update->tentativeSegments})
        for (const DiarizerSegment& segment : *segments)
            scores[segment.speakerIndex] += segment.activity * float(segment.length());
    // Choose the slot with the most speech in the clip, but prefer free slots to those that are taken.
    const auto best = std::max_element(scores.begin(), scores.end(), [&](const auto& a, const auto& b) {
        return std::pair(!isTaken(a.first), a.second) < std::pair(!isTaken(b.first), b.second);
    });
    // A clip without a name may use any slot.
    const bool mayUseSlot = overwritingAssignedSpeakerName || !name || !isTaken(best->first);
    return mayUseSlot ? timeline_->upsertSpeaker(name, best->first) : nullptr;
}

void LSEENDDiarizer::beginStream() {
    if (session_) session_->reset();
    framesFedToModel_ = 0;
    predictions_.clear();
    hasFinalSilence_ = finalized_ = false;
}

void LSEENDDiarizer::reset() {
    beginStream();
    timeline_->reset(/*keepingSpeakers=*/false);
}

void LSEENDDiarizer::cleanup() {
    beginStream();
    session_.reset();
    model_.reset();
}

} // namespace vantor
