#include "Auralex/Audio/AudioStreamTranscriber.h"

#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Models/Constants.h"
#include "Auralex/Models/Logging.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/TextUtilities.h"
#include "Auralex/Text/TranscribeTask.h"
#include "Auralex/Text/TranscriptionUtilities.h"
#include "Platform/Tasks/Task.h"
#include "Platform/Text/Characters.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <utility>

namespace auralex {

using platform::text::characterCount;

namespace {

/// Returns whether a text that is still being decoded already repeats itself or is improbable.
bool shouldStopEarly(const TranscriptionProgress& progress, const DecodingOptions& options,
                     int compressionCheckWindow) {
    if (std::ssize(progress.tokens) > compressionCheckWindow) {
        const std::vector newest(progress.tokens.end() - compressionCheckWindow, progress.tokens.end());
        // An absent threshold counts as 0 here, so it stops every text instead of none.
        if (TextUtilities::compressionRatio(newest) > options.compressionRatioThreshold.value_or(0))
            return true;
    }
    return progress.avgLogprob && options.logProbThreshold &&
           *progress.avgLogprob < *options.logProbThreshold;
}

} // namespace

/// The transcriber's current state, and a queue of new states. Another thread takes them from the queue and
/// reports them to the caller, so that a slow callback never delays the recording.
struct AudioStreamTranscriber::LiveState {
    using Snapshot = std::shared_ptr<const State>;
    using SnapshotQueue = platform::Stream<Snapshot>;

    /// Held during a run. A stopped run may still be transcribing its last text, and the next run waits for
    /// that.
    std::mutex runMutex;
    std::mutex mutex; ///< guards everything below
    Snapshot state = std::make_shared<const State>();
    SnapshotQueue newStates; ///< those of the latest run
    int latestRunNumber = 0;
    int transcriptionNumber = 0; ///< progress of transcriptions with a lower number is ignored

    /// One run of `startStreamTranscription`, from the start of the recording to its end.
    struct Run {
        int number = 0;
        Snapshot stateBefore;
        SnapshotQueue newStates; ///< the same queue as in LiveState
    };
    /// Starts a new run. Returns nothing if one is already in progress.
    std::optional<Run> claimRun() {
        const std::lock_guard lock(mutex);
        if (state->isRecording) return std::nullopt;
        newStates = {};
        const Snapshot stateBefore = state;
        changeLocked([](State& next) { next.isRecording = true; });
        return Run{++latestRunNumber, stateBefore, newStates};
    }
    bool isActive(const Run& run) {
        const std::lock_guard lock(mutex);
        return state->isRecording && run.number == latestRunNumber;
    }

    /// Returns the number of a new transcription. From now on, progress of the previous one is ignored.
    int nextTranscriptionNumber() {
        const std::lock_guard lock(mutex);
        return ++transcriptionNumber;
    }

    Snapshot current() {
        const std::lock_guard lock(mutex);
        return state;
    }

    /// Replaces the state with a copy that `edit` has changed.
    template<class Edit>
    void change(Edit&& edit) {
        const std::lock_guard lock(mutex);
        changeLocked(edit);
    }
    /// Does the same as `change` if the caller already holds `mutex`.
    template<class Edit>
    void changeLocked(Edit&& edit) {
        auto next = std::make_shared<State>(*state);
        edit(*next);
        newStates.push(next);
        state = std::move(next);
    }

    void onProgress(const TranscriptionProgress& progress, int reportingTranscription) {
        const std::lock_guard lock(mutex);
        if (reportingTranscription != transcriptionNumber) return; // that transcription has ended
        const auto fallbacks = static_cast<int>(progress.timings.totalDecodingFallbacks);
        // If the text gets shorter, the decoder has begun another one, and the old text is kept. But if the
        // decoder reports a new fallback, it only tries the same audio again, and the old text is dropped.
        if (characterCount(progress.text) < characterCount(state->currentText)) {
            if (fallbacks == state->currentFallbacks) {
                changeLocked([](State& next) { next.unconfirmedText.push_back(next.currentText); });
            } else {
                Logging::info("Fallback occured:", fallbacks);
            }
        }
        changeLocked([&](State& next) { next.currentText = progress.text; });
        changeLocked([&](State& next) { next.currentFallbacks = fallbacks; });
    }
};

AudioStreamTranscriber::AudioStreamTranscriber(
    std::shared_ptr<AudioEncoding> audioEncoder, std::shared_ptr<FeatureExtracting> featureExtractor,
    std::shared_ptr<SegmentSeeking> segmentSeeker, std::shared_ptr<TextDecoding> textDecoder,
    std::shared_ptr<const WhisperTokenizer> tokenizer, std::shared_ptr<AudioProcessing> audioProcessor,
    const DecodingOptions& decodingOptions, const Settings& settings, StateChangeCallback stateChangeCallback)
    : audioEncoder_(std::move(audioEncoder)),
      featureExtractor_(std::move(featureExtractor)),
      segmentSeeker_(std::move(segmentSeeker)),
      textDecoder_(std::move(textDecoder)),
      tokenizer_(std::move(tokenizer)),
      audioProcessor_(std::move(audioProcessor)),
      decodingOptions_(decodingOptions),
      settings_(settings),
      stateChangeCallback_(std::move(stateChangeCallback)),
      liveState_(std::make_shared<LiveState>()) {}

void AudioStreamTranscriber::startStreamTranscription() {
    if (!audioProcessor_->requestRecordPermission()) {
        Logging::error("Microphone access was not granted.");
        return;
    }
    auto run = liveState_->claimRun();
    if (!run) return; // it is already recording
    // A run that was stopped may still be finishing its last text.
    const std::lock_guard lock(liveState_->runMutex);
    // Reports new states to the caller. Has a cancellation of its own, so that the last ones are reported
    // even if the transcription is cancelled.
    const platform::Task<> delivery(
        [callback = stateChangeCallback_, oldState = run->stateBefore, newStates = run->newStates]() mutable {
            while (auto next = newStates.next()) {
                // If several states are waiting, only the newest is reported.
                while (newStates.pendingCount() > 0) next = newStates.next();
                const LiveState::Snapshot newState = *next;
                if (callback) callback(*oldState, *newState);
                oldState = newState;
            }
        },
        platform::Cancellation());
    liveState_->change([](State& next) {
        // Positions count from the start of the new recording.
        next.lastBufferSize = 0;
        next.lastConfirmedSegmentEndSeconds = 0;
    });
    std::exception_ptr failure;
    try {
        audioProcessor_->startRecordingLive(
            settings_.inputDeviceID,
            [liveState = liveState_, weakProcessor = std::weak_ptr(audioProcessor_)](const auto&) {
                if (const auto processor = weakProcessor.lock())
                    liveState->change([energy = processor->relativeEnergy()](State& next) mutable {
                        next.bufferEnergy = std::move(energy);
                    });
            });
        Logging::info("Realtime transcription has started");
    } catch (...) {
        failure = std::current_exception();
        liveState_->change([](State& next) { next.isRecording = false; }); // so the loop below never runs
    }
    try {
        while (liveState_->isActive(*run)) {
            const bool isLost = audioProcessor_->isRecordingLost();
            transcribeCurrentBuffer(); // even after a loss, because there may be new samples from before it
            if (isLost)
                throw WhisperError(WhisperError::Case::audioProcessingFailed, "Recording was interrupted");
        }
    } catch (const std::exception& error) {
        Logging::error(std::string("Error: ") + error.what());
        if (liveState_->isActive(*run)) stopStreamTranscription();
    }
    // Needed if `stopStreamTranscription` was called before the recording had begun.
    audioProcessor_->stopRecording();
    run->newStates.finish();
    delivery.wait();
    if (failure) std::rethrow_exception(failure);
}

void AudioStreamTranscriber::stopStreamTranscription() {
    liveState_->change([](State& next) { next.isRecording = false; });
    audioProcessor_->stopRecording();
    Logging::info("Realtime transcription has ended");
}

void AudioStreamTranscriber::transcribeCurrentBuffer() {
    const auto state = liveState_->current();
    const std::size_t count = audioProcessor_->audioSampleCount();
    const auto newSamples =
        static_cast<std::int64_t>(count) - static_cast<std::int64_t>(state->lastBufferSize);
    const float newSeconds = static_cast<float>(newSamples) / Constants::sampleRate;
    const bool hasNewSecond = newSeconds > 1; // required before the next transcription
    const bool hasVoice =
        hasNewSecond &&
        (!settings_.useVAD || AudioProcessor::isVoiceDetected(audioProcessor_->relativeEnergy(), newSeconds,
                                                              settings_.silenceThreshold));
    if (!hasVoice) {
        if (hasNewSecond) Logging::debug("No voice detected, skipping transcribe");
        if (state->currentText.empty())
            liveState_->change([](State& next) { next.currentText = "Waiting for speech..."; });
        platform::sleepSeconds(0.1);
        return;
    }
    liveState_->change([&](State& next) {
        next.lastBufferSize = count;
        next.currentText.clear();
    });

    std::vector<TranscriptionSegment> segments = transcribeFrom(state->lastConfirmedSegmentEndSeconds);
    liveState_->change([&](State& next) {
        next.currentText.clear();
        next.unconfirmedText.clear();
        // The newest segments stay unconfirmed, because they may still change.
        const auto firstUnconfirmed =
            segments.end() -
            std::clamp<std::ptrdiff_t>(settings_.requiredSegmentsForConfirmation, 0, std::ssize(segments));
        if (firstUnconfirmed != segments.begin() &&
            std::prev(firstUnconfirmed)->end > next.lastConfirmedSegmentEndSeconds) {
            next.lastConfirmedSegmentEndSeconds = std::prev(firstUnconfirmed)->end;
            auto& confirmed = next.confirmedSegments;
            // Whether the same segments, as a whole, have been confirmed before.
            const bool isRepeated = std::search(confirmed.begin(), confirmed.end(), segments.begin(),
                                                firstUnconfirmed) != confirmed.end();
            if (!isRepeated) confirmed.insert(confirmed.end(), segments.begin(), firstUnconfirmed);
        }
        next.unconfirmedSegments.assign(firstUnconfirmed, segments.end());
    });
}

/// Transcribes the recording from `startSeconds` to its end. Copies only this part, because the whole
/// recording may be an hour long.
std::vector<TranscriptionSegment> AudioStreamTranscriber::transcribeFrom(float startSeconds) {
    const std::int64_t first = std::llround(startSeconds * Constants::sampleRate);
    const std::vector<float> samples = audioProcessor_->audioSamples(static_cast<std::size_t>(first));
    DecodingOptions options = decodingOptions_;
    options.clipTimestamps.clear();

    TranscribeTask task(TranscriptionTimings(), std::nullopt, audioProcessor_, audioEncoder_,
                        featureExtractor_, segmentSeeker_, textDecoder_, tokenizer_);
    const int number = liveState_->nextTranscriptionNumber();
    const auto onProgress = [liveState = liveState_, options, number,
                             checkedTokens = settings_.compressionCheckWindow](
                                const TranscriptionProgress& progress) -> std::optional<bool> {
        liveState->onProgress(progress, number);
        if (shouldStopEarly(progress, options, checkedTokens)) return false; // ends this attempt
        return std::nullopt;
    };
    const auto result = task.run(samples, options, onProgress);
    liveState_->nextTranscriptionNumber(); // so that late reports of this transcription are ignored

    std::vector<TranscriptionSegment> segments = result->segments.get();
    for (TranscriptionSegment& segment : segments)
        segment = TranscriptionUtilities::updateSegmentTimingsBySamples(std::move(segment), first);
    return segments;
}

} // namespace auralex
