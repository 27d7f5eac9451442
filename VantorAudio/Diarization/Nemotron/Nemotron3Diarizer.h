#pragma once

#include "VantorAudio/Diarization/MelChunkStream.h"
#include "VantorAudio/Diarization/Nemotron/Nemotron3StateUpdater.h"

#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// One stretch of speech by one speaker. Segments of different speakers may overlap.
struct Nemotron3Segment {
    std::int64_t speakerIndex = 0;
    float startSeconds = 0, endSeconds = 0;
    bool operator==(const Nemotron3Segment&) const = default;
};

/// Determines who speaks when in 16 kHz audio. Tells up to eight speakers apart, even if they talk at the
/// same time, and recognises them hours later.
///
///     const Nemotron3Config config; // for whole recordings
///     Nemotron3Diarizer diarizer(config, Nemotron3Models::loadFromHuggingFace(config));
///     const auto heard = diarizer.processComplete(samples);
///     // Eight speakers, threshold 0.5, frames of 0.01 s, no minimum duration.
///     const auto turns =
///         Nemotron3Diarizer::segments(heard.probabilities, heard.frameCount, 8, 0.5f, 0.01f, 0);
///
/// Not thread-safe. Throws Nemotron3Error and the model's errors. If a call fails or is cancelled during a
/// stream, no audio is lost: the next call continues with the same chunk.
class Nemotron3Diarizer {
public:
    Nemotron3Diarizer(const Nemotron3Config& config, Nemotron3Models models);

    const Nemotron3Config& config() const { return config_; }
    const SpeakerMemory& state() const { return state_; }

    /// How long the stages of `processComplete` took, in seconds.
    struct PipelineProfile {
        double melSeconds = 0; ///< computing the features
        /// Running the network, and its parts: filling the inputs, the prediction, reading the outputs.
        double inferenceSeconds = 0, inputPrepSeconds = 0, predictSeconds = 0, readbackSeconds = 0;
        double stateUpdateSeconds = 0, outputAppendSeconds = 0, totalSeconds = 0;
        std::int64_t chunkCount = 0, skippedChunks = 0; ///< chunks processed, and those skipped as silent
    };
    /// Returns the profile of the last successful `processComplete`.
    const PipelineProfile& lastProfile() const { return lastProfile_; }

    /// Starts over and processes a whole recording. `speechMask` has one entry per 10 ms, true for speech.
    /// Chunks without speech, or after the end of the mask, are skipped and count as silence.
    Nemotron3ChunkResult processComplete(std::span<const float> samples,
                                         const std::optional<std::vector<bool>>& speechMask = {});

    void reset();
    /// Throws Nemotron3Error if the stream has ended; `reset` begins another.
    void appendAudio(std::span<const float> samples);
    /// Returns the results of all chunks completed since the last call.
    std::vector<Nemotron3ChunkResult> processBufferedAudio() { return processChunks(/*hasEnded=*/false); }
    /// Ends the stream and returns the remaining results. A second call returns nothing.
    std::vector<Nemotron3ChunkResult> finishStream();
    std::int64_t streamedFrameCount() const { return streamedFrameCount_; } ///< frames returned so far

    /// Runs the network on one chunk, which must directly follow the last one.
    Nemotron3ChunkResult step(const MelChunkStream::Chunk& chunk);

    /// Returns the stretches in which a speaker's probability stays above the threshold for at least
    /// `minDurationSeconds`, sorted by start.
    static std::vector<Nemotron3Segment> segments(std::span<const float> probabilities,
                                                  std::int64_t frameCount, std::int64_t numSpeakers,
                                                  float threshold, float frameSeconds,
                                                  float minDurationSeconds);

private:
    /// Processes the chunks of the stream that are complete, including their right context. If the stream
    /// `hasEnded`, also processes the last chunks, whose right context is incomplete.
    std::vector<Nemotron3ChunkResult> processChunks(bool hasEnded);
    Nemotron3ChunkResult step(const MelChunkStream::Chunk& chunk, PipelineProfile& profile);

    const Nemotron3Config config_;
    Nemotron3Models models_;
    const Nemotron3StateUpdater updater_;
    SpeakerMemory state_;
    MelChunkStream stream_;
    std::vector<Nemotron3ChunkResult> unreturnedResults_;
    std::int64_t streamedFrameCount_ = 0;
    PipelineProfile lastProfile_;
};

} // namespace vantor
