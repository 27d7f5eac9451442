#pragma once

#include "Auralex/Audio/AudioInputOptions.h"
#include "Auralex/Models/Logging.h"
#include "Auralex/Models/WhisperMLModel.h"
#include "Platform/System/Path.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace auralex {

class AudioEncoding;
class AudioProcessing;
class FeatureExtracting;
class LogitsFiltering;
class SegmentSeeking;
class TextDecoding;
class VoiceActivityDetector;

/// The configuration of an engine, read once at construction. Absent values get the engine's defaults.
struct AuralexConfig {
    std::optional<std::string> model;           ///< variant to download; absent: the recommended one
    std::optional<platform::Path> downloadBase; ///< folder for downloaded models
    std::optional<std::string> modelRepo;       ///< "owner/name"
    std::optional<std::string> modelToken;
    std::optional<std::string> modelEndpoint;
    std::optional<platform::Path> modelFolder;     ///< already has the models: nothing is downloaded
    std::optional<platform::Path> tokenizerFolder; ///< absent: `downloadBase`
    std::optional<ModelComputeOptions> computeOptions;
    std::optional<AudioInputOptions> audioInputConfig;

    // Custom stages, shared with the engine.
    std::shared_ptr<AudioProcessing> audioProcessor;
    std::shared_ptr<FeatureExtracting> featureExtractor;
    std::shared_ptr<AudioEncoding> audioEncoder;
    std::shared_ptr<TextDecoding> textDecoder;
    std::optional<std::vector<std::shared_ptr<const LogitsFiltering>>>
        logitsFilters; ///< for the text decoder
    std::shared_ptr<SegmentSeeking> segmentSeeker;
    std::shared_ptr<const VoiceActivityDetector> voiceActivityDetector; ///< finds where long audio may be cut

    bool verbose = false; ///< false silences the logger of the whole process
    Logging::LogLevel logLevel = Logging::LogLevel::info;
    std::optional<bool> prewarm;
    std::optional<bool> load; ///< absent: only if `modelFolder` is set
    bool download = false;    ///< download a model if `modelFolder` is absent
    bool useBackgroundDownloadSession = false;
};

} // namespace auralex
