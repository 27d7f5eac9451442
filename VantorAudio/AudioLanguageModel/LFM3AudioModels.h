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
    platform::MLComputeUnits depthDecoder = platform::MLComputeUnits::cpuAndGPU;   ///< for speaking
    platform::MLComputeUnits codec = platform::MLComputeUnits::cpuAndNeuralEngine; ///< for speaking
    bool operator==(const LFM3AudioComputeUnits&) const = default;
};

struct LFM3AudioOptions {
    LFM3AudioBackend backend = LFM3AudioBackend::coreML; ///< any other is refused
    bool includeSpeech = false; ///< without effect: the model hears, but doesn't speak
    LFM3AudioComputeUnits computeUnits = {};
};

/// All that the audio language model needs to recognise speech. Copies share the networks.
struct LFM3AudioModels {
    LFM3AudioBackend backend = LFM3AudioBackend::coreML;
    bool includesSpeech = false;
    LFM3AudioPackConfig config;
    LFM3AudioEmbeddingTable embedding;
    LFM3AudioTokenizer tokenizer;
    LFM3AudioStageModels stages;
    platform::MLModel head;
    std::map<int, platform::MLModel> encoder; ///< by rows a call: 12 for live sound, 96 and 375

    /// Fetches what is missing or damaged. Throws as ModelHub and `load` do.
    static LFM3AudioModels downloadAndLoad(const LFM3AudioOptions& options = {},
                                           const ProgressHandler& progressHandler = {});
    /// From the repository's folder. Throws LFM3AudioError, MLModelError, JsonError, RegexError and
    /// FileError.
    static LFM3AudioModels load(const platform::Path& folder, const LFM3AudioOptions& options = {});
    /// There is none on this system.
    static void clearCoreAICache() {}
};

} // namespace vantor
