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

/// The live recogniser for many languages: sound goes in, text comes out chunk by chunk.
///
///     StreamingNemotronMultilingualAsrManager recognizer;
///     recognizer.loadModels(folder);
///     recognizer.setLanguage("de-DE");
///     recognizer.process(samples); // any number of times
///     const std::string text = recognizer.finish();
///
/// Any thread may call it. Calls that use networks wait for each other, but not for networks that are being
/// loaded; those marked `now` return at once, also while others work and from within the callback. Loading
/// and decoding throw platform::CancellationError in a cancelled task; all else is done there too.
///
/// A chunk that fails stays, and is decoded anew as if it had never been tried; until then its first tokens
/// can be seen.
class StreamingNemotronMultilingualAsrManager {
public:
    /// When quiet sound is skipped, and when speech that gave no words is heard again.
    struct Tuning {
        float vadRmsThreshold = 0;          ///< chunks below it are skipped; 0 for none
        std::int64_t vadHangoverChunks = 2; ///< from which quiet chunk in a row on
        float rescueRmsThreshold = 0.0025f; ///< louder is speech; the rescue is off unless it is above 0
        bool blankRescueEnabled = true;

        static Tuning fromEnvironment();
        /// The environment's when it was first asked.
        static const Tuning& ofProcess();
    };

    explicit StreamingNemotronMultilingualAsrManager(
        const std::optional<platform::MLModelConfiguration>& configuration = {},
        const Tuning& tuning = Tuning::ofProcess());

    /// Where the folder has nothing that finds tokens, the networks before go on doing that, if they fit.
    /// Sound that waits stays, and so does the text, if the vocabulary is the same; the language's prompt
    /// doesn't. Throws AsrModelsError for networks that don't fit, ASRError, platform::MLModelError,
    /// platform::FileError and platform::JsonError; then all stays as it was.
    void loadModels(const platform::Path& folder);
    /// Uses networks that other streams use too. Throws ASRError `notInitialized` for an empty set.
    void loadFromShared(const SharedNemotronMultilingualModels& models);
    /// A reset, and lets go of the models. Loads that are running end with CancellationError.
    void cleanup();

    /// The user's words get a better chance. None switches that off.
    void setCustomVocabulary(std::vector<CustomVocabularyTerm> terms);

    /// Chooses what the networks expect: nothing for any language. Call it after loading.
    void setLanguage(const std::optional<std::string>& language);
    void setPromptId(std::int32_t id) { currentPromptId_ = id; } ///< now
    std::int64_t promptId() const { return currentPromptId_; }   ///< now
    /// Whether decoding begins as if the chosen language's tag had been heard.
    void setForcedPrefix(bool enabled);
    bool forcedPrefixEnabled() const { return useForcedPrefix_; } ///< now
    std::optional<std::string> detectedLanguage() const;          ///< now

    /// Keeps sound of any format for the next processing. Now.
    void appendAudio(const platform::AVAudioPCMBuffer& buffer);
    /// Decodes all complete chunks; the text comes to the callback. Throws ASRError `notInitialized` without
    /// models, and keeps nothing then. A cancelled one keeps the sound for the next.
    void process(const platform::AVAudioPCMBuffer& buffer);
    void process(std::span<const float> samples); ///< 16 kHz mono
    /// Decodes the rest too, and begins a new text; sound that follows goes on from here.
    std::string finish();
    struct TimedText {
        std::string text;
        std::vector<TokenTiming> timings; ///< seconds since the last reset
    };
    TimedText finishWithTokenTimings();
    /// Begins a new stream.
    void reset();

    std::string getPartialTranscript() const;         ///< now
    std::vector<TokenTiming> getTokenTimings() const; ///< now; of the text so far
    /// Gets the text so far on the thread that decodes.
    using PartialCallback = std::function<void(const std::string& text)>;
    void setPartialCallback(PartialCallback callback); ///< now

    /// Whether `finish` begins its text with a capital and ends it with a mark.
    std::atomic<bool> appendTerminalPunctuation = false;

    NemotronMultilingualStreamingConfig config() const; ///< now
    platform::MLModelConfiguration mlConfiguration() const;

    /// Of the last `finish`.
    struct DecodeStats {
        std::int64_t tokenCount = 0;
        std::optional<std::string> detectedLanguage;
        std::int64_t processedChunks = 0; ///< since the last reset
        bool operator==(const DecodeStats&) const = default;
    };
    DecodeStats lastDecodeStats() const; ///< now

    /// Counts since the recogniser was made. All now.
    std::uint64_t prepNanos() const { return prepNanos_; } ///< spent on features
    std::uint64_t encNanos() const { return encNanos_; }   ///< in the encoder, but not beside decoding
    std::uint64_t decNanos() const { return decNanos_; }   ///< finding tokens
    std::int64_t chunkCount() const { return chunkCount_; }
    std::int64_t vadSkipCount() const { return vadSkipCount_; }
    std::int64_t specWindowsTotal() const { return specWindowsTotal_; } ///< groups of frames tried at once
    std::int64_t specWindowsAllBlank() const { return specWindowsAllBlank_; }
    std::int64_t specWindowsHitNonBlank() const { return specWindowsHitNonBlank_; }
    /// Since the last reset: stretches of speech that gave no words, and those that did when heard again.
    std::int64_t detectedBlankSpanCount() const { return detectedBlankSpanCount_; }
    std::int64_t blankRescueCount() const { return blankRescueCount_; }

    static std::string tidyTerminalPunctuation(const std::string& text,
                                               const std::optional<std::string>& language);

private:
    using Array = platform::MLMultiArray;
    using Features = std::map<std::string, platform::MLFeatureValue>;

    /// The prediction network's memory from before the last token, and that token.
    struct Decoder {
        int lastToken;
        Array hidden, cell;
    };
    struct EncoderMemory {
        Array channel, time, length;
        std::optional<Array> mel = {}; ///< the last features of the chunk before
    };
    /// What the encoder gave for a chunk.
    struct Heard {
        Array encoded;                    ///< [1, width, frames]
        std::optional<Array> encoderProj; ///< [1, frames, width of the projection]
    };
    struct Encoding {
        Heard heard;
        EncoderMemory memory;
    };
    /// What goes from chunk to chunk in the networks. Arrays are replaced, never changed in place.
    struct NetworkState {
        EncoderMemory encoder;
        std::optional<platform::MLState> encoderState;
        Decoder decoder;
        std::optional<Heard> prefetched = {}; ///< the next chunk, encoded already; `encoder` is from after it
    };
    struct Stream {
        std::optional<NetworkState> networks; ///< from the end of loading on
        std::int64_t frameBase = 0;           ///< frames of 80 ms before the next chunk
        std::int64_t processedChunks = 0;
        std::int64_t quietChunks = 0; ///< in a row
    };
    /// A stretch of speech that may have to be heard again. Frames are windows of 80 ms.
    struct Span {
        std::int64_t startFrame = 0, lastSpeechFrame = 0, speechWindows = 0, preRollFrames = 0;
        std::int64_t silentRun = 0;
        std::vector<float> audio;
        bool overflowed = false;
    };
    struct Rescue {
        std::int64_t frameCursor = 0;
        std::optional<Span> open;
        std::vector<float> preRollTail; ///< the last quiet windows
    };
    struct Tokens {
        std::vector<int> ids;
        std::vector<TokenTiming> timings; ///< without language tags
    };
    /// How things stood before the chunk that is decoded, or that has failed.
    struct Checkpoint {
        struct Insertion {
            std::size_t id, idCount, timing, timingCount;
        };
        Stream stream;
        Rescue rescue;
        std::int64_t detectedBlankSpanCount, blankRescueCount;
        std::size_t idCount, timingCount;
        std::optional<std::string> firstDetectedLanguage;
        std::optional<std::u32string> biasState;
        std::vector<Insertion> insertions = {}; ///< that were made since
    };

    // Loading
    SharedNemotronMultilingualModels open(const platform::Path& folder) const;
    void warmUp(const SharedNemotronMultilingualModels& models, std::int64_t batchLength) const;
    void begin(SharedNemotronMultilingualModels& models, const std::optional<platform::Path>& folder);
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
    void decodeWholeChunks();
    void processChunkTracked(std::span<const float> chunk, std::span<const float> next);
    void takeCheckpoint(); ///< goes back first, if there is one
    void returnToCheckpoint();

    // Chunks
    void processChunk(std::span<const float> chunk, std::span<const float> next);
    bool isQuiet(std::span<const float> chunk) const;
    bool mayLookAhead(std::span<const float> next) const;
    std::optional<Encoding> encode(std::span<const float> chunk, NemotronMelExtractor& extractor,
                                   const EncoderMemory& memory, bool isLookAhead);

    // Tokens
    void decode(const Heard& heard, Decoder& decoder);
    void decodeSpeculatively(const Heard& heard, Decoder& decoder);
    void decodeFrame(const Heard& heard, std::int64_t frame, Decoder& decoder, int mostTokens, bool isDrain);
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
    std::size_t insertRescued(Tokens heard, std::int64_t endFrame);
    static bool spanEmittedLexicalToken(std::span<const TokenTiming> timings, std::int64_t startFrame,
                                        std::int64_t lastSpeechFrame);
    std::size_t idPosition(std::size_t timingIndex) const;
    std::size_t publishableIds() const;
    void publishPartialTranscript(bool isFinal);

    const AppLogger logger_{"NemotronMultilingualStreaming"};
    const Tuning tuning_;

    platform::OperationGate loadingGate_; ///< for one load at a time
    platform::RunningOperations loading_;

    // Written under the gate alone.
    mutable platform::OperationGate gate_;
    std::map<NemotronNetwork, platform::MLPredictionOptions> predictionOptions_;
    std::optional<NemotronMelExtractor> melExtractor_, prefetchMelExtractor_;
    std::optional<platform::Path> modelDirectory_; ///< of the networks, if they came from one
    std::optional<NemotronVocabularyBias> vocabularyBias_;
    std::optional<std::string> currentLanguageCode_;
    std::optional<std::string> lastDeliveredPartialText_;
    Stream stream_;
    Rescue rescue_;
    std::optional<Tokens> rescued_; ///< while a rescue runs: what it hears, in place of the text's own
    std::optional<Checkpoint> checkpoint_;
    // Inputs that are filled again for each step.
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

    /// For all below. Those that have the gate's turn read without it what they alone write: all but the
    /// callback.
    mutable std::mutex mutex_;
    NemotronMultilingualStreamingConfig config_;
    NemotronNetworks networks_;
    std::int64_t jointNoEncProjBatchedK_ = 8;
    platform::MLModelConfiguration mlConfiguration_;
    std::vector<CustomVocabularyTerm> vocabularyTerms_;
    std::shared_ptr<const NemotronMultilingualTokenizer> tokenizer_;
    std::vector<int> accumulatedTokenIds_;
    std::vector<TokenTiming> accumulatedTokenTimings_; ///< without language tags
    std::optional<std::string> firstDetectedLanguage_;
    DecodeStats lastFinish_;
    PartialCallback partialCallback_;
};

} // namespace vantor
