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

/// Uses the TDT recogniser for live sound. Decodes overlapping windows of the stream, each from its start,
/// and joins their text:
///
///     SlidingWindowAsrManager recognizer({});
///     recognizer.loadModels();
///     auto updates = recognizer.transcriptionUpdates();
///     recognizer.startStreaming(AudioSource::microphone);
///     recognizer.streamAudio(buffer); // again and again
///     const std::string text = recognizer.finish();
///
/// If a window fails, its text is missing and the stream continues. Models that are loaded during a stream
/// are used for the next one. Thread-safe: calls for sound and text never wait; the others wait for each
/// other, and throw std::logic_error in a callback. The destructor cancels a running stream.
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
    /// The same with any other function. An empty one turns it off.
    void configureVocabularyBoosting(VocabularyBoosting boosting);
    VocabularyBoosting vocabularyBoosting() const;

    /// Starts a stream. If one is running, ends it and continues with the sound that it hasn't decoded yet.
    /// Without a `reset`, the new text is added to the transcripts. Throws SlidingWindowAsrError
    /// `invalidConfiguration`, and ASRError `notInitialized` without models.
    void startStreaming(AudioSource source);
    /// Accepts sound of any format. Before a start, it is queued.
    void streamAudio(const platform::AVAudioPCMBuffer& buffer);
    /// Decodes what is left and returns the stream's whole text. Throws SlidingWindowAsrError if nothing
    /// could be decoded.
    std::string finish();
    /// Discards text and sound, but keeps the models.
    void reset();
    /// Stops at once and discards sound that isn't decoded yet. Keeps the text so far.
    void cancel();
    /// The same, and releases the models. Running loads end with CancellationError.
    void cleanup();

    std::string volatileTranscript() const;  ///< may still change
    std::string confirmedTranscript() const; ///< the final text before it
    AudioSource source() const;

    /// One update per window, for one reader: a new call ends the previous stream. Updates are queued as long
    /// as somebody holds the stream.
    using Updates = platform::Stream<SlidingWindowTranscriptionUpdate>;
    Updates transcriptionUpdates();
    /// The changes to the list of tokens. The recogniser accepts only one reader ever, and only before the
    /// first sound. Any failure ends the stream.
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
        std::size_t firstCharacter = 0; ///< the same for the transcript
        std::shared_ptr<const AsrManager> recognizer;
        std::optional<TdtDecoderState> decoderState; ///< set if there is a recogniser
        std::vector<int> tokens;
        std::vector<int> timestamps; ///< frames of the stream; -1: unknown
        int lastWindowStart = 0;     ///< index of its first token
        LiveTranscript::Rendering lastRendering;
        int processedWindows = 0, failedWindows = 0;
        std::optional<SlidingWindowAsrError> lastError;
    };
    struct Window {
        SampleRange range;
        SampleRange center;
        bool isLast = false;
    };
    struct Rendered;

    std::int64_t samples(double seconds) const;
    void beginJob(std::int64_t firstSample);
    void endTask();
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
    platform::Task<> task_;
    LiveTranscript transcript_;
    Updates::Weak updates_;
};

} // namespace vantor
