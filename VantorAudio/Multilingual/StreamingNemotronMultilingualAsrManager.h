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
/// Thread-safe. Calls that use networks wait for each other, but not for networks that are being loaded.
/// Calls marked `non-blocking` return at once, even while others work, and may be called from the callback.
/// In a cancelled task, loading and decoding throw platform::CancellationError; other calls still work.
///
/// A chunk that fails is kept and decoded again later, from the state before it. Until then, the tokens that
/// it has already yielded remain visible.
class StreamingNemotronMultilingualAsrManager {
public:
    /// When to skip quiet sound, and when to decode speech again that yielded no words. The second try is
    /// called a rescue. Thresholds are RMS levels: 1 is the loudest possible sound.
    struct Tuning {
        float vadRmsThreshold = 0; ///< chunks below this level are quiet and can be skipped; 0 skips none
        std::int64_t vadHangoverChunks = 2; ///< which quiet chunk in a row is the first to be skipped
        float rescueRmsThreshold = 0.0025f; ///< sound from this level on is speech; 0 turns the rescue off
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
    /// If the folder has no network that finds tokens, the previous ones are used for that, if they fit.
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
    void setPromptId(std::int32_t id) { currentPromptId_ = id; } ///< non-blocking
    std::int64_t promptId() const { return currentPromptId_; }   ///< non-blocking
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
        /// Times in seconds since the last reset. Each `finish` counts its last chunk as a whole one.
        std::vector<TokenTiming> timings;
    };
    TimedText finishWithTokenTimings();
    /// Begins a new stream.
    void reset();

    std::string getPartialTranscript() const;         ///< non-blocking
    std::vector<TokenTiming> getTokenTimings() const; ///< non-blocking; times of the text so far
    /// Gets the text so far, on the decoding thread.
    using PartialCallback = std::function<void(const std::string& text)>;
    void setPartialCallback(PartialCallback callback); ///< non-blocking

    /// Whether `finish` starts its text with a capital letter and ends it with a punctuation mark.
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
    std::int64_t specWindowsTotal() const { return specWindowsTotal_; } ///< groups of frames tried at once
    std::int64_t specWindowsAllBlank() const { return specWindowsAllBlank_; } ///< groups without a token
    std::int64_t specWindowsHitNonBlank() const { return specWindowsHitNonBlank_; }
    /// Returns how many stretches of speech yielded no words at first, since the last reset.
    std::int64_t detectedBlankSpanCount() const { return detectedBlankSpanCount_; }
    /// Returns how many of them yielded words on the second try.
    std::int64_t blankRescueCount() const { return blankRescueCount_; }

    /// Starts a text with a capital letter and ends it with a punctuation mark.
    static std::string tidyTerminalPunctuation(const std::string& text,
                                               const std::optional<std::string>& language);

private:
    using Array = platform::MLMultiArray;
    using Features = std::map<std::string, platform::MLFeatureValue>;

    /// The last token, and the prediction network's state before it.
    struct Decoder {
        int lastToken;
        Array hidden, cell;
    };
    /// The encoder's state after a chunk.
    struct EncoderMemory {
        Array channel, time, length;
        std::optional<Array> mel = {}; ///< the last features of the previous chunk
    };
    /// The encoder's output for a chunk.
    struct EncoderOutput {
        Array encoded;                    ///< [1, width, frames]
        std::optional<Array> encoderProj; ///< [1, frames, width of the projection]
    };
    struct Encoding {
        EncoderOutput output;
        EncoderMemory memory;
    };
    /// The networks' state between two chunks. Except for `encoderState`, it is replaced, never changed in
    /// place.
    struct NetworkState {
        EncoderMemory encoder;
        std::optional<platform::MLState> encoderState;
        Decoder decoder;
        /// The next chunk's output, once it is computed. `encoder` is then the state after it.
        std::optional<EncoderOutput> prefetched = {};
    };
    /// The position in the stream, and the state of the networks there.
    struct Stream {
        std::optional<NetworkState> networks; ///< set once the models are loaded
        std::int64_t frameBase = 0;           ///< number of 80 ms frames before the next chunk
        std::int64_t processedChunks = 0;
        std::int64_t quietChunks = 0; ///< quiet chunks in a row
    };
    /// A stretch of speech that may have to be decoded again. It is measured in windows of 80 ms, the length
    /// of a frame.
    struct Span {
        /// The first and last loud window, the number of loud ones, and how many quiet ones `audio` has
        /// before them.
        std::int64_t startFrame = 0, lastSpeechFrame = 0, speechWindows = 0, preRollFrames = 0;
        std::int64_t silentRun = 0; ///< quiet windows in a row at the end
        std::vector<float> audio;
        bool overflowed = false; ///< too long to be decoded again
    };
    /// The search for speech that yielded no words.
    struct Rescue {
        std::int64_t frameCursor = 0;   ///< position of the next window to examine
        std::optional<Span> open;       ///< the stretch that hasn't ended yet
        std::vector<float> preRollTail; ///< the last quiet windows
    };
    struct Tokens {
        std::vector<int> ids;
        std::vector<TokenTiming> timings; ///< without language tags
    };
    /// The state before the chunk that is being decoded or has failed.
    struct Checkpoint {
        /// Where rescued tokens were inserted into the two lists, and how many.
        struct Insertion {
            std::size_t id, idCount, timing, timingCount;
        };
        Stream stream;
        Rescue rescue;
        std::int64_t detectedBlankSpanCount, blankRescueCount;
        std::size_t idCount, timingCount;
        std::optional<std::string> firstDetectedLanguage;
        std::optional<std::u32string> biasState;
        std::vector<Insertion> insertions = {}; ///< rescued tokens that were inserted since then
    };

    // Loading
    SharedNemotronMultilingualModels open(const platform::Path& folder) const;
    void warmUp(const SharedNemotronMultilingualModels& models, std::int64_t batchLength) const;
    void switchTo(SharedNemotronMultilingualModels& models, const std::optional<platform::Path>& folder);
    void rebuildVocabularyBias();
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
    void processChunkTracked(std::span<const float> chunk, std::span<const float> next);
    void saveCheckpoint(); ///< restores an existing one first
    void restoreCheckpoint();

    // Chunks
    void processChunk(std::span<const float> chunk, std::span<const float> next);
    bool isQuiet(std::span<const float> chunk) const;
    bool mayLookAhead(std::span<const float> next) const;
    std::optional<Encoding> encode(std::span<const float> chunk, NemotronMelExtractor& extractor,
                                   const EncoderMemory& memory, bool isLookAhead);

    // Tokens
    void decode(const EncoderOutput& output, Decoder& decoder);
    void decodeSpeculatively(const EncoderOutput& output, Decoder& decoder);
    void decodeFrame(const EncoderOutput& output, std::int64_t frame, Decoder& decoder, int maxTokens,
                     bool isDrain);
    /// The next token, and the prediction network's state after the last one.
    struct Choice {
        int token;
        Array hidden, cell;
    };
    Choice step(const Decoder& decoder, bool hasProjection, bool isDrain);
    Features tokenInput(const Decoder& decoder, bool isDrain) const;
    platform::MLModel::Features predict(NemotronNetwork network, Features input, bool freshOutputs = false);
    bool vocabularyBiasPrefersLogits() const;
    int selectToken(const Array& logits);
    int selectToken(std::span<const float> scores);
    void emit(int token, std::int64_t frame);
    void applyForcedPrefixIfNeeded();
    void seedForcedPrefix();

    // Rescue and publication
    bool rescueActive() const;
    void updateRescueSpans(std::span<const float> chunk, std::int64_t chunkStartFrame);
    void closeSpanAndMaybeRescue();
    void rescueDecode(const Span& span);
    std::size_t insertRescued(Tokens rescued, std::int64_t endFrame);
    static bool spanEmittedLexicalToken(std::span<const TokenTiming> timings, std::int64_t startFrame,
                                        std::int64_t lastSpeechFrame);
    std::size_t idPosition(std::size_t timingIndex) const;
    std::size_t publishableIds() const;
    void publishPartialTranscript(bool isFinal);

    const AppLogger logger_{"NemotronMultilingualStreaming"};
    const Tuning tuning_;

    platform::OperationGate loadingGate_; ///< for one load at a time
    platform::RunningOperations loading_;

    // Admits one call at a time that uses networks. Only this call changes the members below, up to the
    // atomic ones.
    mutable platform::OperationGate gate_;
    std::map<NemotronNetwork, platform::MLPredictionOptions> predictionOptions_;
    std::optional<NemotronMelExtractor> melExtractor_, prefetchMelExtractor_;
    std::optional<platform::Path> modelDirectory_; ///< of the networks, if they were loaded from one
    std::optional<NemotronVocabularyBias> vocabularyBias_;
    std::optional<std::string> currentLanguageCode_;
    std::optional<std::string> lastDeliveredPartialText_;
    Stream stream_;
    Rescue rescue_;
    std::optional<Tokens> rescued_; ///< the tokens of a running rescue, kept apart from the text's own
    std::optional<Checkpoint> checkpoint_;
    // Inputs that are reused for each step.
    std::optional<Array> encoderStep_, encoderProjStep_, projectionWindow_;
    const Array tokenInput_{{1, 1}, platform::MLMultiArrayDataType::int32};
    const Array tokenLength_ = Array::ofInts({1}, {1});
    bool usesFreshTokenInputs_ = false;
    std::vector<float> scores_;

    std::atomic<std::int32_t> currentPromptId_;
    std::atomic<bool> useForcedPrefix_ = false;
    std::atomic<std::uint64_t> prepNanos_ = 0, encNanos_ = 0, decNanos_ = 0;
    std::atomic<std::int64_t> chunkCount_ = 0, vadSkipCount_ = 0, specWindowsTotal_ = 0,
                              specWindowsAllBlank_ = 0, specWindowsHitNonBlank_ = 0,
                              detectedBlankSpanCount_ = 0, blankRescueCount_ = 0;

    LiveAudio audio_; ///< begins with the first sample that isn't decoded yet

    /// Guards everything below. All except the callback is written only under the gate, so its holder may
    /// read it without this mutex.
    mutable std::mutex mutex_;
    NemotronMultilingualStreamingConfig config_;
    NemotronNetworks networks_;
    std::int64_t jointNoEncProjBatchedK_ = 8; ///< frames that `jointNoEncProjBatched` takes at once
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
