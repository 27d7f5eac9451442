#pragma once

#include "Platform/System/Error.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace vantor {

/// Settings of the Nemotron 3 diarizer. Lengths are in encoder frames of 80 ms. The speaker probabilities
/// come in frames of 10 ms. The diarizer remembers the speakers in a queue ("fifo") and a cache ("spkcache");
/// see SpeakerMemory.
struct Nemotron3Config {
    std::int64_t chunkLen = 340;
    std::int64_t chunkLeftContext = 0;
    std::int64_t chunkRightContext = 40;
    std::int64_t fifoLen = 40;
    std::int64_t spkcacheLen = 264;
    std::int64_t spkcacheUpdatePeriod = 300;
    std::string modelFileName = "Nemotron3Diarizer_offline.mlmodelc";
    bool splitGraph = false; ///< the model lacks its first stage, so Nemotron3Models computes it

    std::int64_t numSpeakers = 8;
    std::int64_t preEncoderDims = 512;  ///< values per encoder frame
    std::int64_t subsamplingFactor = 8; ///< mel frames of 10 ms per encoder frame
    std::int64_t melFeatures = 128;     ///< values per mel frame
    std::int64_t sampleRate = 16000;
    std::int64_t upsampleFactor = 8; ///< output frames per encoder frame
    /// These determine which frames the diarizer's memory keeps, as explained in SpeakerMemorySettings.
    float predScoreThreshold = 0.25f;
    float scoresBoostLatest = 0.05f;
    float strongBoostRate = 0.75f;
    float weakBoostRate = 1.5f;
    float minPosScoresRate = 0.5f;
    std::int64_t spkcacheSilFramesPerSpk = 1;

    /// Returns the settings with this name, or nothing if there are none.
    /// - From long to short delay: "offline", "efficient", "low", "verylow", "ultra".
    /// - With a short queue: "fast", "fast24", "fast32", "fast128".
    /// - With `splitGraph`: "fast32-split", "c128-split", "c192-split", "c256-split". For the first two,
    ///   there are also variants with 8-bit arithmetic, such as "fast32-split-w8a8".
    ///
    /// A final "-int8" selects smaller weights, as in "low-int8".
    static std::optional<Nemotron3Config> preset(std::string_view name);
    static Nemotron3Config offline() { return preset("offline").value(); }
    static Nemotron3Config efficient() { return preset("efficient").value(); }
    static Nemotron3Config low() { return preset("low").value(); }
    static Nemotron3Config veryLow() { return preset("verylow").value(); }
    static Nemotron3Config ultraLow() { return preset("ultra").value(); }
    static Nemotron3Config fast() { return preset("fast").value(); }
    static Nemotron3Config fast24() { return preset("fast24").value(); }
    static Nemotron3Config fast32() { return preset("fast32").value(); }
    static Nemotron3Config fast128() { return preset("fast128").value(); }

    std::int64_t chunkEncFrames() const { return chunkLen + chunkLeftContext + chunkRightContext; }
    std::int64_t chunkMelFrames() const { return chunkEncFrames() * subsamplingFactor; }
    /// Returns the length of the model's whole input: cache, queue and chunk.
    std::int64_t packedFrames() const { return fifoLen + spkcacheLen + chunkEncFrames(); }
    std::string hubSubdirectory() const { return splitGraph ? "split" : "monolithic/v2"; }
    static constexpr float outputFrameSeconds = 0.01f;
    /// Both convert mel frames of 10 ms. The latency is the longest time from a sound to its result.
    double chunkSeconds() const { return double(chunkLen * subsamplingFactor) * 0.01; }
    double latencySeconds() const {
        return double((chunkLen + chunkRightContext) * subsamplingFactor) * 0.01;
    }
};

class Nemotron3Error : public platform::Error {
public:
    enum class Case { modelLoadFailed, inferenceFailed, invalidState };
    Nemotron3Error(Case why, const std::string& message);
    Case kind;
};

} // namespace vantor
