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
    bool provesFiles = false; ///< after a failed load: finds the damaged ones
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
    static constexpr int sampleRate = Constants::sampleRate;
    static constexpr int hopLength = 160;
    static constexpr float secondsPerTimeToken = Constants::secondsPerTimeToken;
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
    /// Brings the one variant whose folder ends so ("base") onto this computer; returns its folder. One that
    /// is here, whole, has to do where the hub can't be asked. Throws WhisperError when none or several
    /// match, and what the hub client throws.
    static platform::Path download(const std::string& variant, const ModelRepository& repository = {},
                                   const ProgressCallback& progressCallback = {});

    /// Finds or downloads the model folder, prewarms and loads, as far as the configuration asks for it.
    explicit Auralex(const AuralexConfig& config = {});
    virtual ~Auralex(); ///< ends a live recording
    Auralex(const Auralex&) = delete;
    Auralex& operator=(const Auralex&) = delete;

    std::shared_ptr<AudioProcessing> audioProcessor;
    std::shared_ptr<FeatureExtracting> featureExtractor;
    std::shared_ptr<AudioEncoding> audioEncoder;
    std::shared_ptr<TextDecoding> textDecoder;
    std::shared_ptr<SegmentSeeking> segmentSeeker;
    std::shared_ptr<const VoiceActivityDetector> voiceActivityDetector; ///< null: one that goes by loudness
    ModelComputeOptions modelCompute;
    AudioInputOptions audioInputOptions; ///< for calls that bring none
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
    /// What loading cost; each result has its own, which begins with these.
    TranscriptionTimings currentTimings() const { return currentTimings_.get(); }
    /// Of the work going on: a new one after it has finished or was cancelled.
    platform::Progress progress() const { return progress_.get(); }
    std::shared_ptr<const WhisperTokenizer> tokenizer() const { return tokenizer_.get(); }
    void setTokenizer(std::shared_ptr<const WhisperTokenizer> tokenizer); ///< also the text decoder's
    bool useBackgroundDownloadSession() const { return useBackgroundDownloadSession_; }

    /// Sets `modelFolder`: the given one, or if `download` the one of `model` or of the recommended variant.
    void setupModels(const std::optional<std::string>& model, const ModelRepository& repository,
                     const std::optional<platform::Path>& givenFolder, bool download,
                     const std::string& remoteConfigName = Constants::defaultRemoteConfigName);
    void prewarmModels() { loadModels(true); }
    /// With `prewarmMode` the models are only made ready for this machine; the stages end without them.
    void loadModels(bool prewarmMode = false);
    void loadTokenizerIfNeeded();
    void unloadModels(); ///< the tokenizer stays
    void clearState();   ///< ends a live recording and forgets the timings
    static void loggingCallback(Logging::Callback callback);

    /// One result, or with chunking by voice one for each chunk, in order. Without a segment callback the
    /// engine's own hears the segments. A chunk that fails is tried once more, alone. What fails again is
    /// logged as an error and left out; when that is all, the first failure is thrown.
    virtual TranscriptionResults transcribe(std::span<const float> audioArray,
                                            const std::optional<DecodingOptions>& decodeOptions = {},
                                            const TranscriptionCallback& callback = {},
                                            const SegmentDiscoveryCallback& segmentCallback = {});
    /// For a part of something longer: callbacks hear of segments where they stand in the whole. The results'
    /// own times begin with the array.
    virtual TranscriptionResults transcribeAtOffset(std::span<const float> audioArray,
                                                    std::int64_t audioArrayOffset,
                                                    const std::optional<DecodingOptions>& decodeOptions = {},
                                                    const TranscriptionCallback& callback = {},
                                                    const SegmentDiscoveryCallback& segmentCallback = {});
    /// One array, however long, never cut into chunks: one result. Only the given callback hears of segments.
    virtual TranscriptionResults runTranscribeTask(std::span<const float> audioArray,
                                                   const std::optional<DecodingOptions>& decodeOptions = {},
                                                   const TranscriptionCallback& callback = {},
                                                   const SegmentDiscoveryCallback& segmentCallback = {});
    /// What transcribes one array, made of the engine's stages. Subclasses may make a task of their own.
    virtual std::unique_ptr<TranscribeTask>
    setupTranscribeTask(const TranscriptionTimings& timings, const platform::Progress& progress,
                        const std::shared_ptr<const WhisperTokenizer>& tokenizer);

    using AudioArrays = std::vector<std::span<const float>>;
    using Outcomes = std::vector<Outcome<TranscriptionResults>>;
    /// Many arrays, as many at once as the greatest `concurrentWorkerCount` says (0: a few a core). One
    /// outcome an array, in their order; never throws. `seekOffsets` says where each array stands for the
    /// segment callback. The progress callback's `windowId` is the number of the array.
    virtual Outcomes
    transcribeWithOptions(const AudioArrays& audioArrays,
                          const std::vector<std::optional<DecodingOptions>>& decodeOptionsArray,
                          const std::optional<std::vector<std::int64_t>>& seekOffsets = {},
                          const TranscriptionCallback& callback = {});
    virtual Outcomes transcribeWithResults(const AudioArrays& audioArrays,
                                           const std::optional<DecodingOptions>& decodeOptions = {},
                                           const TranscriptionCallback& callback = {});
    /// Nothing where an array failed.
    std::vector<std::optional<TranscriptionResults>>
    transcribe(const AudioArrays& audioArrays, const std::optional<DecodingOptions>& decodeOptions = {},
               const TranscriptionCallback& callback = {});

    /// Any sound file, whole or piece by piece.
    virtual TranscriptionResults transcribeFile(const platform::Path& audioPath,
                                                const std::optional<AudioInputOptions>& inputOptions = {},
                                                const std::optional<DecodingOptions>& decodeOptions = {},
                                                const TranscriptionCallback& callback = {});
    /// One outcome a file, in their order; never throws.
    virtual Outcomes transcribeFilesWithResults(const std::vector<platform::Path>& audioPaths,
                                                const std::optional<AudioInputOptions>& inputOptions = {},
                                                const std::optional<DecodingOptions>& decodeOptions = {},
                                                const TranscriptionCallback& callback = {});
    /// Nothing where a file failed.
    std::vector<std::optional<TranscriptionResults>>
    transcribeFiles(const std::vector<platform::Path>& audioPaths,
                    const std::optional<AudioInputOptions>& inputOptions = {},
                    const std::optional<DecodingOptions>& decodeOptions = {},
                    const TranscriptionCallback& callback = {});

    struct DetectedLanguage {
        std::string language;                   ///< a code
        std::map<std::string, float> langProbs; ///< logarithms, by code
    };
    /// From the first 30 s. Only multilingual models can tell.
    virtual DetectedLanguage detectLanguage(std::span<const float> audioArray);
    DetectedLanguage detectLanguageOfFile(const platform::Path& audioPath);

private:
    void loadModelsIfNeeded();
    void endShare(platform::Progress share);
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
