#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// Settings of a SpeakerMemory, which holds earlier frames of a stream: the latest ones in a queue ("fifo"),
/// and in a cache ("spkcache") those in which each speaker is heard best. To choose these, each frame gets a
/// score for how clearly a single speaker is heard. Lengths are in encoder frames.
struct SpeakerMemorySettings {
    std::int64_t numSpeakers = 0;
    std::int64_t preEncoderDims = 0; ///< values per embedding
    std::int64_t maxFifoLength = 0;
    std::int64_t maxSpkcacheLength = 0;
    std::int64_t minDequeuedFrames = 0;      ///< at least this many frames leave a queue that gets too long
    std::int64_t silentFramesPerSpeaker = 0; ///< frames of silence per speaker in a full cache
    float minProbability = 0;                ///< lower probabilities count as this one in the scores
    float newFrameBoost = 0;                 ///< added to the scores of frames that are new to the cache
    // The next three are numbers of frames, as multiples of a speaker's share of the cache: 0.5 stands for
    // half as many frames as each speaker has there.
    float strongBoostRate = 0; ///< how many of a speaker's best frames get much higher scores
    float weakBoostRate = 0;   ///< how many get slightly higher scores
    float clearFramesRate = 0; ///< with this many clear frames (score above 0), unclear ones are dropped
    /// Whether a chunk without new frames moves the whole queue into the cache.
    bool emptiesFifoWithoutNewFrames = false;

    /// Copies the settings from a model's configuration, except `emptiesFifoWithoutNewFrames`.
    template<class Config>
    static SpeakerMemorySettings of(const Config& config) {
        return {.numSpeakers = config.numSpeakers,
                .preEncoderDims = config.preEncoderDims,
                .maxFifoLength = config.fifoLen,
                .maxSpkcacheLength = config.spkcacheLen,
                .minDequeuedFrames = config.spkcacheUpdatePeriod,
                .silentFramesPerSpeaker = config.spkcacheSilFramesPerSpk,
                .minProbability = config.predScoreThreshold,
                .newFrameBoost = config.scoresBoostLatest,
                .strongBoostRate = config.strongBoostRate,
                .weakBoostRate = config.weakBoostRate,
                .clearFramesRate = config.minPosScoresRate};
    }
};

/// Consecutive encoder frames.
struct SpeakerFrames {
    std::vector<float> embeddings;    ///< the encoder's output
    std::vector<float> probabilities; ///< one per speaker and frame
};

/// The network's output for a chunk. The middle of a chunk is its core, the frames that are new. On each side
/// is a context, which repeats frames of the neighbouring chunks.
struct SpeakerChunk {
    std::span<const float> embeddings;  ///< the encoder's output for all frames of the chunk
    std::span<const float> predictions; ///< probabilities for cache, queue and chunk, one after the other
    std::int64_t leftContext = 0;       ///< number of frames before the core
    std::int64_t coreFrames = 0;
};

/// What a streaming diarizer remembers of the speakers. Its network gets this memory with every chunk, so
/// that it recognises the voices. The memory consists of a queue with the latest frames, and a cache with
/// earlier frames in which each speaker is heard best. Both have a maximum length.
///
///     const SpeakerFrames dequeued = memory.advanceQueue(settings, chunk);
///     memory.addToCache(settings, dequeued, chunk.predictions, silence);
struct SpeakerMemory {
    std::vector<float> spkcache;     ///< embeddings of the cache's frames
    std::int64_t spkcacheLength = 0; ///< in frames
    /// The probabilities for the cache's frames, by which the cache chooses the frames to keep. Missing until
    /// it overflows for the first time.
    std::optional<std::vector<float>> spkcachePreds;
    std::vector<float> fifo; ///< embeddings of the queue's frames
    std::int64_t fifoLength = 0;
    std::vector<float> fifoPreds; ///< probabilities for the queue's frames, as of the last chunk

    /// Appends the chunk's core to the queue. If the queue gets too long, removes its oldest frames and
    /// returns them. The chunk must have embeddings and predictions for its whole core.
    SpeakerFrames advanceQueue(const SpeakerMemorySettings& settings, const SpeakerChunk& chunk);
    /// Adds the frames that `advanceQueue` has just returned, `dequeued`, to the cache. If the cache gets too
    /// long, drops the least useful frames. `predictions` are those of the chunk that `advanceQueue` got.
    /// `silence` is the embedding of a silent frame.
    void addToCache(const SpeakerMemorySettings& settings, const SpeakerFrames& dequeued,
                    std::span<const float> predictions, std::span<const float> silence);
};

} // namespace vantor
