#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <array>
#include <cstdint>

namespace vantor {

/// What the networks of Paraformer ask for. A frame is 60 ms.
namespace ParaformerConfig {

constexpr std::int64_t featureDim = 560, encoderDim = 512;
constexpr std::array<std::int64_t, 5> encoderBuckets{128, 256, 512, 1024, 1800}; ///< frames it takes at once
constexpr std::int64_t decoderEncFrames = 512;                                   ///< the most that is heard
constexpr std::int64_t decoderMaxTokens = 128;
constexpr int blankId = 0, sosId = 1, eosId = 2; ///< never text
constexpr float cifThreshold = 1, cifTailThreshold = 0.45f;
constexpr int sampleRate = 16000;

/// The smallest that holds so many frames, or the greatest.
std::int64_t pickEncoderBucket(std::int64_t frames);

} // namespace ParaformerConfig

struct ParaformerModels {
    platform::MLModel preprocessor, encoder;
    platform::MLModel cifAlphas; ///< tells how much of a token each frame holds
    platform::MLModel decoder;
    TokenPieces vocabulary;

    /// Returns the folder. Throws as ModelHub does.
    static platform::Path download(ParaformerPrecision precision, bool force = false,
                                   const ProgressHandler& progressHandler = {});
    static bool modelsExist(const platform::Path& folder, ParaformerPrecision precision);
    /// Throws ASRError `processingFailed`, MLModelError and platform::FileError.
    static ParaformerModels load(const platform::Path& folder, ParaformerPrecision precision);
    /// Fetches damaged files anew.
    static ParaformerModels downloadAndLoad(ParaformerPrecision precision,
                                            const ProgressHandler& progressHandler = {});
};

} // namespace vantor
