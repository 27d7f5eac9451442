#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// How much a streaming diarizer remembers, and which frames it prefers. Lengths count encoder frames.
struct SpeakerMemorySettings {
    std::int64_t numSpeakers = 0;
    std::int64_t preEncoderDims = 0; ///< values per embedding
    std::int64_t fifoLen = 0;
    std::int64_t spkcacheLen = 0;
    std::int64_t spkcacheUpdatePeriod = 0;    ///< minimum number of frames that leave the queue at once
    std::int64_t spkcacheSilFramesPerSpk = 0; ///< frames of silence per speaker in a full cache
    float predScoreThreshold = 0;
    float scoresBoostLatest = 0;
    float strongBoostRate = 0, weakBoostRate = 0, minPosScoresRate = 0; ///< fractions of a speaker's frames
    bool silentChunkEmptiesFifo = false;

    /// Takes the settings from a model family's configuration, which uses the same names.
    template<class Config>
    static SpeakerMemorySettings of(const Config& c) {
        return {c.numSpeakers,        c.preEncoderDims,       c.fifoLen,
                c.spkcacheLen,        c.spkcacheUpdatePeriod, c.spkcacheSilFramesPerSpk,
                c.predScoreThreshold, c.scoresBoostLatest,    c.strongBoostRate,
                c.weakBoostRate,      c.minPosScoresRate};
    }
};

/// Consecutive frames.
struct SpeakerFrames {
    std::vector<float> embeddings;    ///< the encoder's output
    std::vector<float> probabilities; ///< one per speaker and frame
};

/// The network's output for a chunk.
struct SpeakerChunk {
    std::span<const float> embeddings;  ///< of the chunk's frames
    std::span<const float> predictions; ///< for cache, queue and chunk, without gaps
    std::int64_t leftContext = 0;       ///< frames of the chunk before its core
    std::int64_t coreFrames = 0;
};

/// What a streaming diarizer passes to its network with every chunk, so that it recognises the speakers: a
/// queue of the latest frames, and a cache of those earlier ones in which each speaker is heard best. Both
/// have a maximum length, however long the stream is.
///
///     const SpeakerFrames spilled = memory.enqueue(settings, chunk);
///     memory.store(settings, spilled, chunk.predictions, silence);
struct SpeakerMemory {
    std::vector<float> spkcache;     ///< embeddings
    std::int64_t spkcacheLength = 0; ///< in frames
    /// Empty until the cache has been full once; until then, the network's latest predictions are used.
    std::optional<std::vector<float>> spkcachePreds;
    std::vector<float> fifo;
    std::int64_t fifoLength = 0;
    std::vector<float> fifoPreds; ///< as of the last chunk

    /// Appends the chunk's core to the queue. If it gets too long, removes and returns the oldest frames. The
    /// chunk must contain all the frames that it claims to have.
    SpeakerFrames enqueue(const SpeakerMemorySettings& settings, const SpeakerChunk& chunk);
    /// Adds these frames to the cache; if it gets too long, drops the least useful ones. `silence` is the
    /// embedding of a frame without speech.
    void store(const SpeakerMemorySettings& settings, const SpeakerFrames& spilled,
               std::span<const float> predictions, std::span<const float> silence);
};

} // namespace vantor
