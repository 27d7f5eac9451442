#pragma once

#include "Platform/Tasks/OperationGate.h"
#include "Platform/Tasks/RunningOperations.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Multilingual/NemotronVocabularyBias.h"
#include "VantorAudio/Multilingual/SharedNemotronMultilingualModels.h"
#include "VantorAudio/Recognition/ASRResult.h"
#include "VantorAudio/Recognition/LiveAudio.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace platform {
class AVAudioPCMBuffer;
}

namespace vantor {

/// Transcribes live sound in many languages, chunk by chunk.
///
///     StreamingNemotronMultilingualAsrManager recognizer;
///     recognizer.loadModels(folder);
///     recognizer.setLanguage("de-DE");
///     recognizer.process(samples); // any number of times
///     const std::string text = recognizer.finish();
///
/// Thread-safe. Calls that use the models wait for each other, but not for models that are being loaded.
/// Calls marked `non-blocking` return at once, even while others work, and may be called from the callback.
/// In a cancelled task, loading and decoding throw platform::CancellationError; other calls still work.
///
/// A chunk that fails is kept and decoded again later, from the state before it. Until then, the tokens that
/// it has already yielded remain visible.
class StreamingNemotronMultilingualAsrManager {
public:
    /// Which sound to skip, and which to decode again. Thresholds are RMS levels: 1 is the loudest possible
    /// sound.
    struct Tuning {
        float vadRmsThreshold = 0; ///< chunks below this level are quiet and can be skipped; 0 skips none
        /// How to treat several quiet chunks in a row: 1 skips all of them, 2 all but the first, and so on.
        std::int64_t vadHangoverChunks = 2;
        /// Sound from this level on is speech. It is decoded again if it yields no words, which is called a
        /// rescue. To turn this off, set the threshold to 0, or `blankRescueEnabled` to false.
        float rescueRmsThreshold = 0.0025f;
        bool blankRescueEnabled = true;

        /// Returns the settings from environment variables such as VANTORAUDIO_VAD_RMS_THRESHOLD.
        static Tuning fromEnvironment();
        /// Returns the settings from the environment as they were at the first call.
        static const Tuning& processWide();
    };

    explicit StreamingNemotronMultilingualAsrManager(
        const std::optional<platform::MLModelConfiguration>& configuration = {},
        const Tuning& tuning = Tuning::processWide());

    /// Loads the models of a folder. Buffered sound is kept. The text is kept, too, if the vocabulary is the
    /// same. Call `setLanguage` again afterwards, because the language's prompt is reset.
    ///
    /// The folder may have only an encoder. Then the networks that find tokens in its output are taken from
    /// the previous models, if they fit.
    ///
    /// Throws AsrModelsError for networks that don't fit together. Also throws ASRError,
    /// platform::MLModelError, platform::FileError and platform::JsonError. Changes nothing if it throws.
    void loadModels(const platform::Path& folder);
    /// Uses networks that other streams may use, too. Throws ASRError `notInitialized` for an empty set, and
    /// `processingFailed` for impossible sizes.
    void loadFromShared(const SharedNemotronMultilingualModels& models);
    /// Resets the stream and releases the models. Some networks are kept, because the next load may still use
    /// them. Running loads end with CancellationError.
    void cleanup();

    /// Favours the user's terms, unless the models return no scores. An empty list turns this off.
    void setCustomVocabulary(std::vector<CustomVocabularyTerm> terms);

    /// Sets the language to expect; if empty, any language. Call this after loading.
    void setLanguage(const std::optional<std::string>& language);
    /// Sets the encoder's own number for a language, which `setLanguage` looks up. Non-blocking.
    void setPromptId(std::int32_t id) { currentPromptId_ = id; }
    std::int64_t promptId() const { return currentPromptId_; } ///< non-blocking
    /// Whether decoding starts as if the chosen language's tag had already been recognised.
    void setForcedPrefix(bool enabled);
    bool forcedPrefixEnabled() const { return useForcedPrefix_; } ///< non-blocking
    std::optional<std::string> detectedLanguage() const;          ///< non-blocking

    /// Buffers sound of any format for the next processing. Non-blocking.
    void appendAudio(const platform::AVAudioPCMBuffer& buffer);
    /// Decodes all complete chunks and passes the text to the callback. Without models, throws ASRError
    /// `notInitialized` and doesn't keep the sound. If cancelled, keeps the sound for the next call.
    void process(const platform::AVAudioPCMBuffer& buffer);
    void process(std::span<const float> samples); ///< 16 kHz mono
    /// Decodes the rest of the sound and returns the text. Sound that is added afterwards continues the
    /// stream, but begins a new text.
    std::string finish();
    struct TimedText {
        std::string text;
        /// Times in seconds since the last reset. `finish` pads the last chunk with silence, which counts as
        /// time. So the times of text after a `finish` are slightly too late.
        std::vector<TokenTiming> timings;
    };
    TimedText finishWithTokenTimings();
    /// Begins a new stream.
    void reset();

    std::string getPartialTranscript() const;         ///< non-blocking
    std::vector<TokenTiming> getTokenTimings() const; ///< non-blocking; times of the text so far
    /// Called with the text so far, on the decoding thread.
    using PartialCallback = std::function<void(const std::string& text)>;
    void setPartialCallback(PartialCallback callback); ///< non-blocking

    /// Whether `finish` corrects its text with `tidyTerminalPunctuation`.
    std::atomic<bool> appendTerminalPunctuation = false;

    NemotronMultilingualStreamingConfig config() const;     ///< non-blocking
    platform::MLModelConfiguration mlConfiguration() const; ///< non-blocking

    /// Statistics of the last `finish`.
    struct DecodeStats {
        std::int64_t tokenCount = 0;
        std::optional<std::string> detectedLanguage;
        std::int64_t processedChunks = 0; ///< since the last reset
        bool operator==(const DecodeStats&) const = default;
    };
    DecodeStats lastDecodeStats() const; ///< non-blocking

    /// Totals since the recogniser was created. Their functions are non-blocking. The times don't include
    /// work on the next chunk that is done in advance.
    std::uint64_t prepNanos() const { return prepNanos_; } ///< time spent computing features
    std::uint64_t encNanos() const { return encNanos_; }   ///< time spent in the encoder
    std::uint64_t decNanos() const { return decNanos_; }   ///< time spent finding tokens
    std::int64_t chunkCount() const { return chunkCount_; }
    std::int64_t vadSkipCount() const { return vadSkipCount_; } ///< number of quiet chunks that were skipped
    /// Speculative ("spec") windows are groups of frames that are searched for a token together.
    std::int64_t specWindowsTotal() const { return specWindowsTotal_; }
    std::int64_t specWindowsAllBlank() const { return specWindowsAllBlank_; }       ///< those without a token
    std::int64_t specWindowsHitNonBlank() const { return specWindowsHitNonBlank_; } ///< those with a token

    /// Totals since the last reset, also non-blocking. A blank span is a stretch of speech that yielded no
    /// words. It is decoded again, and counts as rescued if it then yields some.
    std::int64_t detectedBlankSpanCount() const { return detectedBlankSpanCount_; }
    std::int64_t blankRescueCount() const { return blankRescueCount_; }

    /// Ends a text with a punctuation mark. Despite the name, also starts it with a capital letter.
    static std::string tidyTerminalPunctuation(const std::string& text,
                                               const std::optional<std::string>& language);

private:
    using Array = platform::MLMultiArray;
    using Features = std::map<std::string, platform::MLFeatureValue>;

    /// The last token, and the state in which the prediction network will take it as input.
    struct DecoderState {
        int lastToken;
        Array hidden, cell;
    };
    /// What the encoder remembers of earlier chunks. It returns these arrays, and gets them back with the
    /// next chunk.
    struct EncoderCaches {
        Array channel, time;           ///< caches of its attention and of its convolutions
        Array length;                  ///< how much of them is filled
        std::optional<Array> mel = {}; ///< the last features of the previous chunk
    };
    /// The encoder's output for a chunk.
    struct EncoderOutput {
        Array encoded;                    ///< [1, width, frames]
        std::optional<Array> encoderProj; ///< projected frames (see NemotronNetwork): [1, frames, width]
    };
    struct Encoding {
        EncoderOutput output;
        EncoderCaches caches;
    };
    /// The networks' state between two chunks. Except for `encoderState`, arrays are replaced, never changed
    /// in place.
    struct NetworkState {
        EncoderCaches encoderCaches;
        std::optional<platform::MLState> encoderState; ///< only for an encoder that keeps its caches itself
        DecoderState decoderState;
        /// The next chunk's frames, if it was encoded ahead. In this case, `encoderCaches` already are those
        /// that the chunk after it needs.
        std::optional<EncoderOutput> encodedChunk = {};
    };
    /// The position in the stream, and the state of the networks there.
    struct Stream {
        std::optional<NetworkState> networkState; ///< set once the models are loaded
        std::int64_t frameBase = 0;               ///< number of 80 ms frames before the next chunk
        std::int64_t processedChunks = 0;
        std::int64_t quietChunks = 0; ///< quiet chunks in a row
    };
    /// A stretch of speech that may have to be decoded again. Positions and lengths are in frames of 80 ms.
    struct Span {
        std::int64_t startFrame = 0, lastSpeechFrame = 0; ///< the first and the last loud frame
        std::int64_t loudFrames = 0;                      ///< number of loud frames
        std::int64_t quietFramesBefore = 0;               ///< quiet frames at the beginning of `audio`
        std::int64_t quietFramesAtEnd = 0;
        std::vector<float> audio;
        bool overflowed = false; ///< too long to be decoded again
    };
    /// Keeps track of where speech begins and ends, to decode it again if it yields no words (a "rescue").
    struct SpeechTracker {
        std::int64_t nextFrame = 0;        ///< the next frame to examine
        std::optional<Span> openSpan;      ///< the stretch of speech that hasn't ended yet
        std::vector<float> lastQuietAudio; ///< the last quiet frames, which will precede the next stretch
    };
    struct Tokens {
        std::vector<int> ids;
        std::vector<TokenTiming> timings; ///< without language tags
    };
    /// The state before the chunk that is being decoded or has failed.
    struct Checkpoint {
        /// Where a rescue inserted tokens into the lists of ids and of timings, and how many.
        struct Insertion {
            std::size_t idPosition, idCount, timingPosition, timingCount;
        };
        Stream stream;
        SpeechTracker speechTracker;
        std::int64_t detectedBlankSpanCount, blankRescueCount;
        std::size_t idCount, timingCount;
        std::optional<std::string> firstDetectedLanguage;
        std::optional<std::u32string> biasState; ///< the `matchState` of `vocabularyBias_`
        std::vector<Insertion> insertions = {};  ///< made since the checkpoint
    };

    // Loading
    SharedNemotronMultilingualModels open(const platform::Path& folder) const;
    void warmUp(const SharedNemotronMultilingualModels& models, std::int64_t framesPerBatch) const;
    void switchTo(SharedNemotronMultilingualModels& models, const std::optional<platform::Path>& folder);
    void rebuildVocabularyBias();
    /// If no network returns scores ("logits"), without which no term can be favoured, adds one that does.
    void loadLogitsStepDecoderForVocabulary(SharedNemotronMultilingualModels& models,
                                            const platform::Path& folder) const;
    static NetworkState initialNetworkState(const NemotronMultilingualStreamingConfig& config,
                                            const NemotronNetworks& networks);
    void resetStates(NetworkState state);
    void resetStream();

    // Sound
    bool isReady() const;
    void requireReady() const;
    void decodeCompleteChunks();
    /// Decodes a chunk. Keeps track of where speech begins and ends in it, and decodes speech again that has
    /// yielded no words. If this function fails, the next call returns to the state before the chunk. `next`
    /// is the following chunk, if complete.
    void processChunkTracked(std::span<const float> chunk, std::span<const float> next);
    void saveCheckpoint();
    void undoFailedChunk(); ///< returns to the checkpoint, if there is one

    // Chunks
    void processChunk(std::span<const float> chunk, std::span<const float> next);
    bool isQuiet(std::span<const float> chunk) const;
    bool mayEncodeAhead(std::span<const float> next) const;
    /// Whether a chunk is encoded now, to be decoded next, or ahead, while the previous one is being decoded.
    enum class When { now, ahead };
    std::optional<Encoding> encode(std::span<const float> chunk, const EncoderCaches& caches, When when);

    // Tokens
    void decode(const EncoderOutput& output, DecoderState& state);
    void decodeSpeculatively(const EncoderOutput& output, DecoderState& state);
    /// A frame can have several tokens. `decodeSpeculatively` looks for the first in several frames at once,
    /// and then needs only the others.
    enum class FrameTokens { all, allButFirst };
    void decodeFrame(const EncoderOutput& output, std::int64_t frame, DecoderState& state,
                     FrameTokens wanted);
    DecoderState step(const DecoderState& state, bool usesProjectedFrame, FrameTokens wanted);
    Features tokenInput(const DecoderState& state) const;
    /// Runs a network. The next call for this network may overwrite the arrays that this one returns, unless
    /// `allocatesOutputs` is set.
    platform::MLModel::Features predict(NemotronNetwork network, Features input,
                                        bool allocatesOutputs = false);
    /// Whether to use a network that returns scores (logits), so that the user's terms can be favoured.
    bool vocabularyBiasPrefersLogits() const;
    int selectToken(const Array& logits);
    int selectToken(std::span<const float> scores);
    void emit(int token, std::int64_t frame);
    /// If `useForcedPrefix_` is set, lets the decoder continue as if it had just found the chosen language's
    /// tag.
    void applyForcedPrefixIfNeeded();
    void applyForcedPrefixOrLogError();

    // Rescue: decoding speech again that yielded no words
    bool rescuesMissedWords() const;
    void updateRescueSpans(std::span<const float> chunk, std::int64_t chunkStartFrame);
    void closeSpanAndMaybeRescue();
    void rescueDecode(const Span& span);
    std::size_t insertRescued(Tokens rescued, std::int64_t endFrame);
    static bool spanEmittedLexicalToken(std::span<const TokenTiming> timings, std::int64_t startFrame,
                                        std::int64_t lastSpeechFrame);
    std::size_t tokenIndexOfTiming(std::size_t timingIndex) const;

    // Publication
    std::size_t settledTokenCount() const;
    /// The text is settled up to the point where a rescue may still insert words into it.
    enum class TextPart { settled, all };
    void publishPartialTranscript(TextPart part);

    const AppLogger logger_{"NemotronMultilingualStreaming"};
    const Tuning tuning_;

    platform::OperationGate loadingGate_; ///< admits one load at a time
    platform::RunningOperations loading_;

    // Held by each call that runs neural networks, so that they take turns. Guards the members from here to
    // `allocatesTokenInputs_`.
    mutable platform::OperationGate callGate_;
    /// Options with arrays for the networks' outputs, which are reused by each call.
    std::map<NemotronNetwork, platform::MLPredictionOptions> predictionOptions_;
    std::optional<NemotronMelExtractor> melExtractor_;
    std::optional<NemotronMelExtractor> prefetchMelExtractor_; ///< for a chunk that is encoded ahead
    std::optional<platform::Path> modelDirectory_; ///< of the networks, if they were loaded from one
    std::optional<NemotronVocabularyBias> vocabularyBias_;
    std::optional<std::string> currentLanguageCode_;
    std::optional<std::string> lastDeliveredPartialText_;
    Stream stream_;
    SpeechTracker speechTracker_;
    std::optional<Tokens> rescuedTokens_; ///< gets the new tokens while speech is decoded again
    std::optional<Checkpoint> checkpoint_;
    // Inputs that are reused for each step.
    std::optional<Array> encoderStep_, encoderProjStep_, projectionWindow_;
    const Array tokenInput_{{1, 1}, platform::MLMultiArrayDataType::int32};
    const Array tokenLength_ = Array::ofInts({1}, {1});
    /// Whether each step gets new arrays instead of `tokenInput_` and `tokenLength_`.
    bool allocatesTokenInputs_ = false;

    std::atomic<std::int32_t> currentPromptId_;
    std::atomic<bool> useForcedPrefix_ = false;
    // Statistics, which the public functions with the same names explain.
    std::atomic<std::uint64_t> prepNanos_ = 0, encNanos_ = 0, decNanos_ = 0;
    std::atomic<std::int64_t> chunkCount_ = 0, vadSkipCount_ = 0, specWindowsTotal_ = 0,
                              specWindowsAllBlank_ = 0, specWindowsHitNonBlank_ = 0,
                              detectedBlankSpanCount_ = 0, blankRescueCount_ = 0;

    LiveAudio audio_; ///< begins with the first sample that isn't decoded yet

    /// Guards everything below. Only the call that `callGate_` has admitted writes these members, apart from
    /// `partialCallback_`. So this call may read them without the mutex.
    mutable std::mutex mutex_;
    NemotronMultilingualStreamingConfig config_;
    NemotronNetworks networks_;
    std::int64_t framesPerBatch_ = 8; ///< how many frames the network `jointNoEncProjBatched` takes at once
    platform::MLModelConfiguration mlConfiguration_;
    std::vector<CustomVocabularyTerm> vocabularyTerms_;
    std::shared_ptr<const NemotronMultilingualTokenizer> tokenizer_;
    std::vector<int> accumulatedTokenIds_;
    std::vector<TokenTiming> accumulatedTokenTimings_; ///< without language tags
    std::optional<std::string> firstDetectedLanguage_;
    DecodeStats lastDecodeStats_;
    PartialCallback partialCallback_;
};

} // namespace vantor
