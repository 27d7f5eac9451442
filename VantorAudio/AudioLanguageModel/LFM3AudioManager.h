#pragma once

#include "VantorAudio/AudioLanguageModel/LFM3AudioCoreMLEncoder.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioModels.h"

#include <cstdint>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vantor {

struct LFM3AudioTranscription {
    std::string text;
    double audioDuration = 0;  ///< seconds
    double processingTime = 0; ///< seconds, without waiting for other operations
    int tokenCount = 0;

    /// Returns how many times faster than real time the transcription was.
    double rtfx() const { return processingTime > 0 ? audioDuration / processingTime : 0; }
};

/// Transcribes 16 kHz mono audio with a language model: whole recordings, or one live session at a time.
///
///     LFM3AudioManager recognizer = LFM3AudioManager::downloadAndLoad();
///     const std::string text = recognizer.transcribe(audioFile, "French").text;
///
/// Thread-safe; recordings and steps of the live session run one at a time, in order of arrival. Throws
/// LFM3AudioError, MLModelError and CancellationError.
class LFM3AudioManager {
public:
    explicit LFM3AudioManager(const LFM3AudioModels& models);
    /// Downloads missing models, and loads them. Throws like LFM3AudioModels.
    static LFM3AudioManager downloadAndLoad(const LFM3AudioOptions& options = {},
                                            const ProgressHandler& progressHandler = {}) {
        return LFM3AudioManager(LFM3AudioModels::downloadAndLoad(options, progressHandler));
    }

    LFM3AudioBackend backend() const { return backend_; }
    /// Returns whether the loaded models can also speak. So far, none can: speech output isn't supported.
    bool includesSpeech() const { return includesSpeech_; }

    /// Transcribes a recording. `language` is an English name such as "French". Throws if there is a live
    /// session.
    LFM3AudioTranscription transcribe(std::span<const float> samples,
                                      const std::optional<std::string>& language = {});
    /// Transcribes a file of any audio format. Also throws like AudioConverter.
    LFM3AudioTranscription transcribe(const platform::Path& file,
                                      const std::optional<std::string>& language = {});

    /// Starts a live session. If a recording is being transcribed, that continues, and the session's audio
    /// waits for it. The first start takes longer, because it loads a network.
    void startLiveTranscription();
    /// Ends the live session without a result.
    void cancelLiveTranscription();
    /// Adds audio, and returns the transcript so far. If it fails, the session continues without this audio.
    std::string appendLiveAudio(std::span<const float> samples);
    /// Ends the session, even if it fails, and returns its whole transcript.
    std::string finishLiveTranscription();
    /// Returns the transcript so far; empty without a session.
    std::string liveTranscript() const;

private:
    struct LiveState {
        std::int64_t session; ///< unique number of the session
        LFM3AudioMelStream melStream;
        LFM3AudioEncoderPlanner planner{LFM3AudioCoreMLEncoder::liveTokensPerCall};
        LFM3AudioMelBuffer melBuffer = {};         ///< frames that don't fill a chunk yet
        std::vector<std::int32_t> pendingIds = {}; ///< tokens that the model gets before the next audio
        int chunks = 0;                            ///< number of chunks processed so far
        std::vector<std::int32_t> tokens = {};     ///< the transcript
    };

    /// Returns the tokens for a recording, or for a piece of a long one.
    std::vector<std::int32_t> transcribeSegment(std::span<const float> samples,
                                                const std::optional<std::string>& language);
    /// Transcribes the next chunk of a live session, and adds its tokens to `state`.
    void transcribeLiveChunk(const LFM3AudioMelBuffer& mel, bool isFinal, LiveState& state);
    std::int32_t nextToken(const LFM3AudioRows& rows, std::span<const std::int32_t> suppress);
    void requireNoSession() const;
    /// Returns the number of the live session, or 0 if there is none.
    std::int64_t currentSession() const;
    /// Returns a copy of the session's state. Throws LFM3AudioError `noLiveSession` if the session is over.
    LiveState liveState(std::int64_t session) const;
    /// Replaces the session's state and returns the old one. Without `newState`, ends the session. Throws
    /// like `liveState`.
    LiveState replaceLiveState(std::int64_t session, std::optional<LiveState> newState);
    void endSession(std::int64_t session);
    std::string textOf(std::span<const std::int32_t> tokens) const;

    const LFM3AudioBackend backend_;
    const bool includesSpeech_; ///< whether the models can also speak
    LFM3AudioCoreMLBackbone languageModel_;

    platform::OperationGate gate_; ///< guards the members of this block
    LFM3AudioTokenizer tokenizer_;
    LFM3AudioCoreMLEncoder encoder_;
    LFM3AudioLogMel mel_;
    const std::vector<std::int32_t> livePrompt_;

    mutable std::mutex mutex_; ///< guards the members below
    std::optional<LiveState> live_;
    std::int64_t lastSession_ = 0;
};

} // namespace vantor
