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

} // namespace

Nemotron3Diarizer::Nemotron3Diarizer(const Nemotron3Config& config, Nemotron3Models models)
    : config_(config),
      models_(std::move(models)),
      updater_(config, models_.silenceEmbedding()),
      stream_(streamSettings(config)) {}

void Nemotron3Diarizer::reset() {
    state_ = {};
    stream_.reset();
    finished_.clear();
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
    std::int64_t position = 0; // of the chunk's core
    while (const auto chunk = timed(profile.melSeconds,
                                    [&] { return recording.next(samples, MelChunkStream::sampleRate); })) {
        platform::checkCancellation();
        const std::int64_t core = chunk->length - chunk->leftContext - chunk->rightContext;
        const auto hasSpeech = [&] {
            const std::int64_t end = std::min(std::ssize(*speechMask), position + core);
            return position < end && std::find(speechMask->begin() + position, speechMask->begin() + end,
                                               true) != speechMask->begin() + end;
        };
        if (speechMask && !hasSpeech()) {
            ++profile.skippedChunks;
            probabilities.resize(probabilities.size() + std::size_t(core * config_.numSpeakers));
        } else {
            const Nemotron3ChunkResult result = step(*chunk, profile);
            const double appendStart = steadySeconds();
            probabilities.insert(probabilities.end(), result.probabilities.begin(),
                                 result.probabilities.end());
            profile.outputAppendSeconds += steadySeconds() - appendStart;
        }
        position += core;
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
                             "the stream has ended; reset() begins another");
    stream_.append(samples);
}

std::vector<Nemotron3ChunkResult> Nemotron3Diarizer::finishStream() {
    stream_.end();
    return processChunks(true);
}

std::vector<Nemotron3ChunkResult> Nemotron3Diarizer::processChunks(bool isLast) {
    while (const auto chunk = stream_.next(isLast)) {
        platform::checkCancellation();
        Nemotron3ChunkResult result = step(*chunk);
        stream_.advance();
        // The encoder's last frame can extend beyond the audio.
        if (isLast) {
            result.frameCount = std::min(result.frameCount, stream_.frameCount() - streamedFrameCount_);
            result.probabilities.resize(std::size_t(result.frameCount * result.numSpeakers));
        }
        streamedFrameCount_ += result.frameCount;
        finished_.push_back(std::move(result));
    }
    return std::exchange(finished_, {});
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
