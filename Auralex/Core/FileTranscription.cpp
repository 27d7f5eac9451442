#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Core/Auralex.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/TranscriptionUtilities.h"

#include <algorithm>

namespace auralex {

TranscriptionResults Auralex::transcribeFile(const platform::Path& audioPath,
                                             const std::optional<AudioInputOptions>& inputOptions,
                                             const std::optional<DecodingOptions>& decodeOptions,
                                             const TranscriptionCallback& callback) {
    const AudioInputOptions input = inputOptions.value_or(audioInputOptions);
    const double start = absoluteTime();
    // Stores the time since the start as the loading time. If the file is read in pieces, this includes the
    // transcription, because both happen at once.
    const auto recordLoadingTime = [&](const char* what, const char* memoryLabel) {
        const double seconds = absoluteTime() - start;
        currentTimings_.modify([&](TranscriptionTimings& timings) { timings.audioLoading = seconds; });
        Logging::debug(what, seconds);
        Logging::logCurrentMemoryUsage(memoryLabel);
    };

    // An Outcome stores a result or an exception. Here, it delays an exception until the time or the state
    // has been reported. Then `get` throws it.
    if (const auto* incremental = std::get_if<AudioInputOptions::Incremental>(&input.audioLoadingMode)) {
        const auto outcome = Outcome<TranscriptionResults>::of([&] {
            return transcribeIncrementally(audioPath, input.channelMode, *incremental, decodeOptions,
                                           callback, /*emitStateCallbacks=*/true);
        });
        recordLoadingTime("Audio streaming and transcription time:", "Audio Streaming");
        return outcome.get();
    }
    report(TranscriptionState::convertingAudio);
    const auto samples = Outcome<std::vector<float>>::of(
        [&] { return AudioProcessor::loadAudioAsFloatArray(audioPath, input.channelMode); });
    recordLoadingTime("Audio loading and convert time:", "Audio Loading and Convert");
    if (samples.failure) std::rethrow_exception(samples.failure);
    report(TranscriptionState::transcribing);
    const auto outcome =
        Outcome<TranscriptionResults>::of([&] { return transcribe(samples.value, decodeOptions, callback); });
    report(TranscriptionState::finished);
    return outcome.get();
}

/// Transcribes a file in chunks, while the rest of it is still being read. Adds each chunk's position in the
/// file to the times in its results.
TranscriptionResults Auralex::transcribeIncrementally(const platform::Path& audioPath,
                                                      const AudioInputOptions::ChannelMode& channelMode,
                                                      const AudioInputOptions::Incremental& loading,
                                                      const std::optional<DecodingOptions>& decodeOptions,
                                                      const TranscriptionCallback& callback,
                                                      bool emitStateCallbacks) {
    auto stream = AudioProcessor::loadFileIncrementally(audioPath, channelMode, loading.chunkDurationSeconds,
                                                        loading.maxBufferedChunks, windowSamples(),
                                                        voiceActivityDetector);
    // In this message, "AudioLoadingMode.incremental" means AudioInputOptions::Incremental, and ".fullFile"
    // means AudioInputOptions::FullFile.
    if (decodeOptions && !decodeOptions->clipTimestamps.empty())
        throw WhisperError(
            WhisperError::Case::transcriptionFailed,
            "clipTimestamps is not supported with AudioLoadingMode.incremental. Use .fullFile, or "
            "transcribe the desired range as a separate call.");
    if (emitStateCallbacks) report(TranscriptionState::transcribing);
    const auto outcome = Outcome<TranscriptionResults>::of([&] {
        TranscriptionResults results;
        while (const auto chunk = stream.next()) {
            const std::int64_t offset = chunk->audioChunk.seekOffsetIndex;
            const auto chunkOutcome = Outcome<TranscriptionResults>::of([&] {
                return transcribeAtOffset(chunk->audioChunk.audioSamples, offset, decodeOptions, callback);
            });
            chunk->completionSignal(); // even after a failure, so that the next chunk can be delivered
            for (const auto& result : chunkOutcome.get()) {
                result->segments.modify([&](std::vector<TranscriptionSegment>& segments) {
                    for (TranscriptionSegment& segment : segments)
                        segment =
                            TranscriptionUtilities::updateSegmentTimingsBySamples(std::move(segment), offset);
                });
                result->seekTime.modify([&](std::optional<float>& seekTime) {
                    seekTime = static_cast<float>(offset) / sampleRate + seekTime.value_or(0);
                });
                results.push_back(result);
            }
        }
        std::stable_sort(results.begin(), results.end(), [](const auto& a, const auto& b) {
            return a->seekTime.get().value_or(0) < b->seekTime.get().value_or(0);
        });
        return results;
    });
    if (emitStateCallbacks) report(TranscriptionState::finished);
    return outcome.get();
}

Auralex::Outcomes Auralex::transcribeFilesWithOutcomes(const std::vector<platform::Path>& audioPaths,
                                                       const std::optional<AudioInputOptions>& inputOptions,
                                                       const std::optional<DecodingOptions>& decodeOptions,
                                                       const TranscriptionCallback& callback) {
    const AudioInputOptions input = inputOptions.value_or(audioInputOptions);
    const double start = absoluteTime();
    // Stores the time since the start in a field of the timings, and logs it.
    const auto recordDuration = [&](const char* what, double TranscriptionTimings::*time) {
        const double seconds = absoluteTime() - start;
        currentTimings_.modify([&](TranscriptionTimings& timings) { timings.*time = seconds; });
        Logging::debug(what, seconds);
    };

    Outcomes outcomes;
    if (const auto* incremental = std::get_if<AudioInputOptions::Incremental>(&input.audioLoadingMode)) {
        report(TranscriptionState::transcribing);
        // 0 means four workers per processor core.
        const int workers = decodeOptions ? std::max(decodeOptions->concurrentWorkerCount, 0) : 0;
        outcomes = platform::runInParallel(audioPaths.size(), workers, [&](std::size_t i) {
            return transcribeIncrementally(audioPaths[i], input.channelMode, *incremental, decodeOptions,
                                           callback, /*emitStateCallbacks=*/false);
        });
        recordDuration("Total Audio Streaming and Transcription Time:",
                       &TranscriptionTimings::audioProcessing);
    } else {
        report(TranscriptionState::convertingAudio);
        const auto loaded = AudioProcessor::loadAudio(audioPaths, input.channelMode);
        recordDuration("Total Audio Loading and Converting Time:", &TranscriptionTimings::audioLoading);
        report(TranscriptionState::transcribing);
        AudioArrays arrays;
        for (const auto& samples : loaded)
            if (!samples.failure) arrays.push_back(samples.value);
        auto transcribed = transcribeWithResults(arrays, decodeOptions, callback);
        // Files that couldn't be loaded weren't transcribed. Their failures are put in their places.
        auto nextTranscribed = transcribed.begin();
        for (const auto& samples : loaded) {
            if (samples.failure)
                outcomes.push_back({.value = {}, .failure = samples.failure});
            else
                outcomes.push_back(std::move(*nextTranscribed++));
        }
    }
    report(TranscriptionState::finished);
    return outcomes;
}

std::vector<std::optional<TranscriptionResults>> Auralex::transcribeFiles(
    const std::vector<platform::Path>& audioPaths, const std::optional<AudioInputOptions>& inputOptions,
    const std::optional<DecodingOptions>& decodeOptions, const TranscriptionCallback& callback) {
    return toOptionalArrays(transcribeFilesWithOutcomes(audioPaths, inputOptions, decodeOptions, callback));
}

Auralex::DetectedLanguage Auralex::detectLanguageOfFile(const platform::Path& audioPath) {
    constexpr double startTime = 0, endTime = 30; // the part that is examined, in seconds
    return detectLanguage(AudioProcessor::loadAudioAsFloatArray(audioPath, AudioInputOptions::SumChannels(),
                                                                startTime, endTime));
}

void Auralex::report(TranscriptionState state) const {
    if (const auto callback = transcriptionStateCallback.get()) callback(state);
}

} // namespace auralex
