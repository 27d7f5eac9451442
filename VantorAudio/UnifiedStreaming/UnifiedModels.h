#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/Foundation/AudioMelSpectrogram.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/Recognition/ASRResult.h"
#include "VantorAudio/Recognition/RnntDecoder.h"
#include "VantorAudio/Recognition/Tokenizer.h"
#include "VantorAudio/UnifiedStreaming/UnifiedConfig.h"

#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

class AppLogger;

/// An encoder with the two small networks that read it.
struct UnifiedModels {
    platform::MLModel encoder;
    RnntDecoder::Networks decoder;
    TokenPieces vocabulary;

    /// Where they are and how they are to run.
    struct Source {
        UnifiedConfig config;
        UnifiedEncoderPrecision precision = UnifiedEncoderPrecision::int8;
        platform::MLModelConfiguration configuration = {};
        bool isOffline = false; ///< the encoder for whole recordings

        std::string encoderFile() const;
        std::int64_t windowSamples() const; ///< that the encoder hears at once
    };
    /// Throws AsrModelsError for networks of other sizes, ASRError `processingFailed` for settings that make
    /// no windows, platform::MLModelError, platform::FileError and platform::JsonError.
    static UnifiedModels load(const platform::Path& folder, const Source& source, const AppLogger& logger);
    /// Fetches them first if need be, below the toolkit's own models root unless told another. Throws as
    /// ModelHub does, too.
    static UnifiedModels downloadAndLoad(const std::optional<platform::Path>& directory, const Source& source,
                                         const ProgressHandler& progressHandler, const AppLogger& logger);
};

/// Turns sound into what the encoders take: each mel filter's loudness, evened out over the window. One
/// thread at a time.
class UnifiedMelExtractor {
public:
    UnifiedMelExtractor(int melFeatures, std::int64_t windowSamples);

    struct Features {
        platform::MLMultiArray
            mel; ///< [1, mel features, frames], a frame every 10 ms; zeros behind the sound
        platform::MLMultiArray length; ///< frames of sound
    };
    /// What the window lacks is silence.
    Features features(std::span<const float> sound);

private:
    AudioMelSpectrogram mel_;
    const std::int64_t windowSamples_;
};

/// Adds a token with the text that it has in the vocabulary; nothing for one without. The token before it
/// ends where it begins, if not earlier.
void appendTiming(std::vector<TokenTiming>& timings, const RnntDecoder::Emission& emission,
                  const TokenPieces& vocabulary, double secondsPerFrame);

/// What hears a window: features, encoder, and the frames that it gives.
class UnifiedEngine {
public:
    /// Throws ASRError `processingFailed` for settings that make no windows.
    UnifiedEngine(UnifiedModels models, const UnifiedConfig& config, std::int64_t windowSamples);

    struct Encoded {
        platform::MLModel::Features output;
        platform::MLMultiArray frames;
        std::int64_t validFrames = 0;
    };
    /// Throws ASRError `processingFailed` and platform::MLModelError.
    Encoded encode(std::span<const float> sound);
    const RnntDecoder& decoder() const { return decoder_; }
    const TokenPieces& vocabulary() const { return models_.vocabulary; }

private:
    UnifiedModels models_;
    RnntDecoder decoder_;
    UnifiedMelExtractor melExtractor_;
    std::optional<platform::MLMultiArray> promptId_;
};

} // namespace vantor
