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

/// The networks of a unified recogniser: an encoder, and two small ones that decode its output. "Unified"
/// means that live sound and whole recordings have the same models, except for the encoder.
struct UnifiedModels {
    platform::MLModel encoder;
    RnntDecoder::Networks decoder;
    TokenPieces vocabulary;

    /// Which models to load, and how to run them.
    struct LoadSettings {
        UnifiedConfig config;
        UnifiedEncoderPrecision precision = UnifiedEncoderPrecision::int8;
        platform::MLModelConfiguration configuration = {};
        bool isOffline = false; ///< whether to use the encoder for whole recordings

        std::string encoderFile() const;
        std::int64_t windowSamples() const; ///< the encoder's input length
    };
    /// Throws AsrModelsError if the networks don't have the sizes in `settings`, ASRError `processingFailed`
    /// for impossible window settings, platform::MLModelError, platform::FileError and platform::JsonError.
    static UnifiedModels load(const platform::Path& folder, const LoadSettings& settings,
                              const AppLogger& logger);
    /// Downloads the models first if necessary. Their folder is in `directory`, by default VantorAudio's own
    /// folder for models. Also throws like ModelHub.
    static UnifiedModels downloadAndLoad(const std::optional<platform::Path>& directory,
                                         const LoadSettings& settings, const ProgressHandler& progressHandler,
                                         const AppLogger& logger);
};

/// Computes the encoders' input: a mel spectrogram, normalised per band over the window. Not thread-safe.
class UnifiedMelExtractor {
public:
    UnifiedMelExtractor(int melFeatures, std::int64_t windowSamples);

    struct Features {
        platform::MLMultiArray mel;    ///< [1, mel features, frames of 10 ms]; zeros after the sound
        platform::MLMultiArray length; ///< frames of sound
    };
    /// Fills the rest of the window with silence.
    Features features(std::span<const float> sound);

private:
    AudioMelSpectrogram mel_;
    const std::int64_t windowSamples_;
};

/// Adds the timing of a token. If the previous token would end after this one begins, it is shortened. Does
/// nothing for a token without text in the vocabulary.
void appendTiming(std::vector<TokenTiming>& timings, const RnntDecoder::Emission& emission,
                  const TokenPieces& vocabulary, double secondsPerFrame);

/// Encodes windows of sound, and provides the decoder and vocabulary for the resulting frames.
class UnifiedEngine {
public:
    /// Throws ASRError `processingFailed` for impossible window settings.
    UnifiedEngine(UnifiedModels models, const UnifiedConfig& config, std::int64_t windowSamples);

    /// The encoder's output. `frames` is one of its arrays, of which the first `validFrames` frames contain
    /// sound.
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
    std::optional<platform::MLMultiArray> promptId_; ///< the encoder's input for the language to expect
};

} // namespace vantor
