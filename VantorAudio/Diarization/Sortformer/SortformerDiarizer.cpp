#include "VantorAudio/Diarization/Sortformer/SortformerDiarizer.h"

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Diarization/Sortformer/SortformerError.h"
#include "VantorAudio/Foundation/AudioConverter.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <utility>

namespace vantor {
namespace {

DiarizerTimelineConfig withSpeakers(DiarizerTimelineConfig config, std::int64_t numSpeakers) {
    config.numSpeakers = numSpeakers;
    return config;
}

/// Returns the slot (speaker's index in the model's output) with the most speech, or nothing without speech.
std::optional<std::int64_t> slotWithMostSpeech(const DiarizerTimelineUpdate& update) {
    std::map<std::int64_t, std::int64_t> frames;
    for (const auto* segments : {&update.finalizedSegments, &update.tentativeSegments})
        for (const DiarizerSegment& segment : *segments) frames[segment.speakerIndex] += segment.length();
    const auto most = std::max_element(frames.begin(), frames.end(),
                                       [](const auto& a, const auto& b) { return a.second < b.second; });
    return most == frames.end() || most->second <= 0 ? std::nullopt : std::optional(most->first);
}

} // namespace

SortformerDiarizer::SortformerDiarizer(const SortformerConfig& config,
                                       const DiarizerTimelineConfig& timelineConfig)
    : config_(config.corrected()),
      updater_(config_),
      timeline_(std::make_shared<DiarizerTimeline>(withSpeakers(timelineConfig, config_.numSpeakers))),
      state_(config_),
      stream_(makeStream()) {}

MelChunkStream SortformerDiarizer::makeStream() const {
    return MelChunkStream({.core = config_.coreFrames(),
                           .leftContext = config_.chunkLeftContext * config_.subsamplingFactor,
                           .rightContext = config_.chunkRightContext * config_.subsamplingFactor,
                           .samplesAfterFrameMiddle = config_.melWindow / 2});
}

void SortformerDiarizer::initialize(const platform::Path& mainModelPath,
                                    std::optional<platform::MLComputeUnits> computeUnits) {
    logger_.info("Initializing Sortformer diarizer (combined pipeline mode)");
    SortformerModels models = SortformerModels::load(config_, mainModelPath, computeUnits);
    const double duration = models.compilationDuration();
    initialize(std::move(models));
    logger_.info(fmt::format("Sortformer initialized in {:.2f}s", duration));
}

void SortformerDiarizer::initialize(SortformerModels models) {
    using Lengths = SortformerModels::EmbeddedConfig;
    const Lengths expected{config_.chunkLen, config_.chunkLeftContext, config_.chunkRightContext,
                           config_.fifoLen, config_.spkcacheLen};
    if (const auto actual = models.embeddedConfig(); actual && *actual != expected) {
        const auto text = [](const Lengths& lengths) {
            return fmt::format("chunkLen={}, leftCtx={}, rightCtx={}, fifoLen={}, spkcacheLen={}",
                               lengths.chunkLen, lengths.chunkLeftContext, lengths.chunkRightContext,
                               lengths.fifoLen, lengths.spkcacheLen);
        };
        logger_.error(fmt::format(
            "Sortformer config mismatch — diarizer config does not match the loaded model. This produces "
            "incorrect and much slower diarization. diarizer({}) vs model({}). Construct SortformerDiarizer "
            "with the SortformerConfig matching the model variant.",
            text(expected), text(*actual)));
    }
    std::lock_guard lock(mutex_);
    models_.emplace(std::move(models));
    resetSession();
    logger_.info("Sortformer initialized with pre-loaded models");
}

const SortformerModels& SortformerDiarizer::models() const {
    if (!models_) throw SortformerError(SortformerError::Case::notInitialized);
    return *models_;
}

SortformerStreamingState SortformerDiarizer::state() const {
    std::lock_guard lock(mutex_);
    return state_;
}

bool SortformerDiarizer::isAvailable() const {
    std::lock_guard lock(mutex_);
    return models_.has_value();
}

void SortformerDiarizer::beginStream() {
    stream_.reset();
    pendingPredictions_ = {};
    hasAudio_ = finalized_ = warnedDroppedAudio_ = false;
}

void SortformerDiarizer::resetSession() {
    state_ = SortformerStreamingState(config_);
    beginStream();
    timeline_->reset(/*keepingSpeakers=*/false);
}

void SortformerDiarizer::reset() {
    std::lock_guard lock(mutex_);
    resetSession();
    logger_.debug("Sortformer state reset");
}

void SortformerDiarizer::cleanup() {
    std::lock_guard lock(mutex_);
    models_.reset();
    resetSession();
    logger_.info("Sortformer resources cleaned up");
}

void SortformerDiarizer::addAudio(std::span<const float> samples, std::optional<double> sourceSampleRate) {
    std::lock_guard lock(mutex_);
    if (samples.empty()) return;
    if (stream_.isEnded()) {
        if (!std::exchange(warnedDroppedAudio_, true))
            logger_.warning(
                "Audio added after finalizeSession is ignored; call reset() to start a new session");
        return;
    }
    stream_.append(samples, sourceSampleRate.value_or(MelChunkStream::sampleRate));
    hasAudio_ = true;
}

void SortformerDiarizer::step(const MelChunkStream::Chunk& chunk, SortformerStreamingState& state,
                              StreamingUpdateResult& predictions) const {
    const auto output = models().runMainModel(chunk.features, chunk.length, state);
    StreamingUpdateResult result = updater_.streamingUpdate(state, output.chunkEmbeddings, output.predictions,
                                                            chunk.leftFrames(config_.subsamplingFactor),
                                                            chunk.rightFrames(config_.subsamplingFactor));
    predictions.confirmed.insert(predictions.confirmed.end(), result.confirmed.begin(),
                                 result.confirmed.end());
    predictions.tentative = std::move(result.tentative);
}

void SortformerDiarizer::runReadyChunks(bool hasEnded) {
    while (const auto chunk = stream_.next(/*allowIncomplete=*/hasEnded)) {
        platform::checkCancellation();
        step(*chunk, state_, pendingPredictions_);
        stream_.advance();
    }
}

std::optional<DiarizerTimelineUpdate> SortformerDiarizer::process() {
    std::lock_guard lock(mutex_);
    runReadyChunks(/*hasEnded=*/false);
    if (pendingPredictions_.confirmed.empty()) return std::nullopt;
    StreamingUpdateResult pending = std::exchange(pendingPredictions_, {});
    return timeline_->addPredictions(std::move(pending.confirmed), std::move(pending.tentative));
}

std::optional<DiarizerTimelineUpdate> SortformerDiarizer::finalizeSession() {
    std::lock_guard lock(mutex_);
    models(); // throws if there are none
    if (finalized_) return std::nullopt;
    stream_.end();
    runReadyChunks(/*hasEnded=*/true);
    // No further chunk will correct the tentative frames, so they become final: those of the new predictions
    // or, if there are none, those in the timeline.
    StreamingUpdateResult pending = std::exchange(pendingPredictions_, {});
    std::vector<float>& predictions = pending.confirmed;
    if (predictions.empty()) pending.tentative = timeline_->tentativePredictions();
    predictions.insert(predictions.end(), pending.tentative.begin(), pending.tentative.end());
    std::optional<DiarizerTimelineUpdate> update;
    if (!predictions.empty()) update = timeline_->addPredictions(std::move(predictions), {});
    timeline_->finalize();
    finalized_ = true;
    return update;
}

std::shared_ptr<DiarizerTimeline> SortformerDiarizer::processComplete(const platform::Path& audioFile,
                                                                      const CompleteOptions& options) {
    return processComplete(AudioConverter(double(config_.sampleRate)).resampleAudioFile(audioFile), {},
                           options);
}

std::shared_ptr<DiarizerTimeline> SortformerDiarizer::processComplete(std::span<const float> samples,
                                                                      std::optional<double> sourceSampleRate,
                                                                      const CompleteOptions& options) {
    std::lock_guard lock(mutex_);
    models(); // throws if there are none
    // By default, keep speakers who were just enrolled, but not those of an earlier recording.
    const bool keepsSpeakers = options.keepingEnrolledSpeakers.value_or(!hasAudio_);
    if (!keepsSpeakers) state_ = SortformerStreamingState(config_);
    beginStream();
    timeline_->reset(keepsSpeakers);

    const double rate = sourceSampleRate.value_or(MelChunkStream::sampleRate);
    const auto total = std::int64_t(std::round(double(samples.size()) / rate * MelChunkStream::sampleRate));
    const std::int64_t chunkSamples = config_.coreFrames() * config_.melStride;
    MelChunkStream recording = makeStream();
    SortformerStreamingState state = state_; // a copy, so that a failure keeps the enrolled voices
    StreamingUpdateResult predictions;
    std::int64_t chunks = 0;
    while (const auto chunk = recording.next(samples, rate)) {
        platform::checkCancellation();
        step(*chunk, state, predictions);
        recording.advance();
        ++chunks;
        if (options.progressCallback)
            options.progressCallback(std::min(total, chunks * chunkSamples), total, chunks);
    }
    if (config_.debugMode) {
        const std::size_t count = predictions.confirmed.size() + predictions.tentative.size();
        fmt::print("[DEBUG] Phase 2 complete: diarizerChunks={}, totalProbs={}, totalFrames={}\n", chunks,
                   count, count / std::size_t(config_.numSpeakers));
        std::fflush(stdout);
    }
    state_ = std::move(state);
    hasAudio_ = chunks > 0;
    timeline_->rebuild(std::move(predictions.confirmed), std::move(predictions.tentative), keepsSpeakers,
                       options.finalizeOnCompletion);
    return timeline_;
}

std::shared_ptr<DiarizerSpeaker> SortformerDiarizer::enrollSpeaker(std::span<const float> samples,
                                                                   std::optional<double> sourceSampleRate,
                                                                   const std::optional<std::string>& name,
                                                                   bool overwritingAssignedSpeakerName) {
    const std::string speakerLabel = "speaker " + (name ? "named '" + *name + "'" : "(no name)");
    const auto fail = [&](const std::string& reason) {
        logger_.warning("Failed to enroll " + speakerLabel + reason);
        return nullptr;
    };
    if (samples.empty()) return fail(" because no speech detected");
    std::lock_guard lock(mutex_);
    models(); // throws if there are none
    if (timeline_->hasSegments())
        logger_.warning("Trying to enroll a speaker while timeline has segments; timeline will be reset");

    // Process the clip with the diarizer's current state, but separately from its stream.
    MelChunkStream clip = makeStream();
    clip.append(samples, sourceSampleRate.value_or(MelChunkStream::sampleRate));
    clip.end();
    SortformerStreamingState state = state_;
    StreamingUpdateResult predictions;
    while (const auto chunk = clip.next()) {
        platform::checkCancellation();
        step(*chunk, state, predictions);
        clip.advance();
    }
    if (predictions.confirmed.empty())
        return fail(fmt::format(": not enough audio was provided. Please provide at least {:.2f} seconds of "
                                "speech.",
                                config_.frameDurationSeconds() *
                                    float(config_.chunkLen + config_.chunkRightContext)));
    const auto slot = slotWithMostSpeech(
        DiarizerTimeline(timeline_->config())
            .addPredictions(std::move(predictions.confirmed), std::move(predictions.tentative)));
    if (!slot) return fail(" because no speech detected");
    const auto speakers = timeline_->speakers();
    const auto oldSpeaker = speakers.find(*slot);
    if (const auto oldName = oldSpeaker == speakers.end() ? std::nullopt : oldSpeaker->second->name()) {
        if (!overwritingAssignedSpeakerName)
            return fail(fmt::format(": diarizer matched existing speaker '{}' at index {} and "
                                    "overwritingAssignedSpeakerName=false",
                                    *oldName, *slot));
        logger_.warning(fmt::format("Newly-enrolled {} will overwrite the old one named {} at index {}",
                                    speakerLabel, *oldName, *slot));
    }

    state_ = std::move(state); // the network now remembers the voice, and will give it the same slot again
    const double seconds = double(clip.sampleCount()) / MelChunkStream::sampleRate;
    beginStream();
    timeline_->reset(/*keepingSpeakers=*/true);
    logger_.info(fmt::format("Enrolled {} with {} samples ({:.1f}s), spkcache={}, fifo={}", speakerLabel,
                             clip.sampleCount(), seconds, state_.spkcacheLength, state_.fifoLength));
    return timeline_->upsertSpeaker(name, *slot);
}

} // namespace vantor
