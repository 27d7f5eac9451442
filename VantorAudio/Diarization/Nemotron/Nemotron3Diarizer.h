#pragma once

#include "VantorAudio/Diarization/MelChunkStream.h"
#include "VantorAudio/Diarization/Nemotron/Nemotron3StateUpdater.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// One stretch of speech. Turns of different speakers may overlap.
struct Nemotron3Segment {
    std::int64_t speakerIndex = 0;
    float startSeconds = 0, endSeconds = 0;
    bool operator==(const Nemotron3Segment&) const = default;
};

/// Tells up to eight speakers apart in 16 kHz audio, even if they overlap, and recognises them hours later.
///
///     const Nemotron3Config config; // for whole recordings
///     Nemotron3Diarizer diarizer(config, Nemotron3Models::loadFromHuggingFace(config));
///     const auto heard = diarizer.processComplete(samples);
///     const auto turns =
///         Nemotron3Diarizer::segments(heard.probabilities, heard.frameCount, 8, 0.5f, 0.01f, 0);
///
/// One caller at a time. Throws Nemotron3Error, and what the model throws. If a chunk of a stream fails or
/// the task is cancelled, nothing is lost: the next call continues from there.
class Nemotron3Diarizer {
public:
    Nemotron3Diarizer(const Nemotron3Config& config, Nemotron3Models models);

    const Nemotron3Config& config() const { return config_; }
    const SpeakerMemory& state() const { return state_; }

    /// Where the time of a call went, in seconds.
    struct PipelineProfile {
        double melSeconds = 0; ///< computing the features
        double inferenceSeconds = 0, inputPrepSeconds = 0, predictSeconds = 0, readbackSeconds = 0;
        double stateUpdateSeconds = 0, outputAppendSeconds = 0, totalSeconds = 0;
        std::int64_t chunkCount = 0, skippedChunks = 0;
    };
    /// Returns the profile of the last successful `processComplete`.
    const PipelineProfile& lastProfile() const { return lastProfile_; }

    /// Processes a whole recording and discards everything before it. `speechMask` has one entry per 10 ms;
    /// chunks without speech in it, or after its end, are skipped and count as silence.
    Nemotron3ChunkResult processComplete(std::span<const float> samples,
                                         const std::optional<std::vector<bool>>& speechMask = {});

    void reset();
    /// Throws once the stream has ended, until the next `reset`.
    void appendAudio(std::span<const float> samples);
    /// Returns the results for the audio so far, chunk by chunk.
    std::vector<Nemotron3ChunkResult> processBufferedAudio() { return processChunks(false); }
    /// Ends the stream and returns the remaining results; nothing the second time.
    std::vector<Nemotron3ChunkResult> finishStream();
    std::int64_t streamedFrameCount() const { return streamedFrameCount_; } ///< frames returned so far

    /// Runs the network on one chunk, which must directly follow the last one.
    Nemotron3ChunkResult step(const MelChunkStream::Chunk& chunk);

    /// Returns where a speaker's probability stays above the threshold for long enough, sorted by start.
    static std::vector<Nemotron3Segment> segments(std::span<const float> probabilities,
                                                  std::int64_t frameCount, std::int64_t numSpeakers,
                                                  float threshold, float frameSeconds,
                                                  float minDurationSeconds);

private:
    std::vector<Nemotron3ChunkResult> processChunks(bool isLast);
    Nemotron3ChunkResult step(const MelChunkStream::Chunk& chunk, PipelineProfile& profile);

    const Nemotron3Config config_;
    Nemotron3Models models_;
    const Nemotron3StateUpdater updater_;
    SpeakerMemory state_;
    MelChunkStream stream_;
    std::vector<Nemotron3ChunkResult> finished_; ///< not yet returned
    std::int64_t streamedFrameCount_ = 0;
    PipelineProfile lastProfile_;
};

} // namespace vantor
