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

/// Judges a text that is still being decoded. Returns false, which stops the decoder, if the text repeats
/// itself or is improbable. Otherwise returns nothing, and the decoder continues.
std::optional<bool> shouldStopEarly(const TranscriptionProgress& progress, const DecodingOptions& options,
                                    int compressionCheckWindow) {
    if (std::ssize(progress.tokens) > compressionCheckWindow) {
        const std::vector newest(progress.tokens.end() - compressionCheckWindow, progress.tokens.end());
        if (TextUtilities::compressionRatio(newest) > options.compressionRatioThreshold.value_or(0))
            return false;
    }
    if (progress.avgLogprob && options.logProbThreshold && *progress.avgLogprob < *options.logProbThreshold)
        return false;
    return std::nullopt;
}

} // namespace

/// The transcriber's state, and a queue of its changes. Another thread takes them from the queue and reports
/// them to the caller, so that a slow callback never delays the recording.
struct AudioStreamTranscriber::Shared {
    using Snapshot = std::shared_ptr<const State>;
    using Changes = platform::Stream<Snapshot>;

    /// Held during a run. The next run waits until this one has finished its last text.
    std::mutex running;
    std::mutex mutex; ///< guards everything below
    Snapshot state = std::make_shared<const State>();
    Changes changes;
    int run = 0; ///< number of the latest run
    /// Number of the current transcription. Progress of earlier ones is ignored.
    int transcription = 0;

    /// One run of `startStreamTranscription`, from the start of the recording to its end.
    struct Run {
        int number = 0;
        Snapshot before; ///< the state before the run
        Changes changes;
    };
    /// Starts a new run. Returns nothing if one is already in progress.
    std::optional<Run> claimRun() {
        const std::lock_guard lock(mutex);
        if (state->isRecording) return std::nullopt;
        changes = {};
        const Snapshot before = state;
        changeLocked([](State& next) { next.isRecording = true; });
        return Run{++run, before, changes};
    }
    bool isActive(const Run& givenRun) {
        const std::lock_guard lock(mutex);
        return state->isRecording && run == givenRun.number;
    }

    /// Starts to count a new transcription, and returns its number.
    int nextTranscription() {
        const std::lock_guard lock(mutex);
        return ++transcription;
    }

    Snapshot current() {
        const std::lock_guard lock(mutex);
        return state;
    }

    template<class Change>
    void change(Change&& assign) {
        const std::lock_guard lock(mutex);
        changeLocked(assign);
    }

    /// Changes the state while `mutex` is held: makes a changed copy the current state.
    template<class Change>
    void changeLocked(Change&& assign) {
        auto next = std::make_shared<State>(*state);
        assign(*next);
        changes.push(next);
        state = std::move(next);
    }

    void onProgress(const TranscriptionProgress& progress, int reportedTranscription) {
        const std::lock_guard lock(mutex);
        if (reportedTranscription != transcription) return; // that transcription has ended
        const auto fallbacks = static_cast<int>(progress.timings.totalDecodingFallbacks);
        // A shorter text means that the decoder has started on another one. The old text is kept, unless the
        // decoder reports that it only tries again.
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
      shared_(std::make_shared<Shared>()) {}

void AudioStreamTranscriber::startStreamTranscription() {
    if (!audioProcessor_->requestRecordPermission()) {
        Logging::error("Microphone access was not granted.");
        return;
    }
    auto run = shared_->claimRun();
    if (!run) return;
    const std::lock_guard running(shared_->running);
    // Reports the changes to the caller. Has a cancellation of its own, so that the last changes are reported
    // even if the transcription is cancelled.
    const platform::Task<> delivery(
        [callback = stateChangeCallback_, known = run->before, changes = run->changes]() mutable {
            while (auto newest = changes.next()) {
                // Several waiting changes are reported as one.
                while (changes.pendingCount() > 0) newest = changes.next();
                if (callback) callback(*known, **newest);
                known = *newest;
            }
        },
        platform::Cancellation());
    shared_->change([](State& next) {
        // Positions count from the start of the new recording.
        next.lastBufferSize = 0;
        next.lastConfirmedSegmentEndSeconds = 0;
    });
    std::exception_ptr failure;
    try {
        audioProcessor_->startRecordingLive(
            settings_.inputDeviceID,
            [shared = shared_, processor = std::weak_ptr(audioProcessor_)](const auto&) {
                if (const auto recording = processor.lock())
                    shared->change([energy = recording->relativeEnergy()](State& next) mutable {
                        next.bufferEnergy = std::move(energy);
                    });
            });
        Logging::info("Realtime transcription has started");
    } catch (...) {
        failure = std::current_exception();
        shared_->change([](State& next) { next.isRecording = false; });
    }
    try {
        while (shared_->isActive(*run)) {
            const bool isLost = audioProcessor_->isRecordingLost();
            // After a loss, this transcribes the last samples.
            transcribeCurrentBuffer();
            if (isLost)
                throw WhisperError(WhisperError::Case::audioProcessingFailed, "The recording has broken off");
        }
    } catch (const std::exception& error) {
        Logging::error(std::string("Error: ") + error.what());
        if (shared_->isActive(*run)) stopStreamTranscription();
    }
    // Needed if `stopStreamTranscription` was called before the recording had begun.
    audioProcessor_->stopRecording();
    run->changes.finish();
    delivery.wait();
    if (failure) std::rethrow_exception(failure);
}

void AudioStreamTranscriber::stopStreamTranscription() {
    shared_->change([](State& next) { next.isRecording = false; });
    audioProcessor_->stopRecording();
    Logging::info("Realtime transcription has ended");
}

void AudioStreamTranscriber::transcribeCurrentBuffer() {
    const auto state = shared_->current();
    const std::size_t count = audioProcessor_->audioSampleCount();
    const auto newSamples =
        static_cast<std::int64_t>(count) - static_cast<std::int64_t>(state->lastBufferSize);
    const float newSeconds = static_cast<float>(newSamples) / Constants::sampleRate;
    // There must be another second of sound before the next transcription.
    const bool isEnough = newSeconds > 1;
    const bool hasVoice =
        isEnough &&
        (!settings_.useVAD || AudioProcessor::isVoiceDetected(audioProcessor_->relativeEnergy(), newSeconds,
                                                              settings_.silenceThreshold));
    if (!hasVoice) {
        if (isEnough) Logging::debug("No voice detected, skipping transcribe");
        if (state->currentText.empty())
            shared_->change([](State& next) { next.currentText = "Waiting for speech..."; });
        platform::sleepSeconds(0.1);
        return;
    }
    shared_->change([&](State& next) {
        next.lastBufferSize = count;
        next.currentText.clear();
    });

    std::vector<TranscriptionSegment> segments = transcribeFrom(state->lastConfirmedSegmentEndSeconds);
    shared_->change([&](State& next) {
        next.currentText.clear();
        next.unconfirmedText.clear();
        // The newest segments stay unconfirmed, because they may still change.
        const auto unconfirmed =
            segments.end() -
            std::clamp<std::ptrdiff_t>(settings_.requiredSegmentsForConfirmation, 0, std::ssize(segments));
        if (unconfirmed != segments.begin() &&
            std::prev(unconfirmed)->end > next.lastConfirmedSegmentEndSeconds) {
            next.lastConfirmedSegmentEndSeconds = std::prev(unconfirmed)->end;
            // Nothing is added that has been confirmed before.
            auto& confirmed = next.confirmedSegments;
            if (std::search(confirmed.begin(), confirmed.end(), segments.begin(), unconfirmed) ==
                confirmed.end())
                confirmed.insert(confirmed.end(), segments.begin(), unconfirmed);
        }
        next.unconfirmedSegments.assign(unconfirmed, segments.end());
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
    const int number = shared_->nextTranscription();
    const auto result =
        task.run(samples, options,
                 [shared = shared_, options, number,
                  window = settings_.compressionCheckWindow](const TranscriptionProgress& progress) {
                     shared->onProgress(progress, number);
                     return shouldStopEarly(progress, options, window);
                 });
    // From now on, `onProgress` ignores late reports of this transcription.
    shared_->nextTranscription();

    std::vector<TranscriptionSegment> segments = result->segments.get();
    for (TranscriptionSegment& segment : segments)
        segment = TranscriptionUtilities::updateSegmentTimingsBySamples(std::move(segment), first);
    return segments;
}

} // namespace auralex
