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

/// Records a microphone and transcribes it at the same time. Thread-safe.
///
/// After each further second of sound, the newest part of the recording is transcribed again, so its segments
/// may still change. Older segments are confirmed, which means that they stay as they are.
class AudioStreamTranscriber {
public:
    struct State {
        bool isRecording = false;
        /// How often the current text was rejected and decoded again. Only custom decoders report this.
        int currentFallbacks = 0;
        std::size_t lastBufferSize = 0;           ///< recorded samples at the last transcription
        float lastConfirmedSegmentEndSeconds = 0; ///< newer segments may still change
        std::vector<float> bufferEnergy;          ///< loudness from 0 to 1 for every 0.1 s recorded
        std::string currentText;                  ///< the text decoded so far, or "Waiting for speech..."
        std::vector<TranscriptionSegment> confirmedSegments;
        std::vector<TranscriptionSegment> unconfirmedSegments;
        /// Earlier values of `currentText` that were replaced by a shorter text, usually that of the next
        /// window. These aren't the texts of `unconfirmedSegments`.
        std::vector<std::string> unconfirmedText;

        bool operator==(const State&) const = default;
    };
    /// Receives the changes of the state in order, on a separate thread. Changes made during a call are
    /// reported together in the next one, so `oldState` is always the `newState` of the previous call.
    using StateChangeCallback = std::function<void(const State& oldState, const State& newState)>;

    struct Settings {
        int requiredSegmentsForConfirmation = 2; ///< a segment is confirmed when this many follow it
        bool useVAD = true;                      ///< transcribe only when somebody has spoken
        float silenceThreshold = 0.3f;           ///< loudness, from 0 to 1, above which there is a voice
        /// How many of the newest tokens are checked. If they repeat themselves, decoding ends.
        int compressionCheckWindow = 60;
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
    struct LiveState;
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
    std::shared_ptr<LiveState> liveState_; ///< also used by callbacks that may outlive this object
};

} // namespace auralex
