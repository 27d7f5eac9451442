#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// How much a SpeakerMemory holds, and which frames it prefers to keep. Lengths are in encoder frames. The
/// memory consists of a queue ("fifo") and a cache ("spkcache").
struct SpeakerMemorySettings {
    std::int64_t numSpeakers = 0;
    std::int64_t preEncoderDims = 0;          ///< values per embedding
    std::int64_t fifoLen = 0;                 ///< maximum length of the queue
    std::int64_t spkcacheLen = 0;             ///< maximum length of the cache
    std::int64_t spkcacheUpdatePeriod = 0;    ///< minimum number of frames that leave the queue at once
    std::int64_t spkcacheSilFramesPerSpk = 0; ///< frames of silence per speaker in a full cache
    float predScoreThreshold = 0; ///< lower probabilities are raised to this one before frames are compared
    float scoresBoostLatest = 0;  ///< added to the scores of frames that are new to the cache
    /// How many frames of each speaker get a strong boost, how many a weak one, and how many clear frames
    /// make the unclear ones unnecessary. All three are fractions of a speaker's share of the cache: 0.75
    /// stands for three quarters of it.
    float strongBoostRate = 0, weakBoostRate = 0, minPosScoresRate = 0;
    /// Whether a chunk without core frames moves the whole queue into the cache.
    bool silentChunkEmptiesFifo = false;

    /// Copies all settings except `silentChunkEmptiesFifo` from a model's configuration, where they have the
    /// same names.
    template<class Config>
    static SpeakerMemorySettings of(const Config& config) {
        return {config.numSpeakers,        config.preEncoderDims,       config.fifoLen,
                config.spkcacheLen,        config.spkcacheUpdatePeriod, config.spkcacheSilFramesPerSpk,
                config.predScoreThreshold, config.scoresBoostLatest,    config.strongBoostRate,
                config.weakBoostRate,      config.minPosScoresRate};
    }
};

/// Consecutive encoder frames.
struct SpeakerFrames {
    std::vector<float> embeddings;    ///< the encoder's output
    std::vector<float> probabilities; ///< one per speaker and frame
};

/// The network's output for a chunk.
struct SpeakerChunk {
    std::span<const float> embeddings;  ///< the encoder's output for all frames of the chunk
    std::span<const float> predictions; ///< probabilities for cache, queue and chunk, one after the other
    std::int64_t leftContext = 0;       ///< frames of the chunk before its core
    std::int64_t coreFrames = 0;
};

/// What a streaming diarizer remembers of the speakers. Its network gets this memory with every chunk, so
/// that it recognises the voices. The memory consists of a queue with the latest frames, and a cache with
/// earlier frames in which each speaker is heard best. Both have a maximum length.
///
///     const SpeakerFrames spilled = memory.enqueue(settings, chunk);
///     memory.store(settings, spilled, chunk.predictions, silence);
struct SpeakerMemory {
    std::vector<float> spkcache;     ///< embeddings of the cache's frames
    std::int64_t spkcacheLength = 0; ///< in frames
    /// The probabilities for the cache's frames. Empty until the cache overflows for the first time, because
    /// the network's latest predictions are used until then.
    std::optional<std::vector<float>> spkcachePreds;
    std::vector<float> fifo; ///< embeddings of the queue's frames
    std::int64_t fifoLength = 0;
    std::vector<float> fifoPreds; ///< probabilities for the queue's frames, as of the last chunk

    /// Appends the chunk's core to the queue. If the queue gets too long, removes its oldest frames and
    /// returns them. The chunk's spans must be long enough for all its frames.
    SpeakerFrames enqueue(const SpeakerMemorySettings& settings, const SpeakerChunk& chunk);
    /// Adds the frames that `enqueue` returned to the cache. If the cache gets too long, drops the least
    /// useful ones. `predictions` are those of the same chunk; `silence` is the embedding of a frame without
    /// speech.
    void store(const SpeakerMemorySettings& settings, const SpeakerFrames& spilled,
               std::span<const float> predictions, std::span<const float> silence);
};

} // namespace vantor
