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

/// The configuration of an Auralex object, which reads it only once. Absent values get their defaults.
struct AuralexConfig {
    std::optional<std::string> model;              ///< model to download; by default the recommended one
    std::optional<platform::Path> downloadBase;    ///< folder for downloaded models
    std::optional<std::string> modelRepo;          ///< "owner/name"
    std::optional<std::string> modelToken;         ///< access token for the hub
    std::optional<std::string> modelEndpoint;      ///< address of the hub
    std::optional<platform::Path> modelFolder;     ///< folder with models; if set, none are downloaded
    std::optional<platform::Path> tokenizerFolder; ///< if absent, `downloadBase`
    std::optional<ModelComputeOptions> computeOptions;
    std::optional<AudioInputOptions> audioInputConfig;

    // Custom stages of the transcription. If one is null, the default stage is used.
    std::shared_ptr<AudioProcessing> audioProcessor;
    std::shared_ptr<FeatureExtracting> featureExtractor;
    std::shared_ptr<AudioEncoding> audioEncoder;
    std::shared_ptr<TextDecoding> textDecoder;
    /// Rules that keep the text decoder from choosing certain tokens.
    std::optional<std::vector<std::shared_ptr<const LogitsFiltering>>> logitsFilters;
    std::shared_ptr<SegmentSeeking> segmentSeeker;
    /// Finds the silences at which long audio may be cut.
    std::shared_ptr<const VoiceActivityDetector> voiceActivityDetector;

    bool verbose = false; ///< if false, turns off the log, which all Auralex objects of the process share
    Logging::LogLevel logLevel = Logging::LogLevel::info;
    std::optional<bool> prewarm; ///< whether to test the models first, see `Auralex::loadModels`
    std::optional<bool> load;    ///< whether to load the models; by default only if `modelFolder` is set
    bool download = false;       ///< whether to download a model if `modelFolder` is absent
    bool useBackgroundDownloadSession = false; ///< has no effect: downloads end with the program
};

} // namespace auralex
