#pragma once

#include "Platform/Models/MLModel.h"
#include "Platform/System/Path.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/ModelHub/ModelNames.h"
#include "VantorAudio/Recognition/Tokenizer.h"

#include <array>
#include <cstdint>

namespace vantor {

/// Constants of the Paraformer networks. A frame lasts 60 ms.
namespace ParaformerConfig {

constexpr std::int64_t featureDim = 560, encoderDim = 512;
constexpr std::array<std::int64_t, 5> encoderBuckets{128, 256, 512, 1024, 1800}; ///< input lengths in frames
constexpr std::int64_t decoderEncFrames = 512; ///< encoded frames that the decoder takes; the rest is cut off
constexpr std::int64_t decoderMaxTokens = 128;
constexpr int blankId = 0, sosId = 1, eosId = 2; ///< tokens that are never text
/// Frames form a token when their weights add up to the threshold; see ParaformerCif.
constexpr float cifThreshold = 1;
/// Despite its name, a weight that is added after the last frame. A last token that is at least 0.55 complete
/// thus reaches `cifThreshold`, too.
constexpr float cifTailThreshold = 0.45f;
constexpr int sampleRate = 16000;

/// Returns the smallest input length that holds the frames, or else the greatest.
std::int64_t pickEncoderBucket(std::int64_t frames);

} // namespace ParaformerConfig

/// The networks of Paraformer with their vocabulary.
struct ParaformerModels {
    platform::MLModel preprocessor, encoder;
    platform::MLModel cifAlphas; ///< returns each frame's share of a token
    platform::MLModel decoder;
    TokenPieces vocabulary;

    /// Downloads what is missing, or everything with `force`. Returns the folder. Throws like ModelHub.
    static platform::Path download(ParaformerPrecision precision, bool force = false,
                                   const ProgressHandler& progressHandler = {});
    static bool modelsExist(const platform::Path& folder, ParaformerPrecision precision);
    /// Throws ASRError `processingFailed`, MLModelError and platform::FileError.
    static ParaformerModels load(const platform::Path& folder, ParaformerPrecision precision);
    /// Loads the models. Downloads missing or damaged files.
    static ParaformerModels downloadAndLoad(ParaformerPrecision precision,
                                            const ProgressHandler& progressHandler = {});
};

} // namespace vantor
