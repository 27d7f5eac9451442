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
#include "VantorAudio/SlidingWindow/TokenPublisher.h"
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
/// Thread-safe. Calls that start, reset or end a stream may wait for each other and for the decoder. So they
/// throw std::logic_error if they are called by the VocabularyBoosting, which runs while a window is decoded.
/// No other call waits for a stream.
class SlidingWindowAsrManager {
public:
    explicit SlidingWindowAsrManager(const SlidingWindowAsrConfig& config);
    ~SlidingWindowAsrManager();

    /// Loads the models from `folder`, by default in VantorAudio's own folder for models. Downloads missing
    /// files. Throws like AsrModels.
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
    /// The transcripts keep their text. Call `reset` first to begin with empty ones.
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
    /// Cancels the stream and releases the models. Loading that is under way ends with CancellationError.
    void cleanup();

    std::string volatileTranscript() const;  ///< text that may still change
    std::string confirmedTranscript() const; ///< the text before it, which usually stays as it is
    AudioSource source() const;

    /// Returns a stream with one update per decoded window. It ends with the next call of this function,
    /// `cancel` or `cleanup`, but not with `finish`. Updates are queued as long as somebody holds the stream.
    using Updates = platform::Stream<SlidingWindowTranscriptionUpdate>;
    Updates transcriptionUpdates();
    /// Returns the changes to the list of recognised tokens; see SlidingWindowTokenRevision. Call this before
    /// the first sound, `reset` or `cancel`, and only once for each recogniser. Any failure ends the returned
    /// stream.
    TokenPublisher::Updates tokenUpdates() { return tokenPublisher_.subscribe(); }

private:
    struct Sound {
        platform::AVAudioPCMBuffer buffer;
        std::int64_t resetCount = 0; ///< number of resets before the sound arrived
    };
    using AudioQueue = platform::Stream<Sound>;

    /// What is carried from one window of a stream to the next.
    struct StreamState {
        std::int64_t firstSample = 0; ///< the stream's first sample, counted since the last reset
        std::size_t textStart = 0;    ///< where the stream's text begins in the transcript
        std::shared_ptr<const AsrManager> recognizer;
        std::optional<TdtDecoderState> decoderState; ///< set if there is a recogniser
        std::vector<int> tokens;
        std::vector<int> timestamps;                 ///< the frame in which each token begins
        int lastWindowTokenStart = 0;                ///< index of the last window's first token
        LiveTranscript::Corrections lastCorrections; ///< those in the last window's text
        int processedWindows = 0, failedWindows = 0;
        std::optional<SlidingWindowAsrError> lastError;
    };
    struct Window {
        SampleRange range;
        SampleRange center; ///< the new sound in it, without the context on both sides
        bool isLast = false;
    };

    /// Returns the number of samples in that much sound.
    std::int64_t samples(double seconds) const;
    void beginStream(std::int64_t firstSample);
    void endRecognition();
    void recognize(AudioQueue queue);
    void appendAudio(const Sound& sound);
    std::optional<Window> nextWindow(bool isFinal) const;
    void processWindows(bool isFinal);
    void decodeOrSkip(const Window& window);
    void recoverFrom(const SlidingWindowAsrError& error);
    void decode(const Window& window);
    ASRResult applyVocabulary(const ASRResult& recognized, const DecodedTokens& windowTokens,
                              std::span<const float> samples) const;
    void publishTokens(const AsrManager& recognizer, const DecodedTokens& newTokens,
                       SlidingWindowTokenRevision revision, bool isConfirmed);
    void publishUpdate(const SlidingWindowTranscriptionUpdate& update);
    std::string finalText();

    const SlidingWindowAsrConfig config_;
    TokenPublisher tokenPublisher_;
    platform::RunningOperations loading_;

    platform::OperationGate startGate_; ///< for starting and ending streams
    bool hasStarted_ = false;

    platform::OperationGate decodingGate_; ///< guards the next three members; held while a window is decoded
    LiveAudio audio_;
    std::int64_t firstNewSample_ = 0; ///< where the next window's new sound begins
    StreamState stream_;

    mutable std::mutex mutex_; ///< guards everything below
    std::shared_ptr<AsrManager> recognizer_;
    VocabularyBoosting vocabularyBoosting_;
    AudioSource source_ = AudioSource::microphone;
    AudioQueue queue_;
    std::int64_t resetCount_ = 0;
    platform::Task<> recognitionTask_;
    LiveTranscript transcript_;
    Updates::Weak weakUpdates_; ///< what `transcriptionUpdates` has returned last
};

} // namespace vantor
