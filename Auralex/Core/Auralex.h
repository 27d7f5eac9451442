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

/// Where models are downloaded from, and to.
struct ModelRepository {
    std::string id = "tensylinc/auralex-coreml";
    std::optional<platform::Path> downloadBase = {};
    std::optional<std::string> token = {};
    std::optional<std::string> endpoint = {};
    bool useBackgroundSession = false;
    bool verifiesFiles = false; ///< finds damaged files; for use after a failed load
};

/// The speech recogniser: sound in, timed text out.
///
///     Auralex engine({.modelFolder = folder});
///     auto results = engine.transcribe(samples, DecodingOptions{.wordTimestamps = true});
///
/// Samples are 16 kHz mono. Every call blocks. It throws CancellationError if its task is cancelled,
/// WhisperError, and what the stages throw. Several threads may transcribe at once: the first one loads the
/// models for all. Replace stages and folders, and load or unload models yourself, only while nobody
/// transcribes.
class Auralex {
public:
    static constexpr int sampleRate = Constants::sampleRate;
    static constexpr int hopLength = 160;
    static constexpr float secondsPerTimeToken = Constants::secondsPerTimeToken;
    static std::string deviceName(); ///< the machine's name in configurations of model support

    // The available models. The first four never fail: without a network they use the built-in configuration.

    static ModelSupport recommendedModels();
    static ModelSupport
    recommendedRemoteModels(const ModelRepository& repository = {},
                            const std::string& remoteConfigName = Constants::defaultRemoteConfigName);
    /// Returns the variants for this machine that match any of the globs, from tiny to large.
    static std::vector<std::string>
    fetchAvailableModels(const ModelRepository& repository = {},
                         const std::vector<std::string>& matching = {"*"},
                         const std::string& remoteConfigName = Constants::defaultRemoteConfigName);
    /// `remoteConfigName` may be a glob.
    static ModelSupportConfig
    fetchModelSupportConfig(const ModelRepository& repository = {},
                            const std::string& remoteConfigName = Constants::defaultRemoteConfigName);

    using ProgressCallback = std::function<void(const platform::Progress&)>;
    /// Downloads the one variant whose folder name ends with `variant`, such as "base", and returns its model
    /// folder. If the hub can't be reached, uses a complete local copy. Throws WhisperError if none or
    /// several match, and what the hub client throws.
    static platform::Path download(const std::string& variant, const ModelRepository& repository = {},
                                   const ProgressCallback& progressCallback = {});

    /// Finds or downloads the model folder, prewarms and loads the models, as the configuration requests.
    explicit Auralex(const AuralexConfig& config = {});
    virtual ~Auralex(); ///< ends a live recording
    Auralex(const Auralex&) = delete;
    Auralex& operator=(const Auralex&) = delete;

    std::shared_ptr<AudioProcessing> audioProcessor;
    std::shared_ptr<FeatureExtracting> featureExtractor;
    std::shared_ptr<AudioEncoding> audioEncoder;
    std::shared_ptr<TextDecoding> textDecoder;
    std::shared_ptr<SegmentSeeking> segmentSeeker;
    std::shared_ptr<const VoiceActivityDetector> voiceActivityDetector; ///< null: an EnergyVAD
    ModelComputeOptions modelCompute;
    AudioInputOptions audioInputOptions; ///< for calls without their own
    std::optional<platform::Path> modelFolder;
    std::optional<platform::Path> tokenizerFolder;

    using ModelStateCallback = std::function<void(tensyl::ModelState previous, tensyl::ModelState now)>;
    using TranscriptionStateCallback = std::function<void(TranscriptionState)>;
    // May be replaced at any time; called on the thread that does the work, possibly on several at once.
    tensyl::PropertyLock<SegmentDiscoveryCallback> segmentDiscoveryCallback;
    tensyl::PropertyLock<ModelStateCallback> modelStateCallback;
    tensyl::PropertyLock<TranscriptionStateCallback> transcriptionStateCallback; ///< only for files

    ModelVariant modelVariant() const { return modelVariant_.get(); }
    tensyl::ModelState modelState() const { return modelState_.get(); }
    /// The timings of loading. Each result has its own, which start with these.
    TranscriptionTimings currentTimings() const { return currentTimings_.get(); }
    /// The progress of the current work. Replaced by a new one once that has finished or was cancelled.
    platform::Progress progress() const { return progress_.get(); }
    std::shared_ptr<const WhisperTokenizer> tokenizer() const { return tokenizer_.get(); }
    void setTokenizer(std::shared_ptr<const WhisperTokenizer> tokenizer); ///< also sets the text decoder's
    bool useBackgroundDownloadSession() const { return useBackgroundDownloadSession_; }

    /// Sets `modelFolder` to the given folder. If there is none and `download` is set, downloads `model` or
    /// the recommended variant.
    void setupModels(const std::optional<std::string>& model, const ModelRepository& repository,
                     const std::optional<platform::Path>& givenFolder, bool download,
                     const std::string& remoteConfigName = Constants::defaultRemoteConfigName);
    void prewarmModels() { loadModels(true); }
    /// In prewarm mode, the models are only prepared for this machine, and the stages end up without them.
    void loadModels(bool prewarmMode = false);
    void loadTokenizerIfNeeded();
    void unloadModels(); ///< keeps the tokenizer
    void clearState();   ///< ends a live recording and forgets the timings
    static void loggingCallback(Logging::Callback callback);

    /// Returns one result or, with VAD chunking, one for each chunk, in order. Without a segment callback,
    /// the engine's own is called. A chunk that fails is tried once more, on its own. If it fails again, it
    /// is logged as an error and left out; if all do, the first failure is thrown.
    virtual TranscriptionResults transcribe(std::span<const float> audioArray,
                                            const std::optional<DecodingOptions>& decodeOptions = {},
                                            const TranscriptionCallback& callback = {},
                                            const SegmentDiscoveryCallback& segmentCallback = {});
    /// The same for a part of a longer recording: callbacks get the segments at their place in the whole
    /// recording. The results' own times are relative to the array.
    virtual TranscriptionResults transcribeAtOffset(std::span<const float> audioArray,
                                                    std::int64_t audioArrayOffset,
                                                    const std::optional<DecodingOptions>& decodeOptions = {},
                                                    const TranscriptionCallback& callback = {},
                                                    const SegmentDiscoveryCallback& segmentCallback = {});
    /// Returns one result for an array of any length, which isn't cut into chunks. Segments are reported only
    /// to the given callback.
    virtual TranscriptionResults runTranscribeTask(std::span<const float> audioArray,
                                                   const std::optional<DecodingOptions>& decodeOptions = {},
                                                   const TranscriptionCallback& callback = {},
                                                   const SegmentDiscoveryCallback& segmentCallback = {});
    /// Creates the task that transcribes one array with the engine's stages. Subclasses may return their own.
    virtual std::unique_ptr<TranscribeTask>
    setupTranscribeTask(const TranscriptionTimings& timings, const platform::Progress& progress,
                        const std::shared_ptr<const WhisperTokenizer>& tokenizer);

    using AudioArrays = std::vector<std::span<const float>>;
    using Outcomes = std::vector<Outcome<TranscriptionResults>>;
    /// Transcribes many arrays, as many at once as the greatest `concurrentWorkerCount` (0: a few per core).
    /// Returns one outcome per array, in order; never throws. `seekOffsets` are the arrays' positions for the
    /// segment callback. The progress callback's `windowId` is the index of the array.
    virtual Outcomes
    transcribeWithOptions(const AudioArrays& audioArrays,
                          const std::vector<std::optional<DecodingOptions>>& decodeOptionsArray,
                          const std::optional<std::vector<std::int64_t>>& seekOffsets = {},
                          const TranscriptionCallback& callback = {});
    virtual Outcomes transcribeWithResults(const AudioArrays& audioArrays,
                                           const std::optional<DecodingOptions>& decodeOptions = {},
                                           const TranscriptionCallback& callback = {});
    /// The same, with nothing for each failed array.
    std::vector<std::optional<TranscriptionResults>>
    transcribe(const AudioArrays& audioArrays, const std::optional<DecodingOptions>& decodeOptions = {},
               const TranscriptionCallback& callback = {});

    /// Transcribes a sound file of any kind, as a whole or piece by piece.
    virtual TranscriptionResults transcribeFile(const platform::Path& audioPath,
                                                const std::optional<AudioInputOptions>& inputOptions = {},
                                                const std::optional<DecodingOptions>& decodeOptions = {},
                                                const TranscriptionCallback& callback = {});
    /// Returns one outcome per file, in order; never throws.
    virtual Outcomes transcribeFilesWithResults(const std::vector<platform::Path>& audioPaths,
                                                const std::optional<AudioInputOptions>& inputOptions = {},
                                                const std::optional<DecodingOptions>& decodeOptions = {},
                                                const TranscriptionCallback& callback = {});
    /// The same, with nothing for each failed file.
    std::vector<std::optional<TranscriptionResults>>
    transcribeFiles(const std::vector<platform::Path>& audioPaths,
                    const std::optional<AudioInputOptions>& inputOptions = {},
                    const std::optional<DecodingOptions>& decodeOptions = {},
                    const TranscriptionCallback& callback = {});

    struct DetectedLanguage {
        std::string language;                   ///< a code
        std::map<std::string, float> langProbs; ///< log probabilities by code
    };
    /// Uses the first 30 s. Throws unless the model is multilingual.
    virtual DetectedLanguage detectLanguage(std::span<const float> audioArray);
    DetectedLanguage detectLanguageOfFile(const platform::Path& audioPath);

private:
    void loadModelsIfNeeded();
    void completeProgress(platform::Progress childProgress);
    void setModelState(tensyl::ModelState state);
    std::int64_t windowSamples() const;
    void report(TranscriptionState state) const;
    TranscriptionResults transcribeChunks(std::span<const float> audioArray, std::int64_t audioArrayOffset,
                                          const DecodingOptions& decodeOptions,
                                          const TranscriptionCallback& callback);
    TranscriptionResults transcribeIncrementally(const platform::Path& audioPath,
                                                 const AudioInputOptions::ChannelMode& channelMode,
                                                 const AudioInputOptions::Incremental& loading,
                                                 const std::optional<DecodingOptions>& decodeOptions,
                                                 const TranscriptionCallback& callback,
                                                 bool emitStateCallbacks);

    tensyl::PropertyLock<ModelVariant> modelVariant_{ModelVariant::tiny};
    tensyl::PropertyLock<tensyl::ModelState> modelState_{tensyl::ModelState::unloaded};
    tensyl::PropertyLock<TranscriptionTimings> currentTimings_;
    tensyl::PropertyLock<platform::Progress> progress_;
    tensyl::PropertyLock<std::shared_ptr<const WhisperTokenizer>> tokenizer_;
    tensyl::PropertyLock<platform::Task<>> loading_; ///< shared by all who wait for the models
    bool useBackgroundDownloadSession_ = false;
};

} // namespace auralex
