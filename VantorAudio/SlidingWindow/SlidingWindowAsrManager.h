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

/// Makes the TDT recogniser a live one. It decodes overlapping windows of the stream, each from its start,
/// and stitches what they heard:
///
///     SlidingWindowAsrManager recognizer({});
///     recognizer.loadModels();
///     auto updates = recognizer.transcriptionUpdates();
///     recognizer.startStreaming(AudioSource::microphone);
///     recognizer.streamAudio(buffer); // again and again
///     const std::string text = recognizer.finish();
///
/// A window that fails is missing in the text, and the stream goes on. Models that come while it runs are the
/// next one's. Any thread: sound and texts never wait, the other calls wait for each other, and throw
/// std::logic_error in a function that the recogniser calls. Its end cancels what runs.
class SlidingWindowAsrManager {
public:
    explicit SlidingWindowAsrManager(const SlidingWindowAsrConfig& config);
    ~SlidingWindowAsrManager();

    /// Throws as AsrModels does. A folder other than the toolkit's own may be given.
    void loadModels(const std::optional<platform::Path>& folder = {},
                    const ProgressHandler& progressHandler = {});
    void loadModels(AsrModels models);
    /// Terms of the user's own in place of what is misheard for them, from now on. Throws as
    /// VocabularyBoostingSession does.
    void configureVocabularyBoosting(const CustomVocabularyContext& vocabulary, const CtcModels& models,
                                     const std::optional<VocabularyRescorer::Config>& config = {},
                                     const VocabularyBoostingSession::Thresholds& thresholds = {});
    /// The same by any other means; an empty function ends it.
    void configureVocabularyBoosting(VocabularyBoosting boosting);
    VocabularyBoosting vocabularyBoosting() const;

    /// Throws SlidingWindowAsrError `invalidConfiguration`, and ASRError `notInitialized` without models. A
    /// stream that runs ends, and the new one takes what it hasn't heard yet. Without a `reset` the
    /// transcripts go on behind it.
    void startStreaming(AudioSource source);
    /// Sound of any format. Before a start it waits.
    void streamAudio(const platform::AVAudioPCMBuffer& buffer);
    /// Decodes what is left and returns the stream's whole text. Throws SlidingWindowAsrError when nothing
    /// could be decoded.
    std::string finish();
    /// Forgets text and sound, and keeps the models.
    void reset();
    /// Stops at once, and forgets the sound that isn't decoded. The text so far stays.
    void cancel();
    /// The same, and lets go of the models. Loads that are running end with CancellationError.
    void cleanup();

    std::string volatileTranscript() const;  ///< may still change
    std::string confirmedTranscript() const; ///< what stands before it
    AudioSource source() const;

    /// One update a window, for one reader: a new one takes the place of the last, whose stream ends. They
    /// are kept for whoever holds the stream.
    using Updates = platform::Stream<SlidingWindowTranscriptionUpdate>;
    Updates transcriptionUpdates();
    /// How the list of tokens changes, for one reader in the recogniser's life, who comes before the first
    /// sound. Any failure ends it.
    TokenRevisions::Updates tokenUpdates() { return revisions_.subscribe(); }

private:
    struct Sound {
        platform::AVAudioPCMBuffer buffer;
        std::int64_t resets = 0; ///< before it came
    };
    using AudioQueue = platform::Stream<Sound>;

    /// What the windows of a stream hand on.
    struct Job {
        std::int64_t firstSample = 0;   ///< what is before it was another stream's
        std::size_t firstCharacter = 0; ///< of the transcript; the same
        std::shared_ptr<const AsrManager> recognizer;
        std::optional<TdtDecoderState> decoderState; ///< there is one when there is a recogniser
        std::vector<int> tokens;
        std::vector<int> timestamps; ///< frames of the stream; -1: unknown
        int lastWindowStart = 0;     ///< its first token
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
    void takeIn(const Sound& sound);
    std::optional<Window> nextWindow(bool isFinal) const;
    void processWindows(bool isFinal);
    void process(const Window& window);
    void recoverFrom(const SlidingWindowAsrError& error);
    void decode(const Window& window);
    Rendered render(const ASRResult& heard, const DecodedTokens& tokens, std::span<const float> samples);
    void publishTokens(const AsrManager& recognizer, const DecodedTokens& tokens,
                       SlidingWindowTokenRevision revision, bool isConfirmed);
    void announce(const SlidingWindowTranscriptionUpdate& update);
    std::string finalText();

    const SlidingWindowAsrConfig config_;
    TokenRevisions revisions_;
    platform::RunningOperations loading_;

    platform::OperationGate lifecycle_; ///< starting and ending
    bool hasStarted_ = false;

    platform::OperationGate work_; ///< for these three; held while a window is decoded
    LiveAudio audio_;
    std::int64_t nextCenter_ = 0; ///< where the next window's new sound begins
    Job job_;

    mutable std::mutex mutex_; ///< for all below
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
