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

/// Transcribes 16 kHz mono sound and times each token, using a transducer that also predicts durations.
///
///     const AsrManager recognizer({}, AsrModels::downloadAndLoad({}));
///     TdtDecoderState state(recognizer.decoderLayerCount());
///     const std::string text = recognizer.transcribe(audioFile, state).text;
///
/// Thread-safe. Calls may overlap if each has a decoder state of its own. That state belongs to the caller
/// and carries context from one stretch of sound to the next. A call keeps the models that were loaded when
/// it began.
class AsrManager {
public:
    explicit AsrManager(const ASRConfig& config = {});
    AsrManager(const ASRConfig& config, AsrModels models);

    const ASRConfig& config() const { return config_; }
    void loadModels(AsrModels models);
    /// Releases the models. Tokens can still be turned into text.
    void cleanup();
    /// Frees the array cache that all recognisers share.
    void reset();

    /// Null if no models are loaded.
    std::shared_ptr<const AsrModels> asrModels() const;
    std::shared_ptr<const TokenPieces> vocabulary() const;
    bool isAvailable() const;
    int decoderLayerCount() const; ///< for a fresh decoder state
    /// The lengths of sound that have an encoder of their own, shortest first.
    std::vector<double> encoderLadderSeconds() const;
    /// Whether the windows of a long recording need sound from before their start.
    bool melChunkContext() const;

    /// A window of a long recording. Times are seconds from the recording's start.
    struct WindowProgress {
        int index = 0;
        int windowCount = 0;
        double startSeconds = 0;
        double endSeconds = 0;
        std::string text;
        bool operator==(const WindowProgress&) const = default;
    };
    /// Called on the transcribing thread, once for each window as soon as it is decoded.
    using WindowHandler = std::function<void(const WindowProgress&)>;
    void setWindowHandler(WindowHandler handler);
    WindowHandler windowHandler() const;
    /// Progress from 0 to 1 of the running long transcription or, if there is none, of the next one.
    /// Simultaneous transcriptions share it.
    ProgressEmitter::ProgressStream transcriptionProgressStream() const;

    /// Decodes up to 15 s of sound as one window, continuing from `state`. Longer recordings are cut into
    /// windows and leave `state` alone. Throws ASRError (`notInitialized` without models, `invalidAudioData`
    /// for less than 0.3 s) and whatever the models and the conversion of the sound throw.
    ASRResult transcribe(std::vector<float> samples, TdtDecoderState& state,
                         std::optional<Language> language = {}) const;
    ASRResult transcribe(const platform::AVAudioPCMBuffer& buffer, TdtDecoderState& state,
                         std::optional<Language> language = {}) const;
    /// If streaming is enabled, a file of more than ASRConfig::streamingThreshold samples is never in memory
    /// as a whole. The file may be a pipe.
    ASRResult transcribe(const platform::Path& file, TdtDecoderState& state,
                         std::optional<Language> language = {}) const;
    /// The same, but always cuts the file into windows, whatever its length.
    ASRResult transcribeDiskBacked(const platform::Path& file, std::optional<Language> language = {}) const;

    /// How a pass declares the length of its sound. If speech decodes to nothing, another policy may help.
    struct InferenceLengthPolicy {
        bool encoderFull = false;      ///< the encoder treats padding as sound
        bool preprocessorFull = false; ///< the preprocessor treats padding as sound
        bool trimmedTail = false;      ///< the last samples are silenced and not counted
        std::string description() const;
    };
    /// Samples for one pass, zero-padded to the length that the models expect.
    struct Window {
        std::span<const float> samples;
        std::optional<int> originalLength = {};    ///< samples without the padding; default: all
        std::optional<int> actualAudioFrames = {}; ///< encoder frames with sound; calculated by default
    };
    struct Inference {
        TdtHypothesis hypothesis;
        int encoderSequenceLength = 0;
    };
    /// Runs all the networks on one window. If the European model finds nothing in clear speech, tries other
    /// length policies. Throws like `transcribe`; the arrays of `state` may have changed by then.
    Inference executeMLInferenceWithTimings(const Window& window, TdtDecoderState& state,
                                            const TdtWindowPlacement& placement = {}) const;
    /// Whether there is so much speech that an empty result must be a mistake.
    static bool shouldRecoverEmptyDecode(std::span<const float> samples, std::int64_t actualLength);
    /// Whether the result of a retry is good enough to use.
    static bool recoveryIsCredible(const TdtHypothesis& hypothesis);

    /// A window of live sound that overlaps the previous one. Frames count from the start of the stream.
    struct StreamWindow {
        std::span<const float> samples; ///< at most 15 s
        std::span<const int> previousTokens = {};
        std::optional<std::span<const int>> previousTokenTimestamps = {}; ///< their frames, if known
        int globalFrameOffset = 0;                                        ///< where the window starts
        bool isLastChunk = false;
        std::optional<Language> language = {};
        int stableTokenFloor = 0;         ///< number of previous tokens that are final
        int previousWindowTokenStart = 0; ///< index of the first token from the previous window
    };
    struct StreamChunk {
        int droppedPreviousTokens = 0; ///< how many to remove first, from the end
        std::vector<int> tokens;       ///< to append after that
        std::vector<int> timestamps;   ///< frames from the window's start
        std::vector<float> confidences;
        int encoderSequenceLength = 0;
    };
    /// Decodes a window so that its tokens continue the previous ones.
    StreamChunk transcribeChunk(const StreamWindow& window, TdtDecoderState& state) const;
    /// How many of a window's tokens the next one can't change.
    int stableStreamingTokenCount(std::span<const int> tokens, std::span<const int> timestamps) const;

    std::string convertTokensToText(std::span<const int> tokens) const;
    /// Builds the result of a transcription: text, times and confidence of its tokens, without unknown ones.
    /// `startSeconds` is when the processing began, on the steady clock.
    ASRResult makeResult(DecodedTokens tokens, std::int64_t sampleCount, double startSeconds) const;

private:
    friend struct ChunkProcessor;

    /// Kept when the models are released.
    struct Text {
        TokenPieces vocabulary;
        std::set<int> punctuationTokenIds{ASRConstants::punctuationTokens.begin(),
                                          ASRConstants::punctuationTokens.end()};
    };
    /// A snapshot that a call uses from beginning to end.
    struct Loaded {
        std::shared_ptr<const AsrModels> models;
        std::shared_ptr<const Text> text = std::make_shared<Text>();
    };
    void setModels(AsrModels models);
    Loaded loaded() const;
    bool melChunkContext(const AsrModels* models) const;
    /// Throws `notInitialized` unless all models are loaded.
    Loaded requireLoaded() const;
    void requireLength(std::int64_t sampleCount) const;
    ASRResult transcribeLong(std::shared_ptr<const AudioSampleSource> source, double startSeconds,
                             std::optional<Language> language) const;
    Inference infer(const Loaded& loaded, const Window& window, TdtDecoderState& state,
                    TdtWindowPlacement placement) const;
    ASRResult makeResult(const Text& text, DecodedTokens tokens, std::int64_t sampleCount,
                         double startSeconds) const;

    const ASRConfig config_;
    mutable ProgressEmitter progressEmitter_;
    mutable std::mutex mutex_;
    Loaded loaded_;
    WindowHandler windowHandler_;
};

} // namespace vantor
