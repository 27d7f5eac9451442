#pragma once

#include "VantorAudio/ModelHub/ProgressEmitter.h"
#include "VantorAudio/Transducer/ASRConfig.h"
#include "VantorAudio/Transducer/AsrModels.h"
#include "VantorAudio/Transducer/DecodedTokens.h"
#include "VantorAudio/Transducer/TdtDecoderV3.h"

#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

namespace platform {
class AVAudioPCMBuffer;
}

namespace vantor {

class AudioSampleSource;

/// Transcribes speech and tells when each token, a word or a part of one, was said. Samples must be 16 kHz
/// mono.
///
///     const AsrManager recognizer({}, AsrModels::downloadAndLoad({}));
///     TdtDecoderState state(recognizer.decoderLayerCount());
///     const std::string text = recognizer.transcribe(audioFile, state).text;
///
/// The decoder state belongs to the caller. It tells the decoder what was said in the sound before.
///
/// Thread-safe. Calls may overlap if each has a decoder state of its own. A call keeps the models with which
/// it began to decode.
class AsrManager {
public:
    explicit AsrManager(const ASRConfig& config = {});
    AsrManager(const ASRConfig& config, AsrModels models);

    const ASRConfig& config() const { return config_; }
    void loadModels(AsrModels models); ///< takes over models that are already loaded
    /// Releases the models, but keeps their vocabulary, so that tokens can still be turned into text.
    void cleanup();
    /// Only frees memory: unused arrays that are cached for all recognisers. Despite the name, it resets no
    /// decoder states. Those belong to the callers.
    void reset();

    /// Null if no models are loaded.
    std::shared_ptr<const AsrModels> asrModels() const;
    std::shared_ptr<const TokenPieces> vocabulary() const;
    bool isAvailable() const;
    int decoderLayerCount() const; ///< the argument for a new TdtDecoderState
    /// Some models have further encoders for shorter sound, which are faster: the encoder ladder. Returns the
    /// lengths of sound for which these are made, shortest first.
    std::vector<double> encoderLadderSeconds() const;
    /// Whether windows of a long recording also get the 80 ms of sound before them: the mel context.
    bool melChunkContext() const;

    /// A decoded window of a long recording. Times are seconds from the recording's start.
    struct WindowProgress {
        int index = 0;
        int windowCount = 0;
        double startSeconds = 0;
        double endSeconds = 0;
        std::string text;
        bool operator==(const WindowProgress&) const = default;
    };
    /// Called once for each window, soon after it is decoded, on the thread that called `transcribe`. The
    /// order may differ from that in the recording.
    using WindowHandler = std::function<void(const WindowProgress&)>;
    void setWindowHandler(WindowHandler handler);
    WindowHandler windowHandler() const;
    /// Returns the progress, from 0 to 1, of the current long transcription or, if there is none, of the next
    /// one. If several run at once, the stream mixes their values and ends as soon as any of them does.
    ProgressEmitter::ProgressStream transcriptionProgressStream() const;

    /// Transcribes sound of any length. Up to 15 s, decoding continues from `state` and updates it. Longer
    /// sound is cut into windows, each with a fresh state, and `state` isn't used.
    ///
    /// Throws ASRError, such as `notInitialized` without models and `invalidAudioData` for less than 0.3 s of
    /// sound. Also throws platform::CancellationError and the errors of the models and of the sound's
    /// conversion.
    ASRResult transcribe(std::vector<float> samples, TdtDecoderState& state,
                         std::optional<Language> language = {}) const;
    ASRResult transcribe(const platform::AVAudioPCMBuffer& buffer, TdtDecoderState& state,
                         std::optional<Language> language = {}) const;
    /// Transcribes a sound file, which may be a pipe. If streaming is enabled, a file of more than
    /// ASRConfig::streamingThreshold samples isn't loaded as a whole, unless its header claims that it is
    /// shorter.
    ASRResult transcribe(const platform::Path& file, TdtDecoderState& state,
                         std::optional<Language> language = {}) const;
    /// Transcribes a sound file without ever loading it as a whole.
    ASRResult transcribeDiskBacked(const platform::Path& file, std::optional<Language> language = {}) const;

    /// How long the networks believe a window's sound to be. A short window is padded with silence, and
    /// normally they are told where the silence begins. If they find no text in clear speech, it may help to
    /// tell them another length.
    struct InferenceLengthPolicy {
        bool encoderFull = false;      ///< the encoder is told the full length, with the padding
        bool preprocessorFull = false; ///< the preprocessor is told the full length, with the padding
        bool trimmedTail = false;      ///< about 200 ms of sound at the end are silenced and count as padding
        std::string description() const;
    };
    /// The samples of one window, zero-padded to the length that the models expect.
    struct Window {
        std::span<const float> samples;
        std::optional<int> originalLength = {}; ///< length of the sound without the padding; default: all
        /// Despite its name, the encoder frame (80 ms) at which decoding ends; default: the end of the sound.
        std::optional<int> actualAudioFrames = {};
    };
    /// The tokens of one window, and the number of valid frames in the encoder's output.
    struct Inference {
        TdtHypothesis hypothesis;
        int encoderSequenceLength = 0;
    };
    /// Runs all the networks on one window, and returns its tokens with their times. If a `v3` model finds no
    /// text in clear speech, tries other length policies. Throws like `transcribe`. After an error, `state`
    /// may have changed.
    Inference executeMLInferenceWithTimings(const Window& window, TdtDecoderState& state,
                                            const TdtWindowOptions& options = {}) const;
    /// Whether the samples are so long and loud that an empty result is probably a mistake: at least 2 s, and
    /// not nearly silent. `actualLength` is the number of samples without the padding.
    static bool shouldRecoverEmptyDecode(std::span<const float> samples, std::int64_t actualLength);
    /// Whether the result of a retry is good enough to use: several tokens with a high confidence.
    static bool recoveryIsCredible(const TdtHypothesis& hypothesis);

    /// A window of live sound that overlaps the previous one. Frames count from the start of the stream.
    struct StreamWindow {
        std::span<const float> samples;           ///< at most 15 s
        std::span<const int> previousTokens = {}; ///< the tokens of all windows before this one
        /// The frame in which each of these tokens begins, if known.
        std::optional<std::span<const int>> previousTokenTimestamps = {};
        int globalFrameOffset = 0; ///< frame at which the window starts
        bool isLastChunk = false;  ///< whether the stream ends with this window
        std::optional<Language> language = {};
        int stableTokenFloor = 0;         ///< how many of `previousTokens`, from the first on, must stay
        int previousWindowTokenStart = 0; ///< index in `previousTokens` of the previous window's first token
    };
    /// How a new window changes the stream's tokens: some are removed from the end, then others are appended.
    struct TokenChange {
        int droppedPreviousTokens = 0; ///< how many to remove
        std::vector<int> tokens;       ///< those to append
        std::vector<int> timestamps;   ///< their frames, here counted from the window's start
        std::vector<float> confidences;
        int encoderSequenceLength = 0; ///< number of valid frames in the encoder's output
    };
    /// Decodes a window so that its tokens continue the previous ones.
    TokenChange transcribeChunk(const StreamWindow& window, TdtDecoderState& state) const;
    /// Returns how many of a stream's tokens can be regarded as final. Pass this number to the next window as
    /// `stableTokenFloor`, so that it doesn't change them.
    int stableStreamingTokenCount(std::span<const int> tokens, std::span<const int> timestamps) const;

    std::string convertTokensToText(std::span<const int> tokens) const;
    /// Builds the result of a transcription: text, times and confidence of its tokens, without unknown ones.
    /// `startedAt` is when the processing began: seconds on the steady clock.
    ASRResult makeResult(DecodedTokens tokens, std::int64_t sampleCount, double startedAt) const;

private:
    friend struct ChunkProcessor;

    /// What is known about the tokens. It is kept when the models are released.
    struct TokenInfo {
        TokenPieces vocabulary;
        std::set<int> punctuationTokenIds{ASRConstants::punctuationTokens.begin(),
                                          ASRConstants::punctuationTokens.end()};
    };
    /// The models and the vocabulary that a call uses from beginning to end, even if others are loaded in the
    /// meantime.
    struct Loaded {
        std::shared_ptr<const AsrModels> models;
        std::shared_ptr<const TokenInfo> tokenInfo = std::make_shared<TokenInfo>();
    };
    void setModels(AsrModels models);
    Loaded loaded() const;
    /// Whether windows also get the 80 ms of sound before them (the mel context) with these models. Null
    /// means that no models are loaded.
    bool usesMelContext(const AsrModels* models) const;
    /// Throws `notInitialized` unless all models are loaded.
    Loaded requireLoaded() const;
    /// Throws `invalidAudioData` if the sound is too short.
    void requireLength(std::int64_t sampleCount) const;
    ASRResult transcribeInWindows(std::shared_ptr<const AudioSampleSource> source, double startedAt,
                                  std::optional<Language> language) const;
    Inference infer(const Loaded& loaded, const Window& window, TdtDecoderState& state,
                    TdtWindowOptions options) const;
    ASRResult makeResult(const TokenInfo& tokenInfo, DecodedTokens tokens, std::int64_t sampleCount,
                         double startedAt) const;
    /// Rounds up to whole encoder frames (80 ms), unless the result would exceed the models' input.
    static int roundedUpToFrames(std::int64_t sampleCount);

    const ASRConfig config_;
    mutable ProgressEmitter progressEmitter_;
    mutable std::mutex mutex_;
    Loaded loaded_;
    WindowHandler windowHandler_;
};

} // namespace vantor
