#pragma once

#include "Platform/System/Error.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vantor {

/// Settings of the Nemotron 3 diarizer. Lengths are in encoder frames of 80 ms. The speaker probabilities
/// come in frames of 10 ms. SpeakerMemory explains the queue ("fifo") and the cache ("spkcache").
struct Nemotron3Config {
    std::int64_t chunkLen = 340;
    std::int64_t chunkLeftContext = 0;
    std::int64_t chunkRightContext = 40;
    std::int64_t fifoLen = 40;
    std::int64_t spkcacheLen = 264;
    /// If a new chunk makes the queue too long, at least this many frames leave it at once.
    std::int64_t spkcacheUpdatePeriod = 300;
    std::string modelFileName = "Nemotron3Diarizer_offline.mlmodelc";
    /// Whether the network is split: the model lacks the first stage, a matrix multiplication, which
    /// Nemotron3Models computes instead.
    bool splitGraph = false;

    std::int64_t numSpeakers = 8;
    std::int64_t preEncoderDims = 512;  ///< values per encoder frame
    std::int64_t subsamplingFactor = 8; ///< mel frames of 10 ms per encoder frame
    std::int64_t melFeatures = 128;     ///< values per mel frame
    std::int64_t sampleRate = 16000;
    std::int64_t upsampleFactor = 8; ///< output frames of 10 ms per encoder frame
    /// The next six determine which frames the diarizer's memory keeps; see SpeakerMemorySettings. The rates
    /// are numbers of frames, as multiples of a speaker's share of the cache.
    float predScoreThreshold = 0.25f;
    float scoresBoostLatest = 0.05f;
    float strongBoostRate = 0.75f; ///< how many of a speaker's best frames get a strong boost
    float weakBoostRate = 1.5f;    ///< how many get a weak boost
    float minPosScoresRate = 0.5f; ///< how many need a positive score before all others are dropped
    std::int64_t spkcacheSilFramesPerSpk = 1;

    /// Returns the settings with this name, or nothing if there are none.
    /// - From long to short delay: "offline", "efficient", "low", "verylow", "ultra".
    /// - With a short queue, which saves time: "fast", "fast24", "fast32", "fast128".
    /// - With `splitGraph`: "fast32-split", "c128-split", "c192-split", "c256-split". For the first two,
    ///   there are also variants that compute with 8-bit numbers: "fast32-split-w8a8", "c128-split-w8a8".
    ///
    /// The number after "fast" or "c" is `chunkLen`. Names may end with "-int8" for smaller weights.
    static std::optional<Nemotron3Config> preset(std::string_view name);
    /// Return the presets with these names. The number in "fast24" and others is `chunkLen`.
    static Nemotron3Config offline() { return preset("offline").value(); }
    static Nemotron3Config efficient() { return preset("efficient").value(); }
    static Nemotron3Config low() { return preset("low").value(); }
    static Nemotron3Config veryLow() { return preset("verylow").value(); }
    static Nemotron3Config ultraLow() { return preset("ultra").value(); }
    static Nemotron3Config fast() { return preset("fast").value(); }
    static Nemotron3Config fast24() { return preset("fast24").value(); }
    static Nemotron3Config fast32() { return preset("fast32").value(); }
    static Nemotron3Config fast128() { return preset("fast128").value(); }

    /// Return the length of a chunk with its contexts, in encoder frames and in mel frames.
    std::int64_t chunkEncFrames() const { return chunkLen + chunkLeftContext + chunkRightContext; }
    std::int64_t chunkMelFrames() const { return chunkEncFrames() * subsamplingFactor; }
    /// Returns the length of the model's whole input: cache, queue and chunk.
    std::int64_t packedFrames() const { return fifoLen + spkcacheLen + chunkEncFrames(); }
    std::string hubSubdirectory() const { return splitGraph ? "split" : "monolithic/v2"; }
    static constexpr float outputFrameSeconds = 0.01f; ///< see `upsampleFactor`
    static constexpr double melFrameSeconds = 0.01;
    double chunkSeconds() const { return double(chunkLen * subsamplingFactor) * melFrameSeconds; }
    /// Returns the longest time from a sound to its result.
    double latencySeconds() const {
        return double((chunkLen + chunkRightContext) * subsamplingFactor) * melFrameSeconds;
    }
};

class Nemotron3Error : public platform::Error {
public:
    enum class Case { modelLoadFailed, inferenceFailed, invalidState };
    Nemotron3Error(Case why, const std::string& message);
    Case kind;
};

} // namespace vantor
