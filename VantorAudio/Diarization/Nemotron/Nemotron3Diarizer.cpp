#include "VantorAudio/Diarization/Nemotron/Nemotron3Diarizer.h"

#include "Platform/System/Date.h"
#include "Platform/Tasks/Cancellation.h"

#include <algorithm>
#include <utility>

namespace vantor {

using platform::clocks::steadySeconds;

namespace {

MelChunkStream::Settings streamSettings(const Nemotron3Config& config) {
    return {.core = config.chunkLen * config.subsamplingFactor,
            .leftContext = config.chunkLeftContext * config.subsamplingFactor,
            .rightContext = config.chunkRightContext * config.subsamplingFactor};
}

/// Adds the duration of `work` to `seconds`.
template<class Work>
auto timed(double& seconds, const Work& work) {
    const double start = steadySeconds();
    auto result = work();
    seconds += steadySeconds() - start;
    return result;
}

/// Returns whether the mask contains speech in the frames from `first` up to, but not including, `end`.
bool hasSpeech(const std::vector<bool>& speechMask, std::int64_t first, std::int64_t end) {
    end = std::min(end, std::ssize(speechMask));
    for (std::int64_t frame = first; frame < end; ++frame)
        if (speechMask[std::size_t(frame)]) return true;
    return false;
}

} // namespace

Nemotron3Diarizer::Nemotron3Diarizer(const Nemotron3Config& config, Nemotron3Models models)
    : config_(config),
      models_(std::move(models)),
      updater_(config, models_.silenceEmbedding()),
      stream_(streamSettings(config)) {}

void Nemotron3Diarizer::reset() {
    state_ = {};
    stream_.reset();
    unreturnedResults_.clear();
    streamedFrameCount_ = 0;
}

Nemotron3ChunkResult Nemotron3Diarizer::step(const MelChunkStream::Chunk& chunk) {
    PipelineProfile profile;
    return step(chunk, profile);
}

Nemotron3ChunkResult Nemotron3Diarizer::step(const MelChunkStream::Chunk& chunk, PipelineProfile& profile) {
    const auto output =
        timed(profile.inferenceSeconds, [&] { return models_.run(chunk.features, chunk.length, state_); });
    profile.inputPrepSeconds += output.inputPrepSeconds;
    profile.predictSeconds += output.predictSeconds;
    profile.readbackSeconds += output.readbackSeconds;
    ++profile.chunkCount;
    return timed(profile.stateUpdateSeconds, [&] {
        return updater_.update(state_, output, chunk.leftFrames(config_.subsamplingFactor),
                               chunk.rightFrames(config_.subsamplingFactor));
    });
}

Nemotron3ChunkResult Nemotron3Diarizer::processComplete(std::span<const float> samples,
                                                        const std::optional<std::vector<bool>>& speechMask) {
    reset();
    const double start = steadySeconds();
    PipelineProfile profile;
    MelChunkStream recording(streamSettings(config_));
    std::vector<float> probabilities;
    std::int64_t coreStart = 0; // in frames of 10 ms
    while (const auto chunk = timed(profile.melSeconds, [&] { return recording.next(samples); })) {
        platform::checkCancellation();
        // The contexts belong to the neighbouring chunks. Only the frames in between, the core, are new.
        const std::int64_t coreFrames = chunk->length - chunk->leftContext - chunk->rightContext;
        if (speechMask && !hasSpeech(*speechMask, coreStart, coreStart + coreFrames)) {
            ++profile.skippedChunks;
            probabilities.resize(probabilities.size() + std::size_t(coreFrames * config_.numSpeakers));
        } else {
            const Nemotron3ChunkResult result = step(*chunk, profile);
            const double appendStart = steadySeconds();
            probabilities.insert(probabilities.end(), result.probabilities.begin(),
                                 result.probabilities.end());
            profile.outputAppendSeconds += steadySeconds() - appendStart;
        }
        coreStart += coreFrames;
        recording.advance();
    }
    // The encoder's last frame can extend beyond the audio.
    probabilities.resize(std::size_t(recording.frameCount() * config_.numSpeakers));
    profile.totalSeconds = steadySeconds() - start;
    lastProfile_ = profile;
    return {std::move(probabilities), recording.frameCount(), config_.numSpeakers};
}

void Nemotron3Diarizer::appendAudio(std::span<const float> samples) {
    if (stream_.isEnded())
        throw Nemotron3Error(Nemotron3Error::Case::invalidState,
                             "the stream has ended; call reset() to start a new one");
    stream_.append(samples);
}

std::vector<Nemotron3ChunkResult> Nemotron3Diarizer::finishStream() {
    stream_.end();
    return processChunks(/*hasEnded=*/true);
}

std::vector<Nemotron3ChunkResult> Nemotron3Diarizer::processChunks(bool hasEnded) {
    while (const auto chunk = stream_.next(/*allowIncomplete=*/hasEnded)) {
        platform::checkCancellation();
        Nemotron3ChunkResult result = step(*chunk);
        stream_.advance();
        // The encoder's last frame can extend beyond the audio.
        if (hasEnded) {
            result.frameCount = std::min(result.frameCount, stream_.frameCount() - streamedFrameCount_);
            result.probabilities.resize(std::size_t(result.frameCount * result.numSpeakers));
        }
        streamedFrameCount_ += result.frameCount;
        // If a later chunk fails, the next call returns this result.
        unreturnedResults_.push_back(std::move(result));
    }
    return std::exchange(unreturnedResults_, {});
}

std::vector<Nemotron3Segment> Nemotron3Diarizer::segments(std::span<const float> probabilities,
                                                          std::int64_t frameCount, std::int64_t numSpeakers,
                                                          float threshold, float frameSeconds,
                                                          float minDurationSeconds) {
    std::vector<Nemotron3Segment> segments;
    for (std::int64_t speaker = 0; speaker < numSpeakers; ++speaker) {
        const auto speaks = [&](std::int64_t frame) {
            return frame < frameCount &&
                   probabilities[std::size_t(frame * numSpeakers + speaker)] > threshold;
        };
        for (std::int64_t frame = 0; frame < frameCount; ++frame) {
            const std::int64_t start = frame;
            while (speaks(frame)) ++frame;
            if (frame > start && frameSeconds * float(frame - start) >= minDurationSeconds)
                segments.push_back({speaker, frameSeconds * float(start), frameSeconds * float(frame)});
        }
    }
    std::stable_sort(segments.begin(), segments.end(),
                     [](const auto& a, const auto& b) { return a.startSeconds < b.startSeconds; });
    return segments;
}

} // namespace vantor
