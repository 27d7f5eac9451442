#pragma once

#include "VantorAudio/AudioLanguageModel/LFM3AudioConfig.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioCoreMLBackbone.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioTokenizer.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"

#include <map>

namespace vantor {

/// Where each group of networks should run.
struct LFM3AudioComputeUnits {
    platform::MLComputeUnits languageModel = platform::MLComputeUnits::cpuAndGPU;
    platform::MLComputeUnits offlineEncoder = platform::MLComputeUnits::cpuAndGPU; ///< for recordings
    platform::MLComputeUnits liveEncoder = platform::MLComputeUnits::cpuAndNeuralEngine;
    /// These two have no effect: they are for speech output, which isn't supported.
    platform::MLComputeUnits depthDecoder = platform::MLComputeUnits::cpuAndGPU;
    platform::MLComputeUnits codec = platform::MLComputeUnits::cpuAndNeuralEngine;
    bool operator==(const LFM3AudioComputeUnits&) const = default;
};

struct LFM3AudioOptions {
    LFM3AudioBackend backend = LFM3AudioBackend::coreML; ///< no other is supported
    bool includeSpeech = false;                          ///< no effect: speech output isn't supported
    LFM3AudioComputeUnits computeUnits = {};
};

/// Everything that the audio language model needs to recognise speech. Copies share the networks.
struct LFM3AudioModels {
    LFM3AudioBackend backend = LFM3AudioBackend::coreML;
    bool includesSpeech = false; ///< whether the models can also speak; always false, as that isn't supported
    LFM3AudioPackConfig config;
    LFM3AudioEmbeddingTable embedding;
    LFM3AudioTokenizer tokenizer;
    LFM3AudioStageModels stages; ///< the networks of the decoder
    platform::MLModel head;      ///< scores the tokens that may come next
    /// Variants of the encoder, by tokens per call: 12 for live audio, 96 and 375 for recordings.
    std::map<int, platform::MLModel> encoder;

    /// Downloads missing and damaged files, and loads the models. Throws like ModelHub and `load`.
    static LFM3AudioModels downloadAndLoad(const LFM3AudioOptions& options = {},
                                           const ProgressHandler& progressHandler = {});
    /// Loads the models from the repository's folder. Throws LFM3AudioError, MLModelError, JsonError,
    /// RegexError and FileError.
    static LFM3AudioModels load(const platform::Path& folder, const LFM3AudioOptions& options = {});
    /// Does nothing, because this system has no such cache.
    static void clearCoreAICache() {}
};

} // namespace vantor
