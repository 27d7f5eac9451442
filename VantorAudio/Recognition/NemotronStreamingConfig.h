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

/// The English streaming models come for three lengths of chunk, in milliseconds.
enum class NemotronChunkSize { ms2240 = 2240, ms1120 = 1120, ms560 = 560 };
inline constexpr std::array allNemotronChunkSizes{NemotronChunkSize::ms2240, NemotronChunkSize::ms1120,
                                                  NemotronChunkSize::ms560};
std::optional<NemotronChunkSize> nemotronChunkSize(int milliseconds);
Repo repo(NemotronChunkSize size);
std::string subdirectory(NemotronChunkSize size); ///< in the hub's repository

/// Turns 16 kHz mono sound into what the streaming encoders take. One thread at a time.
class NemotronMelExtractor {
public:
    explicit NemotronMelExtractor(int melFeatures) : mel_({.nMels = melFeatures}) {}

    /// [1, mel features, frames], a frame every 10 ms. No sound gives one frame of zeros.
    platform::MLMultiArray melSpectrogram(std::span<const float> samples);

private:
    AudioMelSpectrogram mel_;
};

/// What the "metadata.json" beside streaming models says. What is missing in it, or of another kind, takes
/// the caller's value.
class NemotronMetadata {
public:
    /// Throws platform::FileError, platform::JsonError, and ASRError `processingFailed` with that message for
    /// JSON that is no object.
    NemotronMetadata(const platform::Path& file, const std::string& formatMessage);

    std::int64_t integer(std::string_view key, std::int64_t otherwise) const;
    platform::MLMultiArray::Shape integers(std::string_view key,
                                           platform::MLMultiArray::Shape otherwise) const;
    const platform::Json& json() const { return json_; }

private:
    platform::Json json_;
};

/// The sizes of a set of streaming models. As such they are those of the English set for 2240 ms.
struct NemotronStreamingConfig {
    std::int64_t sampleRate = 16000;
    std::int64_t melFeatures = 128;
    std::int64_t chunkMelFrames = 224; ///< new ones in each chunk, of 10 ms
    std::int64_t chunkMs = 2240;
    std::int64_t preEncodeCache = 9; ///< mel frames of the chunk before that the encoder gets again
    std::int64_t totalMelFrames = 233;
    std::int64_t vocabSize = 1024;
    std::int64_t blankIdx = 1024;
    std::int64_t encoderDim = 1024;
    std::int64_t decoderHidden = 640;
    std::int64_t decoderLayers = 2;
    platform::MLMultiArray::Shape cacheChannelShape{1, 24, 70, 1024};
    platform::MLMultiArray::Shape cacheTimeShape{1, 24, 1024, 8};

    /// Believes the file, but for a chunk of 1120 ms where it names none. Throws as NemotronMetadata does.
    static NemotronStreamingConfig fromFile(const platform::Path& metadata);
    /// Throws ASRError `processingFailed` for sizes that no model can have. Call it before using any.
    void requireUsable() const;

    std::int64_t chunkSamples() const { return chunkMelFrames * 160; }
    bool operator==(const NemotronStreamingConfig&) const = default;

protected:
    /// Throws the same for a value outside of that range.
    static void require(const char* name, std::int64_t value, std::int64_t least, std::int64_t most);
};

} // namespace vantor
