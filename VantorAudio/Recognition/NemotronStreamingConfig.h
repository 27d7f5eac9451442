#pragma once

#include "Platform/Json/Json.h"
#include "Platform/Models/MLMultiArray.h"
#include "Platform/System/Path.h"
#include "VantorAudio/Foundation/AudioMelSpectrogram.h"
#include "VantorAudio/ModelHub/Repo.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace vantor {

/// The chunk lengths of the English streaming models, in milliseconds.
enum class NemotronChunkSize { ms2240 = 2240, ms1120 = 1120, ms560 = 560 };
inline constexpr std::array allNemotronChunkSizes{NemotronChunkSize::ms2240, NemotronChunkSize::ms1120,
                                                  NemotronChunkSize::ms560};
std::optional<NemotronChunkSize> nemotronChunkSize(int milliseconds);
Repo repo(NemotronChunkSize size);
std::string subdirectory(NemotronChunkSize size); ///< the models' folder in the repository

/// Computes the streaming encoders' input from 16 kHz mono sound. Not thread-safe.
class NemotronMelExtractor {
public:
    explicit NemotronMelExtractor(int melFeatures) : mel_({.nMels = melFeatures}) {}

    /// Returns an array [1, mel features, frames], with a frame every 10 ms. Without sound, it has a single
    /// frame of zeros.
    platform::MLMultiArray melSpectrogram(std::span<const float> samples);

private:
    AudioMelSpectrogram mel_;
};

/// Reads the "metadata.json" of streaming models. `fallback` replaces a value that is missing or has the
/// wrong type.
class NemotronMetadata {
public:
    /// Throws platform::FileError, platform::JsonError and, if the JSON isn't an object, ASRError
    /// `processingFailed` with `errorMessage`.
    NemotronMetadata(const platform::Path& file, const std::string& errorMessage);

    std::int64_t integer(std::string_view key, std::int64_t fallback) const;
    platform::MLMultiArray::Shape integers(std::string_view key,
                                           platform::MLMultiArray::Shape fallback) const;
    const platform::Json& json() const { return json_; }

private:
    platform::Json json_;
};

/// The sizes of streaming models. The defaults are those of the English models for chunks of 2240 ms.
struct NemotronStreamingConfig {
    std::int64_t sampleRate = 16000;
    std::int64_t melFeatures = 128;
    std::int64_t chunkMelFrames = 224; ///< new frames in each chunk, 10 ms each
    std::int64_t chunkMs = 2240;
    std::int64_t preEncodeCache = 9;   ///< how many mel frames of the previous chunk the encoder gets again
    std::int64_t totalMelFrames = 233; ///< length of the encoder's input: cached and new frames
    std::int64_t vocabSize = 1024;
    std::int64_t blankIdx = 1024;     ///< token that stands for no text
    std::int64_t encoderDim = 1024;   ///< values in each frame of the encoder's output
    std::int64_t decoderHidden = 640; ///< width of the prediction network's state
    std::int64_t decoderLayers = 2;
    /// The shapes of the two arrays in which the encoder keeps its state between chunks.
    platform::MLMultiArray::Shape cacheChannelShape{1, 24, 70, 1024};
    platform::MLMultiArray::Shape cacheTimeShape{1, 24, 1024, 8};

    /// Reads the sizes from a "metadata.json", without checking them. Missing ones get the defaults above,
    /// except for `chunkMelFrames`, `chunkMs` and `totalMelFrames`: these get the values for chunks of 1120
    /// ms. Throws like NemotronMetadata.
    static NemotronStreamingConfig fromFile(const platform::Path& metadata);
    /// Checks the most important sizes. Throws ASRError `processingFailed` if one is impossible. Call this
    /// before using any of them.
    void validate() const;

    std::int64_t chunkSamples() const { return chunkMelFrames * 160; } ///< 160 samples per frame
    bool operator==(const NemotronStreamingConfig&) const = default;

protected:
    /// Throws like `validate` if the value is out of range.
    static void require(const char* name, std::int64_t value, std::int64_t minimum, std::int64_t maximum);
};

} // namespace vantor
