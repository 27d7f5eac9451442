#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace vantor {

/// How much a streaming diarizer remembers, and what is worth it. Lengths count frames of the encoder.
struct SpeakerMemorySettings {
    std::int64_t numSpeakers = 0;
    std::int64_t preEncoderDims = 0; ///< values in an embedding
    std::int64_t fifoLen = 0;
    std::int64_t spkcacheLen = 0;
    std::int64_t spkcacheUpdatePeriod = 0;    ///< at least so many frames leave the queue at once
    std::int64_t spkcacheSilFramesPerSpk = 0; ///< frames of silence that each speaker gets in a full cache
    float predScoreThreshold = 0;
    float scoresBoostLatest = 0;
    float strongBoostRate = 0, weakBoostRate = 0, minPosScoresRate = 0; ///< shares of a speaker's frames
    bool silentChunkEmptiesFifo = false;

    /// Those of a family's configuration, which calls them the same.
    template<class Config>
    static SpeakerMemorySettings of(const Config& c) {
        return {c.numSpeakers,        c.preEncoderDims,       c.fifoLen,
                c.spkcacheLen,        c.spkcacheUpdatePeriod, c.spkcacheSilFramesPerSpk,
                c.predScoreThreshold, c.scoresBoostLatest,    c.strongBoostRate,
                c.weakBoostRate,      c.minPosScoresRate};
    }
};

/// Frames, one after another.
struct SpeakerFrames {
    std::vector<float> embeddings;    ///< what the encoder made of the sound
    std::vector<float> probabilities; ///< who speaks
};

/// What the network says about a chunk.
struct SpeakerChunk {
    std::span<const float> embeddings;  ///< of the chunk's frames
    std::span<const float> predictions; ///< for cache, queue and chunk, one right after another
    std::int64_t leftContext = 0;       ///< frames of the chunk before its core
    std::int64_t coreFrames = 0;
};

/// What a streaming diarizer gives back to its network with every chunk, so that it knows the speakers again:
/// a queue of the latest frames, and from all before them a cache of those in which each speaker is heard
/// best. However long the stream, neither grows beyond its length.
///
///     const SpeakerFrames spilled = memory.enqueue(settings, chunk);
///     memory.store(settings, spilled, chunk.predictions, silence);
struct SpeakerMemory {
    std::vector<float> spkcache;     ///< embeddings
    std::int64_t spkcacheLength = 0; ///< frames
    /// Nothing until the cache was full once: till then the network's fresh ones count.
    std::optional<std::vector<float>> spkcachePreds;
    std::vector<float> fifo;
    std::int64_t fifoLength = 0;
    std::vector<float> fifoPreds; ///< as of the last chunk

    /// Puts the chunk's core into the queue, and returns the oldest frames if it got too long. The chunk must
    /// hold all the frames that it names.
    SpeakerFrames enqueue(const SpeakerMemorySettings& settings, const SpeakerChunk& chunk);
    /// Takes these frames into the cache, which then drops what it can do without. `silence` is the embedding
    /// of a frame without speech.
    void store(const SpeakerMemorySettings& settings, const SpeakerFrames& spilled,
               std::span<const float> predictions, std::span<const float> silence);
};

} // namespace vantor
