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

/// Turns 16 kHz mono sound into text with the time of each token, by a transducer that predicts durations.
///
///     const AsrManager recognizer({}, AsrModels::downloadAndLoad({}));
///     TdtDecoderState state(recognizer.decoderLayerCount());
///     const std::string text = recognizer.transcribe(audioFile, state).text;
///
/// Any thread, any number of calls at once, each with a decoder state of its own: it belongs to the caller
/// and carries what one stretch of sound tells about the next. A call goes on with the models that were there
/// when it began.
class AsrManager {
public:
    explicit AsrManager(const ASRConfig& config = {});
    AsrManager(const ASRConfig& config, AsrModels models);

    const ASRConfig& config() const { return config_; }
    void loadModels(AsrModels models);
    /// Lets go of the models; tokens can still be turned into text.
    void cleanup();
    /// Frees the arrays that all recognisers keep for later.
    void reset();

    /// Null without models.
    std::shared_ptr<const AsrModels> asrModels() const;
    std::shared_ptr<const TokenPieces> vocabulary() const;
    bool isAvailable() const;
    int decoderLayerCount() const; ///< for a fresh decoder state
    /// The lengths of sound for which there is an encoder, the shortest first.
    std::vector<double> encoderLadderSeconds() const;
    /// Whether the windows of a long recording need sound from before their start.
    bool melChunkContext() const;

    /// A window of a long recording. Times are seconds of the recording.
    struct WindowProgress {
        int index = 0;
        int windowCount = 0;
        double startSeconds = 0;
        double endSeconds = 0;
        std::string text;
        bool operator==(const WindowProgress&) const = default;
    };
    /// Called from any thread, once for each window as soon as it is decoded.
    using WindowHandler = std::function<void(const WindowProgress&)>;
    void setWindowHandler(WindowHandler handler);
    WindowHandler windowHandler() const;
    /// Fractions of the long transcription that runs, or else of the next one. Two at once share it.
    ProgressEmitter::ProgressStream transcriptionProgressStream() const;

    /// Up to 15 s of sound are one window, decoded from `state` on. Longer recordings are cut into windows,
    /// and leave `state` alone. Throws ASRError, `notInitialized` without models and `invalidAudioData` for
    /// less than 0.3 s, and what the models and the sound's conversion throw.
    ASRResult transcribe(std::vector<float> samples, TdtDecoderState& state,
                         std::optional<Language> language = {}) const;
    ASRResult transcribe(const platform::AVAudioPCMBuffer& buffer, TdtDecoderState& state,
                         std::optional<Language> language = {}) const;
    /// A file of more than ASRConfig::streamingThreshold samples is never in memory as a whole. It may be a
    /// pipe.
    ASRResult transcribe(const platform::Path& file, TdtDecoderState& state,
                         std::optional<Language> language = {}) const;
    /// Cuts a file of any length into windows.
    ASRResult transcribeDiskBacked(const platform::Path& file, std::optional<Language> language = {}) const;

    /// How a pass declares the length of its sound. Where speech decodes to nothing, other ways may help.
    struct InferenceLengthPolicy {
        bool encoderFull = false;      ///< all features count
        bool preprocessorFull = false; ///< all samples count
        bool trimmedTail = false;      ///< the last samples are silenced, and don't count
        std::string description() const;
    };
    /// Samples for one pass, filled up with zeros to the length that the models take.
    struct Window {
        std::span<const float> samples;
        std::optional<int> originalLength = {};    ///< samples of sound; all by default
        std::optional<int> actualAudioFrames = {}; ///< frames of sound; by default worked out
    };
    struct Inference {
        TdtHypothesis hypothesis;
        int encoderSequenceLength = 0;
    };
    /// Takes one window through all the networks. The European model tries again when clear speech decodes to
    /// nothing. Throws like `transcribe`; then the arrays of `state` may have moved on.
    Inference executeMLInferenceWithTimings(const Window& window, TdtDecoderState& state,
                                            const TdtWindowPlacement& placement = {}) const;
    /// Whether there is so much speech that nothing must be a mistake.
    static bool shouldRecoverEmptyDecode(std::span<const float> samples, std::int64_t actualLength);
    /// Whether what another way found may stand.
    static bool recoveryIsCredible(const TdtHypothesis& hypothesis);

    /// A window of live sound, which overlaps what was heard before. Frames count from the stream's start.
    struct StreamWindow {
        std::span<const float> samples; ///< at most 15 s
        std::span<const int> previousTokens = {};
        std::optional<std::span<const int>> previousTokenTimestamps = {}; ///< their frames, if known
        int globalFrameOffset = 0;                                        ///< of the window's first sample
        bool isLastChunk = false;
        std::optional<Language> language = {};
        int stableTokenFloor = 0;         ///< previous tokens that can't be taken back
        int previousWindowTokenStart = 0; ///< the first one that the last window brought
    };
    struct StreamChunk {
        int droppedPreviousTokens = 0; ///< to be taken back first, from the end
        std::vector<int> tokens;       ///< to be appended then
        std::vector<int> timestamps;   ///< frames from the window's start
        std::vector<float> confidences;
        int encoderSequenceLength = 0;
    };
    /// Decodes a window so that its tokens continue the previous ones.
    StreamChunk transcribeChunk(const StreamWindow& window, TdtDecoderState& state) const;
    /// How many of a window's tokens the next one can't change.
    int stableStreamingTokenCount(std::span<const int> tokens, std::span<const int> timestamps) const;

    std::string convertTokensToText(std::span<const int> tokens) const;
    /// What a transcription gives: text, times and confidence of its tokens, without unknown ones. The
    /// processing began at `startSeconds` of the steady clock.
    ASRResult makeResult(DecodedTokens tokens, std::int64_t sampleCount, double startSeconds) const;

private:
    friend struct ChunkProcessor;

    /// What stays when the models go.
    struct Text {
        TokenPieces vocabulary;
        std::set<int> punctuationTokenIds{ASRConstants::punctuationTokens.begin(),
                                          ASRConstants::punctuationTokens.end()};
    };
    /// What a call works with from beginning to end.
    struct Loaded {
        std::shared_ptr<const AsrModels> models;
        std::shared_ptr<const Text> text = std::make_shared<Text>();
    };
    void setModels(AsrModels models);
    Loaded loaded() const;
    bool melChunkContext(const AsrModels* models) const;
    /// Throws `notInitialized` unless all models are there.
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
