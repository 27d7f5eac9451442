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

/// Hears up to eight speakers, also at once, in 16 kHz sound, and knows them again after hours.
///
///     const Nemotron3Config config; // for whole recordings
///     Nemotron3Diarizer diarizer(config, Nemotron3Models::loadFromHuggingFace(config));
///     const auto heard = diarizer.processComplete(samples);
///     const auto turns = Nemotron3Diarizer::segments(heard.probabilities, heard.frameCount, 8, 0.5f, 0.01f,
///     0);
///
/// One caller at a time. Throws Nemotron3Error, and what the model throws. When a chunk of a stream fails or
/// the task is cancelled, nothing is lost: the next call goes on from there.
class Nemotron3Diarizer {
public:
    Nemotron3Diarizer(const Nemotron3Config& config, Nemotron3Models models);

    const Nemotron3Config& config() const { return config_; }
    const SpeakerMemory& state() const { return state_; }

    /// Where the time of a call went, in seconds.
    struct PipelineProfile {
        double melSeconds = 0; ///< features, chunk by chunk
        double inferenceSeconds = 0, inputPrepSeconds = 0, predictSeconds = 0, readbackSeconds = 0;
        double stateUpdateSeconds = 0, outputAppendSeconds = 0, totalSeconds = 0;
        std::int64_t chunkCount = 0, skippedChunks = 0;
    };
    /// Of the last `processComplete` that succeeded.
    const PipelineProfile& lastProfile() const { return lastProfile_; }

    /// A whole recording, in place of everything before. Chunks without speech in `speechMask`, which has an
    /// entry for every 10 ms, are taken for silence unheard; so is everything behind its end.
    Nemotron3ChunkResult processComplete(std::span<const float> samples,
                                         const std::optional<std::vector<bool>>& speechMask = {});

    void reset();
    /// Throws after the stream's end, until the next `reset`.
    void appendAudio(std::span<const float> samples);
    /// What the sound so far brings, chunk by chunk.
    std::vector<Nemotron3ChunkResult> processBufferedAudio() { return processChunks(false); }
    /// The rest; nothing the second time.
    std::vector<Nemotron3ChunkResult> finishStream();
    std::int64_t streamedFrameCount() const { return streamedFrameCount_; } ///< frames given back so far

    /// Runs the network on one chunk, whose sound follows that of the last one.
    Nemotron3ChunkResult step(const MelChunkStream::Chunk& chunk);

    /// Where a speaker's probability is above the threshold for long enough, by their beginning.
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
    std::vector<Nemotron3ChunkResult> finished_; ///< not yet given back
    std::int64_t streamedFrameCount_ = 0;
    PipelineProfile lastProfile_;
};

} // namespace vantor
