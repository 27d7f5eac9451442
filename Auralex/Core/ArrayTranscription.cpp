#include "Auralex/Audio/AudioProcessing.h"
#include "Auralex/Audio/FeatureExtracting.h"
#include "Auralex/Audio/VADAudioChunker.h"
#include "Auralex/Core/Auralex.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/GreedyTokenSampler.h"
#include "Auralex/Text/TranscribeTask.h"
#include "Auralex/Text/TranscriptionUtilities.h"

#include <fmt/format.h>

#include <algorithm>

namespace auralex {

using platform::CancellationError;

namespace {

/// Returns a callback that makes all segments later by `offset` samples before it passes them to `reporter`.
SegmentDiscoveryCallback shifted(const SegmentDiscoveryCallback& reporter, std::int64_t offset) {
    if (!reporter) return {};
    return [reporter, offset](std::vector<TranscriptionSegment> segments) {
        for (TranscriptionSegment& segment : segments)
            segment = TranscriptionUtilities::updateSegmentTimingsBySamples(std::move(segment), offset);
        reporter(segments);
    };
}

/// Returns a callback that passes the progress to `callback`, with the index of the audio array as
/// `windowId`, so that the receiver can tell the arrays apart.
TranscriptionCallback withArrayIndex(const TranscriptionCallback& callback, std::int64_t index) {
    if (!callback) return {};
    return [callback, index](TranscriptionProgress progress) {
        progress.windowId = index;
        return callback(progress);
    };
}

Auralex::Outcomes singleFailure(const char* message) {
    const WhisperError error(WhisperError::Case::transcriptionFailed, message);
    return {{.value = {}, .failure = std::make_exception_ptr(error)}};
}

/// Raises the total to `units` if it is lower. Like all copies, `progress` shares the original's counter.
void raiseTotal(platform::Progress progress, std::int64_t units) {
    if (progress.totalUnits() < units) progress.setTotalUnits(units);
}

std::shared_ptr<const WhisperTokenizer> requiredTokenizer(const Auralex& engine) {
    auto tokenizer = engine.tokenizer();
    if (!tokenizer) throw WhisperError(WhisperError::Case::tokenizerUnavailable, "Tokenizer is unavailable");
    return tokenizer;
}

} // namespace

TranscriptionResults Auralex::transcribe(std::span<const float> audioArray,
                                         const std::optional<DecodingOptions>& decodeOptions,
                                         const TranscriptionCallback& callback,
                                         const SegmentDiscoveryCallback& segmentCallback) {
    return transcribeAtOffset(audioArray, 0, decodeOptions, callback, segmentCallback);
}

TranscriptionResults Auralex::transcribeAtOffset(std::span<const float> audioArray,
                                                 std::int64_t audioArrayOffset,
                                                 const std::optional<DecodingOptions>& decodeOptions,
                                                 const TranscriptionCallback& callback,
                                                 const SegmentDiscoveryCallback& segmentCallback) {
    TranscriptionResults results;
    if (decodeOptions && decodeOptions->chunkingStrategy == ChunkingStrategy::vad &&
        std::ssize(audioArray) > windowSamples()) {
        // Doesn't use `segmentCallback`: the segments of chunks go to the engine's own
        // `segmentDiscoveryCallback`.
        results = transcribeChunks(audioArray, audioArrayOffset, *decodeOptions, callback);
    } else {
        SegmentDiscoveryCallback reporter =
            segmentCallback ? segmentCallback : segmentDiscoveryCallback.get();
        if (audioArrayOffset > 0) reporter = shifted(reporter, audioArrayOffset);
        results = runTranscribeTask(audioArray, decodeOptions, callback, reporter);
    }
    if (decodeOptions && decodeOptions->verbose) {
        Logging::info(fmt::format("Total Transcription Results: {}", results.size()));
        for (std::size_t i = 0; i < results.size(); ++i) {
            Logging::debug(fmt::format("[Result {}]", i));
            results[i]->logSegments();
        }
    }
    return results;
}

TranscriptionResults Auralex::transcribeChunks(std::span<const float> audioArray,
                                               std::int64_t audioArrayOffset,
                                               const DecodingOptions& decodeOptions,
                                               const TranscriptionCallback& callback) {
    // The end of the audio is left out if the chunker's last cut leaves at most 1 s.
    constexpr std::int64_t maxIgnoredSamples = sampleRate;
    const std::vector<AudioChunk> chunks = VADAudioChunker(maxIgnoredSamples, voiceActivityDetector)
                                               .chunkAll(audioArray, windowSamples(), decodeOptions);
    Logging::debug(fmt::format("Found {} VAD chunks", chunks.size()));
    raiseTotal(progress(), std::ssize(chunks));

    DecodingOptions chunkOptions = decodeOptions;
    chunkOptions.clipTimestamps.clear(); // the chunker has already selected these ranges
    AudioArrays arrays;
    std::vector<std::int64_t> offsets;
    for (const AudioChunk& chunk : chunks) {
        arrays.push_back(chunk.audioSamples);
        offsets.push_back(audioArrayOffset + chunk.seekOffsetIndex);
    }
    Outcomes outcomes = transcribeWithOptions(
        arrays, std::vector<std::optional<DecodingOptions>>(chunks.size(), chunkOptions), offsets, callback);

    // Many chunks at once may have been too much for the machine, so each failed chunk is tried again on its
    // own. That won't help if the models couldn't be loaded, which leaves the state at `loading`.
    const bool hasLoadingFailed = modelState() == tensyl::ModelState::loading;
    for (std::size_t i = 0; i < outcomes.size(); ++i) {
        platform::checkCancellation();
        if (!outcomes[i].failure || hasLoadingFailed) continue;
        Outcomes retried = transcribeWithOptions({arrays[i]}, {chunkOptions}, std::vector{offsets[i]},
                                                 withArrayIndex(callback, i));
        outcomes[i] = std::move(retried.front());
    }
    platform::checkCancellation();
    // A failed chunk only leaves a gap in the text. If all chunks have failed, the first failure is thrown,
    // as an empty text would look like silence.
    if (!outcomes.empty() && std::all_of(outcomes.begin(), outcomes.end(),
                                         [](const auto& outcome) { return outcome.failure != nullptr; }))
        std::rethrow_exception(outcomes.front().failure);
    return AudioChunking::updateSeekOffsetsForResults(outcomes, chunks);
}

TranscriptionResults Auralex::runTranscribeTask(std::span<const float> audioArray,
                                                const std::optional<DecodingOptions>& decodeOptions,
                                                const TranscriptionCallback& callback,
                                                const SegmentDiscoveryCallback& segmentCallback) {
    loadModelsIfNeeded();
    const auto loadedTokenizer = requiredTokenizer(*this);
    const platform::Progress childProgress; // of this call alone
    try {
        platform::checkCancellation();
        platform::Progress whole = progress(); // of all calls that run at the same time
        raiseTotal(whole, 1);
        whole.addChild(childProgress, 1);
        const auto task = setupTranscribeTask(currentTimings(), childProgress, loadedTokenizer);
        task->segmentDiscoveryCallback = segmentCallback;
        const auto result = task->run(audioArray, decodeOptions, callback);
        if (decodeOptions && decodeOptions->verbose) result->logTimings();
        completeProgress(childProgress);
        return {result};
    } catch (const CancellationError&) {
        progress_.set(platform::Progress());
        throw;
    } catch (...) {
        completeProgress(childProgress);
        throw;
    }
}

/// Completes the progress of one transcription. A failed one counts as complete, too, because nothing more
/// will come from it. When all transcriptions are complete, the next one starts with a new progress.
void Auralex::completeProgress(platform::Progress childProgress) {
    if (!childProgress.isFinished()) {
        childProgress.setTotalUnits(1);
        childProgress.setCompletedUnits(1);
    }
    progress_.modify([](platform::Progress& current) {
        if (current.isFinished()) current = platform::Progress();
    });
}

std::unique_ptr<TranscribeTask>
Auralex::setupTranscribeTask(const TranscriptionTimings& timings, const platform::Progress& childProgress,
                             const std::shared_ptr<const WhisperTokenizer>& loadedTokenizer) {
    return std::make_unique<TranscribeTask>(timings, childProgress, audioProcessor, audioEncoder,
                                            featureExtractor, segmentSeeker, textDecoder, loadedTokenizer);
}

Auralex::Outcomes Auralex::transcribeWithOptions(
    const AudioArrays& audioArrays, const std::vector<std::optional<DecodingOptions>>& decodeOptionsArray,
    const std::optional<std::vector<std::int64_t>>& seekOffsets, const TranscriptionCallback& callback) {
    if (decodeOptionsArray.size() != audioArrays.size())
        return singleFailure("The number of audio arrays and decoding options must be balanced.");
    if (seekOffsets && seekOffsets->size() != audioArrays.size())
        return singleFailure("The number of audio arrays and seek offset indexes must be balanced.");
    int workers = 0; // means four per processor core
    for (const auto& options : decodeOptionsArray)
        if (options) workers = std::max(workers, options->concurrentWorkerCount);
    return platform::runInParallel(audioArrays.size(), workers, [&](std::size_t i) {
        SegmentDiscoveryCallback reporter = segmentDiscoveryCallback.get();
        if (seekOffsets) reporter = shifted(reporter, (*seekOffsets)[i]);
        return transcribe(audioArrays[i], decodeOptionsArray[i], withArrayIndex(callback, i), reporter);
    });
}

// Uses the same options for all arrays.
Auralex::Outcomes Auralex::transcribeWithResults(const AudioArrays& audioArrays,
                                                 const std::optional<DecodingOptions>& decodeOptions,
                                                 const TranscriptionCallback& callback) {
    return transcribeWithOptions(audioArrays, std::vector(audioArrays.size(), decodeOptions), std::nullopt,
                                 callback);
}

std::vector<std::optional<TranscriptionResults>>
Auralex::transcribe(const AudioArrays& audioArrays, const std::optional<DecodingOptions>& decodeOptions,
                    const TranscriptionCallback& callback) {
    return toOptionalArrays(transcribeWithResults(audioArrays, decodeOptions, callback));
}

Auralex::DetectedLanguage Auralex::detectLanguage(std::span<const float> audioArray) {
    loadModelsIfNeeded();
    if (!textDecoder->isModelMultilingual)
        throw WhisperError(WhisperError::Case::decodingFailed,
                           "Language detection not supported for this model");
    const auto loadedTokenizer = requiredTokenizer(*this);

    const DecodingOptions options{.verbose = Logging::isLoggingEnabled()};
    const SpecialTokens& special = loadedTokenizer->specialTokens();
    DecodingInputs inputs = textDecoder->prepareDecoderInputs({special.startOfTranscriptToken});
    const auto required = [](auto value, const char* errorMessage) {
        if (!value) throw WhisperError(WhisperError::Case::transcriptionFailed, errorMessage);
        return *value;
    };
    const auto window =
        required(audioProcessor->padOrTrim(audioArray, 0, windowSamples()), "Audio samples are nil");
    const auto mel = required(featureExtractor->logMelSpectrogram(window), "Mel output is nil");
    const auto encoded = required(audioEncoder->encodeFeatures(mel), "Encoder output is nil");
    const platform::Float16 temperature = 0; // means that the likeliest language is chosen
    GreedyTokenSampler sampler(temperature, special.endToken, options);
    try {
        DecodingResult result = textDecoder->detectLanguage(encoded, inputs, sampler, options, temperature);
        return {std::move(result.language), std::move(result.languageProbs)};
    } catch (const CancellationError&) {
        throw;
    } catch (const std::exception&) {
        throw WhisperError(WhisperError::Case::decodingFailed, "Language detection failed");
    }
}

std::int64_t Auralex::windowSamples() const {
    return featureExtractor->windowSamples().value_or(Constants::defaultWindowSamples);
}

} // namespace auralex
