#pragma once

#include "Auralex/Core/AuralexConfig.h"
#include "Auralex/Core/ModelSupport.h"
#include "Auralex/Models/DecodingOptions.h"
#include "Auralex/Models/ModelVariant.h"
#include "Auralex/Models/TranscriptionResult.h"
#include "Auralex/Models/WhisperTokenizer.h"
#include "Platform/Tasks/Progress.h"
#include "Platform/Tasks/Task.h"
#include "TensylCore/Runtime/Concurrency.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace auralex {

class TranscribeTask;

/// Where models are fetched from, and where they are put.
struct ModelRepository {
    std::string id = "tensylinc/auralex-coreml";
    std::optional<platform::Path> downloadBase = {};
    std::optional<std::string> token = {};
    std::optional<std::string> endpoint = {};
    bool useBackgroundSession = false;
};

/// The speech recogniser: sound in, timed text out.
///
///     Auralex engine({.modelFolder = folder});
///     auto results = engine.transcribe(samples, DecodingOptions{.wordTimestamps = true});
///
/// Samples are 16 kHz mono. Everything blocks, ends early with CancellationError when its task is cancelled,
/// and throws WhisperError and what the stages throw. Several threads may transcribe at once: the first loads
/// the models for all. Replace stages and folders, and load or unload by hand, only while nobody transcribes.
class Auralex {
public:
    static constexpr int sampleRate = 16'000;
    static constexpr int hopLength = 160;
    static constexpr float secondsPerTimeToken = 0.02f;
    static std::string deviceName(); ///< as the configurations of model support name machines

    // Which models there are. The first four never fail: without a network they answer from the built-in
    // configuration.

    static ModelSupport recommendedModels();
    static ModelSupport
    recommendedRemoteModels(const ModelRepository& repository = {},
                            const std::string& remoteConfigName = Constants::defaultRemoteConfigName);
    /// The variants for this machine that match any of the globs, from tiny to large.
    static std::vector<std::string>
    fetchAvailableModels(const ModelRepository& repository = {},
                         const std::vector<std::string>& matching = {"*"},
                         const std::string& remoteConfigName = Constants::defaultRemoteConfigName);
    /// `remoteConfigName` may be a glob.
    static ModelSupportConfig
    fetchModelSupportConfig(const ModelRepository& repository = {},
                            const std::string& remoteConfigName = Constants::defaultRemoteConfigName);

    using ProgressCallback = std::function<void(const platform::Progress&)>;
    /// Brings the one variant whose folder ends so ("base") onto this computer; returns its folder. Throws
    /// WhisperError when none or several match, and what the hub client throws.
    static platform::Path download(const std::string& variant, const ModelRepository& repository = {},
                                   const ProgressCallback& progressCallback = {});
};

} // namespace auralex
