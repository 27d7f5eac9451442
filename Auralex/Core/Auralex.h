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

/// Where to download models. The hub is a server with many repositories, each of which has several models.
struct ModelRepository {
    std::string id = "tensylinc/auralex-coreml";     ///< "owner/name"
    std::optional<platform::Path> downloadBase = {}; ///< folder for downloads; by default that of HubApi
    std::optional<std::string> token = {};           ///< the hub's access token
    std::optional<std::string> endpoint = {};        ///< the hub's address
    bool useBackgroundSession = false;               ///< has no effect: downloads end with the program
    /// Also checks the contents of existing files. Useful if a model couldn't be loaded.
    bool verifiesFiles = false;
};

/// Recognises speech: turns sound into text with times.
///
///     Auralex engine({.modelFolder = folder});
///     auto results = engine.transcribe(samples, DecodingOptions{.wordTimestamps = true});
///
/// Samples are 16 kHz mono. Every function blocks until its work is done. Functions throw WhisperError,
/// CancellationError if the task is cancelled, and the errors of the stages, the hub client and the
/// tokenizer.
///
/// Several threads may transcribe at once: the first one loads the models for all. During a transcription,
/// don't change the fields for stages and folders below, and don't load or unload models.
class Auralex {
public:
    static constexpr int sampleRate = Constants::sampleRate;
    static constexpr int hopLength = 160; ///< samples from one frame of the spectrogram to the next
    static constexpr float secondsPerTimeToken = Constants::secondsPerTimeToken;
    static std::string deviceName(); ///< the type of this computer, which decides what models suit it

    // The next four functions tell which models suit this machine. Without a network, they use the built-in
    // configuration. They throw only CancellationError.

    /// Always uses the built-in configuration.
    static ModelSupport recommendedModels();
    static ModelSupport
    recommendedRemoteModels(const ModelRepository& repository = {},
                            const std::string& remoteConfigName = Constants::defaultRemoteConfigName);
    /// Returns the names of the models that suit this machine and match any of the glob patterns, from tiny
    /// to large. Leaves out names that `ModelUtilities::formatModelFiles` doesn't recognise.
    static std::vector<std::string>
    fetchAvailableModels(const ModelRepository& repository = {},
                         const std::vector<std::string>& matching = {"*"},
                         const std::string& remoteConfigName = Constants::defaultRemoteConfigName);
    /// Downloads the configuration file. Its name may be a glob pattern, such as "config*.json".
    static ModelSupportConfig
    fetchModelSupportConfig(const ModelRepository& repository = {},
                            const std::string& remoteConfigName = Constants::defaultRemoteConfigName);

    using ProgressCallback = std::function<void(const platform::Progress&)>;
    /// Downloads the model whose folder name ends with `variant`, such as "base", and returns its folder. If
    /// several match, only those with "openai" in their names count. If the hub can't be reached, a complete
    /// local copy is used. Throws WhisperError unless exactly one model is left, and what the hub client
    /// throws.
    static platform::Path download(const std::string& variant, const ModelRepository& repository = {},
                                   const ProgressCallback& progressCallback = {});

    /// Downloads and loads the models, as far as the configuration says so.
    explicit Auralex(const AuralexConfig& config = {});
    virtual ~Auralex(); ///< ends a live recording
    Auralex(const Auralex&) = delete;
    Auralex& operator=(const Auralex&) = delete;

    // The stages of a transcription, which must not be null.
    std::shared_ptr<AudioProcessing> audioProcessor;
    std::shared_ptr<FeatureExtracting> featureExtractor;
    std::shared_ptr<AudioEncoding> audioEncoder;
    std::shared_ptr<TextDecoding> textDecoder;
    std::shared_ptr<SegmentSeeking> segmentSeeker;
    /// Finds where long audio may be cut. If null, an EnergyVAD does.
    std::shared_ptr<const VoiceActivityDetector> voiceActivityDetector;
    ModelComputeOptions modelCompute;
    AudioInputOptions audioInputOptions; ///< for calls that don't pass their own
    std::optional<platform::Path> modelFolder;
    std::optional<platform::Path> tokenizerFolder;

    using ModelStateCallback = std::function<void(tensyl::ModelState previous, tensyl::ModelState now)>;
    using TranscriptionStateCallback = std::function<void(TranscriptionState)>;
    // These callbacks may be replaced at any time. They are called on the threads that do the work, possibly
    // on several at once.
    tensyl::PropertyLock<SegmentDiscoveryCallback> segmentDiscoveryCallback;
    tensyl::PropertyLock<ModelStateCallback> modelStateCallback;
    tensyl::PropertyLock<TranscriptionStateCallback> transcriptionStateCallback; ///< called only for files

    ModelVariant modelVariant() const { return modelVariant_.get(); }
    tensyl::ModelState modelState() const { return modelState_.get(); }
    /// Returns how long it took to load the models and the latest sound file. Results include these times.
    TranscriptionTimings currentTimings() const { return currentTimings_.get(); }
    /// Returns the progress of the current work. Later work has a progress of its own, so call this again.
    platform::Progress progress() const { return progress_.get(); }
    std::shared_ptr<const WhisperTokenizer> tokenizer() const { return tokenizer_.get(); }
    /// Also changes the text decoder's tokenizer.
    void setTokenizer(std::shared_ptr<const WhisperTokenizer> tokenizer);
    bool useBackgroundDownloadSession() const { return useBackgroundDownloadSession_; }

    /// Sets `modelFolder` to `givenFolder`, if there is one. Otherwise, if `download` is true, downloads
    /// `model` or, if that is absent, the recommended model.
    void setupModels(const std::optional<std::string>& model, const ModelRepository& repository,
                     const std::optional<platform::Path>& givenFolder, bool download,
                     const std::string& remoteConfigName = Constants::defaultRemoteConfigName);
    /// Loads the models from `modelFolder`. With `prewarmMode`, only tests whether this works, and releases
    /// them again. This test doesn't speed up the actual loading.
    void loadModels(bool prewarmMode = false);
    void prewarmModels() { loadModels(/*prewarmMode=*/true); }
    void loadTokenizerIfNeeded();
    void unloadModels(); ///< keeps the tokenizer
    void clearState();   ///< ends a live recording and forgets the timings
    /// Sets the function that receives log messages, despite the name.
    static void loggingCallback(Logging::Callback newCallback);

    /// Transcribes an array of samples and returns one result.
    ///
    /// With `ChunkingStrategy::vad`, audio that is longer than a window (usually 30 s) is cut into chunks at
    /// silences. There is one result for each chunk, in order. A chunk that fails is tried once more, on its
    /// own. If it fails again, it is logged and left out. If all chunks fail, the first failure is thrown.
    ///
    /// `callback` gets the progress of each window while it is decoded, and `segmentCallback` its segments
    /// when it is finished. If `segmentCallback` is empty or the audio is cut, the engine's own
    /// `segmentDiscoveryCallback` gets them instead.
    virtual TranscriptionResults transcribe(std::span<const float> audioArray,
                                            const std::optional<DecodingOptions>& decodeOptions = {},
                                            const TranscriptionCallback& callback = {},
                                            const SegmentDiscoveryCallback& segmentCallback = {});
    /// Transcribes a part of a longer recording, like `transcribe`. The part begins at sample
    /// `audioArrayOffset`. Callbacks get segments with times in the whole recording. The times in the results
    /// are relative to the part.
    virtual TranscriptionResults transcribeAtOffset(std::span<const float> audioArray,
                                                    std::int64_t audioArrayOffset,
                                                    const std::optional<DecodingOptions>& decodeOptions = {},
                                                    const TranscriptionCallback& callback = {},
                                                    const SegmentDiscoveryCallback& segmentCallback = {});
    /// Transcribes an array of any length without cutting it into chunks, and returns one result. Segments
    /// are reported only to `segmentCallback`.
    virtual TranscriptionResults runTranscribeTask(std::span<const float> audioArray,
                                                   const std::optional<DecodingOptions>& decodeOptions = {},
                                                   const TranscriptionCallback& callback = {},
                                                   const SegmentDiscoveryCallback& segmentCallback = {});
    /// Creates the task that transcribes one array. Subclasses may return a task of their own.
    virtual std::unique_ptr<TranscribeTask>
    setupTranscribeTask(const TranscriptionTimings& timings, const platform::Progress& progress,
                        const std::shared_ptr<const WhisperTokenizer>& tokenizer);

    using AudioArrays = std::vector<std::span<const float>>;
    using Outcomes = std::vector<Outcome<TranscriptionResults>>;
    /// Transcribes several arrays and returns one outcome for each, in order. Never throws. If the arguments
    /// differ in length, returns a single failure.
    ///
    /// The greatest `concurrentWorkerCount` among the options says how many arrays are transcribed at once; 0
    /// means four per processor core. `callback` gets the progress, with the index of the array as
    /// `windowId`. `segmentDiscoveryCallback` gets the segments. If the arrays are parts of a longer
    /// recording, `seekOffsets` are their positions in it, which are added to the times of these segments.
    virtual Outcomes
    transcribeWithOptions(const AudioArrays& audioArrays,
                          const std::vector<std::optional<DecodingOptions>>& decodeOptionsArray,
                          const std::optional<std::vector<std::int64_t>>& seekOffsets = {},
                          const TranscriptionCallback& callback = {});
    /// Does the same as `transcribeWithOptions`, but uses the same options for all arrays, and no offsets.
    virtual Outcomes transcribeWithResults(const AudioArrays& audioArrays,
                                           const std::optional<DecodingOptions>& decodeOptions = {},
                                           const TranscriptionCallback& callback = {});
    /// Returns the results of several arrays, and nothing for each one that failed.
    std::vector<std::optional<TranscriptionResults>>
    transcribe(const AudioArrays& audioArrays, const std::optional<DecodingOptions>& decodeOptions = {},
               const TranscriptionCallback& callback = {});

    /// Transcribes a sound file. The input options say whether it is read as a whole or in pieces.
    virtual TranscriptionResults transcribeFile(const platform::Path& audioPath,
                                                const std::optional<AudioInputOptions>& inputOptions = {},
                                                const std::optional<DecodingOptions>& decodeOptions = {},
                                                const TranscriptionCallback& callback = {});
    /// Transcribes several sound files and returns one outcome for each, in order. Never throws.
    virtual Outcomes transcribeFilesWithOutcomes(const std::vector<platform::Path>& audioPaths,
                                                 const std::optional<AudioInputOptions>& inputOptions = {},
                                                 const std::optional<DecodingOptions>& decodeOptions = {},
                                                 const TranscriptionCallback& callback = {});
    /// Returns the results of several files, and nothing for each one that failed.
    std::vector<std::optional<TranscriptionResults>>
    transcribeFiles(const std::vector<platform::Path>& audioPaths,
                    const std::optional<AudioInputOptions>& inputOptions = {},
                    const std::optional<DecodingOptions>& decodeOptions = {},
                    const TranscriptionCallback& callback = {});

    struct DetectedLanguage {
        std::string language;                   ///< a code such as "en"
        std::map<std::string, float> langProbs; ///< log probability by language code
    };
    /// Detects the language of the first 30 s. Throws WhisperError unless the model is multilingual.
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
    /// Loads the models. All callers that need them wait for this task.
    tensyl::PropertyLock<platform::Task<>> loading_;
    bool useBackgroundDownloadSession_ = false;
};

} // namespace auralex
