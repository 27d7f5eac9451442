#pragma once

#include "Auralex/Audio/AudioProcessing.h"
#include "Auralex/Models/DecodingOptions.h"
#include "Auralex/Models/TranscriptionResult.h"

#include <cstddef>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace auralex {

class AudioEncoding;
class FeatureExtracting;
class SegmentSeeking;
class TextDecoding;
class WhisperTokenizer;

/// Records a microphone and transcribes it at the same time. After each further second of sound, it
/// transcribes again what isn't confirmed yet: the newest segments may still change, older ones are
/// confirmed. Thread-safe.
class AudioStreamTranscriber {
public:
    struct State {
        bool isRecording = false;
        int currentFallbacks = 0;       ///< of the text that is being decoded
        std::size_t lastBufferSize = 0; ///< number of samples at the last transcription
        float lastConfirmedSegmentEndSeconds = 0;
        std::vector<float> bufferEnergy; ///< relative, one for every 0.1 s recorded
        std::string currentText;         ///< the text decoded so far, or "Waiting for speech..."
        std::vector<TranscriptionSegment> confirmedSegments;
        std::vector<TranscriptionSegment> unconfirmedSegments;
        std::vector<std::string> unconfirmedText; ///< what `currentText` was before it became shorter

        bool operator==(const State&) const = default;
    };
    /// Called with changes, in order, on a thread of its own. Skips the changes that happen during a call,
    /// and continues with the newest state. `oldState` is the previous call's `newState`.
    using StateChangeCallback = std::function<void(const State& oldState, const State& newState)>;

    struct Settings {
        int requiredSegmentsForConfirmation = 2; ///< how many of the newest segments stay unconfirmed
        bool useVAD = true;                      ///< transcribe only when somebody has spoken
        float silenceThreshold = 0.3f;           ///< relative energy above which there is a voice
        int compressionCheckWindow = 60; ///< decoding stops if this many newest tokens repeat themselves
        std::optional<AudioProcessing::DeviceId> inputDeviceID;
    };

    AudioStreamTranscriber(std::shared_ptr<AudioEncoding> audioEncoder,
                           std::shared_ptr<FeatureExtracting> featureExtractor,
                           std::shared_ptr<SegmentSeeking> segmentSeeker,
                           std::shared_ptr<TextDecoding> textDecoder,
                           std::shared_ptr<const WhisperTokenizer> tokenizer,
                           std::shared_ptr<AudioProcessing> audioProcessor,
                           const DecodingOptions& decodingOptions, const Settings& settings,
                           StateChangeCallback stateChangeCallback = {});

    /// Records and transcribes until it is stopped. Returns at once if it is already running, or if the user
    /// doesn't allow recording. Throws if the recording can't start; a later failure is logged and ends it.
    void startStreamTranscription();
    /// Ends the recording. A transcription in progress is still finished.
    void stopStreamTranscription();

private:
    struct Shared;
    void transcribeCurrentBuffer();
    std::vector<TranscriptionSegment> transcribeFrom(float startSeconds);

    std::shared_ptr<AudioEncoding> audioEncoder_;
    std::shared_ptr<FeatureExtracting> featureExtractor_;
    std::shared_ptr<SegmentSeeking> segmentSeeker_;
    std::shared_ptr<TextDecoding> textDecoder_;
    std::shared_ptr<const WhisperTokenizer> tokenizer_;
    std::shared_ptr<AudioProcessing> audioProcessor_;
    DecodingOptions decodingOptions_;
    Settings settings_;
    StateChangeCallback stateChangeCallback_;
    std::shared_ptr<Shared> shared_; ///< shared with callbacks that may outlive this
};

} // namespace auralex
