#pragma once

#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/System/Path.h"
#include "Platform/Tasks/OperationGate.h"
#include "Platform/Tasks/RunningOperations.h"
#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"
#include "VantorAudio/ModelHub/DownloadProgress.h"
#include "VantorAudio/Recognition/LiveAudio.h"
#include "VantorAudio/SlidingWindow/LiveTranscript.h"
#include "VantorAudio/SlidingWindow/SlidingWindowAsrConfig.h"
#include "VantorAudio/SlidingWindow/TokenRevisions.h"
#include "VantorAudio/Transducer/AsrManager.h"
#include "VantorAudio/Vocabulary/RecognizerBoosting.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// Transcribes live sound with AsrManager. Decodes overlapping windows of the stream and joins their text:
///
///     SlidingWindowAsrManager recognizer({});
///     recognizer.loadModels();
///     auto updates = recognizer.transcriptionUpdates();
///     recognizer.startStreaming(AudioSource::microphone);
///     recognizer.streamAudio(buffer); // again and again
///     const std::string text = recognizer.finish();
///
/// If a window fails, its text is missing and the stream continues. Models that are loaded during a stream
/// are used from the next start or `reset` on. The destructor cancels a running stream.
///
/// Thread-safe. Calls that start, reset or end a stream may wait for each other and for the decoder. They
/// throw std::logic_error if the VocabularyBoosting calls them. No other call waits for a stream.
class SlidingWindowAsrManager {
public:
    explicit SlidingWindowAsrManager(const SlidingWindowAsrConfig& config);
    ~SlidingWindowAsrManager();

    /// Loads the models from `folder`, by default the toolkit's own. Throws like AsrModels.
    void loadModels(const std::optional<platform::Path>& folder = {},
                    const ProgressHandler& progressHandler = {});
    void loadModels(AsrModels models);
    /// From now on, replaces misheard words with terms of the user's vocabulary. Throws like
    /// VocabularyBoostingSession.
    void configureVocabularyBoosting(const CustomVocabularyContext& vocabulary, const CtcModels& models,
                                     const std::optional<VocabularyRescorer::Config>& config = {},
                                     const VocabularyBoostingSession::Thresholds& thresholds = {});
    /// Sets any other function that replaces words. An empty one turns this off.
    void configureVocabularyBoosting(VocabularyBoosting boosting);
    VocabularyBoosting vocabularyBoosting() const;

    /// Starts a stream. If one is running, ends it, and continues with the sound that it hasn't decoded yet.
    /// The new text is added to the transcripts, unless `reset` was called.
    ///
    /// Throws SlidingWindowAsrError `invalidConfiguration`, and ASRError `notInitialized` without models.
    void startStreaming(AudioSource source);
    /// Adds sound of any format. Until a stream is started, the sound is queued.
    void streamAudio(const platform::AVAudioPCMBuffer& buffer);
    /// Decodes what is left and returns the stream's whole text. Throws SlidingWindowAsrError if nothing
    /// could be decoded.
    std::string finish();
    /// Discards text and sound, but keeps the models.
    void reset();
    /// Stops at once and discards sound that isn't decoded yet. Keeps the text so far.
    void cancel();
    /// Cancels the stream and releases the models. Running loads end with CancellationError.
    void cleanup();

    std::string volatileTranscript() const;  ///< text that may still change
    std::string confirmedTranscript() const; ///< the text before it, which usually stays as it is
    AudioSource source() const;

    /// Returns a stream with one update per decoded window. It ends with the next call of this function,
    /// `cancel` or `cleanup`, but not with `finish`. Updates are queued as long as somebody holds the stream.
    using Updates = platform::Stream<SlidingWindowTranscriptionUpdate>;
    Updates transcriptionUpdates();
    /// Returns the changes to the stream's list of tokens; see SlidingWindowTokenRevision. Call this before
    /// the first sound, `reset` or `cancel`, and only once for each recogniser. Any failure ends the returned
    /// stream.
    TokenRevisions::Updates tokenUpdates() { return revisions_.subscribe(); }

private:
    struct Sound {
        platform::AVAudioPCMBuffer buffer;
        std::int64_t resets = 0; ///< number of resets before it arrived
    };
    using AudioQueue = platform::Stream<Sound>;

    /// What is carried from one window of a stream to the next.
    struct Job {
        std::int64_t firstSample = 0;   ///< samples before it belong to the previous stream
        std::size_t firstCharacter = 0; ///< text before it belongs to the previous stream
        std::shared_ptr<const AsrManager> recognizer;
        std::optional<TdtDecoderState> decoderState; ///< set if there is a recogniser
        std::vector<int> tokens;
        std::vector<int> timestamps; ///< frame of each token in the stream; -1 if unknown
        int lastWindowStart = 0;     ///< index of the last window's first token
        LiveTranscript::Rendering lastRendering;
        int processedWindows = 0, failedWindows = 0;
        std::optional<SlidingWindowAsrError> lastError;
    };
    struct Window {
        SampleRange range;
        SampleRange center; ///< the new sound in it
        bool isLast = false;
    };
    struct Rendered;

    /// Returns the number of samples in that much sound.
    std::int64_t samples(double seconds) const;
    void beginJob(std::int64_t firstSample);
    void endRecognition();
    void recognize(AudioQueue queue);
    void appendAudio(const Sound& sound);
    std::optional<Window> nextWindow(bool isFinal) const;
    void processWindows(bool isFinal);
    void process(const Window& window);
    void recoverFrom(const SlidingWindowAsrError& error);
    void decode(const Window& window);
    Rendered render(const ASRResult& recognized, const DecodedTokens& tokens, std::span<const float> samples);
    void publishTokens(const AsrManager& recognizer, const DecodedTokens& tokens,
                       SlidingWindowTokenRevision revision, bool isConfirmed);
    void publishUpdate(const SlidingWindowTranscriptionUpdate& update);
    std::string finalText();

    const SlidingWindowAsrConfig config_;
    TokenRevisions revisions_;
    platform::RunningOperations loading_;

    platform::OperationGate lifecycle_; ///< for starting and ending streams
    bool hasStarted_ = false;

    platform::OperationGate work_; ///< for the next three; held while a window is decoded
    LiveAudio audio_;
    std::int64_t nextCenter_ = 0; ///< where the next window's new sound begins
    Job job_;

    mutable std::mutex mutex_; ///< guards everything below
    std::shared_ptr<AsrManager> recognizer_;
    VocabularyBoosting boosting_;
    AudioSource source_ = AudioSource::microphone;
    AudioQueue queue_;
    std::int64_t resets_ = 0;
    platform::Task<> recognitionTask_;
    LiveTranscript transcript_;
    Updates::Weak updates_;
};

} // namespace vantor
