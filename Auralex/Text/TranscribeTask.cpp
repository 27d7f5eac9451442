#include "Auralex/Text/TranscribeTask.h"

#include "Auralex/Audio/AudioProcessor.h"
#include "Auralex/Models/Constants.h"
#include "Auralex/Models/Logging.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/GreedyTokenSampler.h"
#include "Auralex/Text/TextUtilities.h"
#include "Auralex/Text/TranscriptionUtilities.h"
#include "Platform/System/Date.h"
#include "Platform/System/Host.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Tasks/Stream.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <fmt/format.h>
#include <utility>
#include <variant>

namespace auralex {

using platform::Float16;

namespace {

constexpr auto sampleRate = static_cast<float>(Constants::sampleRate);

/// Converts seconds to samples; 0 for an invalid duration.
std::int64_t samplesIn(float seconds) {
    return std::max<std::int64_t>(platform::numbers::truncated(seconds * sampleRate).value_or(0), 0);
}

void addTime(double& counter, double since) { counter += absoluteTime() - since; }

template<class T>
T required(std::optional<T> output, const char* failure) {
    if (!output) throw WhisperError(WhisperError::Case::transcriptionFailed, failure);
    return std::move(*output);
}

/// Returns the alignment weights of only the first `samples` of a window. Their last dimension is time, in
/// steps of 0.02 s.
platform::MLMultiArray weightsBefore(const platform::MLMultiArray& weights, std::int64_t samples) {
    auto shape = weights.shape();
    shape.back() =
        std::clamp<std::int64_t>(samples / samplesIn(Constants::secondsPerTimeToken), 1, shape.back());
    return platform::MLMultiArray(weights.memory(), shape, weights.dataType(), weights.strides());
}

/// Limits all times to the end of the audio.
void clampTimes(float endSeconds, std::vector<TranscriptionSegment>& segments) {
    const auto shorten = [&](auto& part) {
        part.start = std::min(part.start, endSeconds);
        part.end = std::min(part.end, endSeconds);
    };
    for (TranscriptionSegment& segment : segments) {
        shorten(segment);
        if (segment.words)
            for (WordTiming& word : *segment.words) shorten(word);
    }
}

/// Limits how many windows are processed by the neural networks at once. Each window already uses several
/// cores, so more windows wouldn't be faster, but need more memory. The constructor waits for a free slot.
class NeuralNetworkSlot {
public:
    NeuralNetworkSlot() { freeSlots().next(); }
    NeuralNetworkSlot(const NeuralNetworkSlot&) = delete;
    ~NeuralNetworkSlot() { freeSlots().push({}); }

private:
    static platform::Stream<std::monostate>& freeSlots() {
        // Never destroyed, because tasks may outlive `main`.
        static auto* const slots = [] {
            auto* const all = new platform::Stream<std::monostate>;
            for (int i = 0; i < std::max(platform::host::cores() / 2, 1); ++i) all->push({});
            return all;
        }();
        return *slots;
    }
};

/// Returns the temperatures for successive attempts to decode a window, such as 0, 0.2 and 0.4. Each step of
/// the calculation is rounded to half precision, which samplers use for temperatures.
std::vector<Float16> temperatures(const DecodingOptions& options) {
    const auto first = static_cast<Float16>(options.temperature);
    const auto increment = static_cast<Float16>(options.temperatureIncrementOnFallback);
    std::vector<Float16> values;
    for (int i = 0; i <= options.temperatureFallbackCount; ++i) {
        const auto step = static_cast<Float16>(static_cast<float>(i) * static_cast<float>(increment));
        values.push_back(static_cast<Float16>(static_cast<float>(step) + static_cast<float>(first)));
    }
    return values;
}

} // namespace

/// The data that all windows of one transcription share.
struct TranscribeTask::Run {
    DecodingOptions options;
    TranscriptionCallback callback;
    DecodingInputs inputs;
    std::optional<std::string> detectedLanguage;
    std::vector<TranscriptionSegment> segments;
    std::vector<int> tokens;
    bool isTextIncomplete = false; ///< whether the next window has the rest of the last one's text
};

TranscribeTask::TranscribeTask(
    const TranscriptionTimings& currentTimings, std::optional<platform::Progress> givenProgress,
    std::shared_ptr<AudioProcessing> audioProcessor, std::shared_ptr<AudioEncoding> audioEncoder,
    std::shared_ptr<FeatureExtracting> featureExtractor, std::shared_ptr<SegmentSeeking> segmentSeeker,
    std::shared_ptr<TextDecoding> textDecoder, std::shared_ptr<const WhisperTokenizer> tokenizer)
    : timings(currentTimings),
      progress(givenProgress ? *givenProgress : platform::Progress()),
      audioProcessor_(audioProcessor ? std::move(audioProcessor) : std::make_shared<AudioProcessor>()),
      audioEncoder_(std::move(audioEncoder)),
      featureExtractor_(std::move(featureExtractor)),
      segmentSeeker_(std::move(segmentSeeker)),
      textDecoder_(std::move(textDecoder)),
      tokenizer_(std::move(tokenizer)) {}

std::shared_ptr<TranscriptionResult> TranscribeTask::run(std::span<const float> audioArray,
                                                         const std::optional<DecodingOptions>& decodeOptions,
                                                         const TranscriptionCallback& callback) {
    // The caller may have set an earlier start. Otherwise, the field has the greatest possible value.
    timings.pipelineStart = std::min(timings.pipelineStart, absoluteTime());
    Logging::debug("Starting pipeline at:", platform::calendar::iso8601Utc(platform::Date::now()));
    DecodingOptions options = decodeOptions.value_or(DecodingOptions());
    options.verbose = Logging::isLoggingEnabled();
    const std::int64_t audioLength = std::ssize(audioArray);
    const double skippedSeconds = options.clipTimestamps.empty() ? 0 : options.clipTimestamps.front();
    timings.inputAudioSeconds = static_cast<double>(audioLength) / Constants::sampleRate - skippedSeconds;

    const double initStart = absoluteTime();
    Run run{.options = options,
            .callback = callback,
            .inputs =
                textDecoder_->prepareDecoderInputs({tokenizer_->specialTokens().startOfTranscriptToken})};
    timings.decodingInit = absoluteTime() - initStart;
    Logging::debug("Decoder init time:", timings.decodingInit);
    if (options.usePrefillPrompt) textDecoder_->prefillDecoderInputs(run.inputs, options);
    Logging::debug("Prefill prompt:", prompt(run.inputs));

    std::vector<AudioClip> clips = options.prepareSeekClips(audioLength);
    std::int64_t total = 0;
    for (AudioClip& clip : clips) {
        clip.start = std::clamp<std::int64_t>(clip.start, 0, audioLength);
        clip.end = std::clamp(clip.end, clip.start, audioLength);
        total += clip.end - clip.start;
        Logging::debug("Decoding seek clip:", clip.start, "to", clip.end);
    }
    progress.setTotalUnits(total);

    const double loopStart = absoluteTime();
    for (const AudioClip& clip : clips) {
        const std::int64_t completedBefore = progress.completedUnits();
        // If the end of the clip is short, it is left out, unless the text of the last window continues
        // there.
        const std::int64_t maxIgnoredSamples = samplesIn(options.windowClipTime);
        run.isTextIncomplete = false;
        std::int64_t windowStart = clip.start;
        while (windowStart < clip.end - maxIgnoredSamples ||
               (run.isTextIncomplete && windowStart < clip.end)) {
            windowStart = transcribeWindow(run, audioArray.first(clip.end), windowStart);
            progress.setCompletedUnits(completedBefore + std::min(windowStart, clip.end) - clip.start);
        }
    }
    progress.setCompletedUnits(total);
    timings.decodingLoop = absoluteTime() - loopStart;
    timings.fullPipeline = absoluteTime() - timings.pipelineStart;
    return finalizeTranscriptionResult(run.tokens, std::move(run.segments), run.detectedLanguage, timings);
}

std::int64_t TranscribeTask::transcribeWindow(Run& run, std::span<const float> samples,
                                              std::int64_t windowStart) {
    const DecodingOptions& options = run.options;
    const std::int64_t fullLength =
        featureExtractor_->windowSamples().value_or(Constants::defaultWindowSamples);
    // The last window may be shorter. It is padded with silence.
    const std::int64_t windowLength = std::min(fullLength, std::ssize(samples) - windowStart);
    const bool isPadded = windowLength < fullLength;
    const float startSeconds = static_cast<float>(windowStart) / sampleRate;
    const float endSeconds = static_cast<float>(windowStart + windowLength) / sampleRate;
    Logging::debug(fmt::format("Decoding Seek: {} ({:.2f}s)", windowStart, startSeconds));
    Logging::debug(
        fmt::format("Decoding Window Size: {} ({:.2f}s)", windowLength, endSeconds - startSeconds));
    Logging::info(fmt::format("Decoding {:.2f}s - {:.2f}s", startSeconds, endSeconds));

    double start = absoluteTime();
    const auto window =
        required(audioProcessor_->padOrTrim(samples.subspan(windowStart, windowLength), 0, fullLength),
                 "Audio samples are nil");
    windowPreprocess(window, windowStart, windowLength);
    addTime(timings.audioProcessing, start);
    ++timings.totalAudioProcessingRuns;
    platform::checkCancellation();
    const DecodingResult result = decodeWindow(run, window);
    // Without this, the next window would be decoded with the cache of this one.
    run.inputs.reset(Constants::maxTokenContext);

    start = absoluteTime();
    auto [seek, segments, isTextIncomplete] = segmentSeeker_->findSeekPointAndSegments(
        result, options, std::ssize(run.segments), windowStart, windowLength, Constants::sampleRate,
        tokenizer_->specialTokens().timeTokenBegin, *tokenizer_);
    std::int64_t nextStart = std::max(windowStart, seek);
    run.isTextIncomplete = isTextIncomplete;
    // If the model finds speech in the padding, it has invented it.
    if (segments && isPadded)
        std::erase_if(*segments, [&](const auto& segment) { return segment.start >= endSeconds; });

    if (segments && options.wordTimestamps && result.cache && result.cache->alignmentWeights) {
        // An incomplete text belongs only to the audio before the next window.
        const std::int64_t textLength = isTextIncomplete ? nextStart - windowStart : windowLength;
        segments = withWordTimestamps(std::move(*segments),
                                      weightsBefore(*result.cache->alignmentWeights, textLength), options,
                                      windowStart);
        if (!segments->empty() && !isTextIncomplete)
            nextStart = std::max(nextStart, samplesIn(segments->back().end));
    }
    if (options.maxWindowSeek)
        nextStart = windowStart + std::min(nextStart - windowStart, *options.maxWindowSeek);
    // The next window must begin later than this one, otherwise this one would be decoded again and again.
    if (nextStart <= windowStart) nextStart = windowStart + windowLength;
    if (!segments) return nextStart;
    if (isPadded) clampTimes(endSeconds, *segments);

    segments = windowPostProcess(windowStart, windowLength, std::move(*segments));
    if (options.verbose && Logging::isLoggingEnabled(Logging::LogLevel::debug)) {
        Logging::debug("Segments for window:");
        for (const auto& line : TranscriptionUtilities::formatSegments(*segments)) Logging::debug(line);
    }
    if (segmentDiscoveryCallback) segmentDiscoveryCallback(*segments);
    for (TranscriptionSegment& segment : *segments) {
        run.tokens.insert(run.tokens.end(), segment.tokens.begin(), segment.tokens.end());
        run.segments.push_back(std::move(segment));
    }
    addTime(timings.decodingWindowing, start);
    ++timings.totalDecodingWindows;
    return nextStart;
}

DecodingResult TranscribeTask::decodeWindow(Run& run, const AudioProcessorOutputType& window) {
    const NeuralNetworkSlot slot; // waits for its turn, and is held until this function returns
    double start = absoluteTime();
    const auto features = required(featureExtractor_->logMelSpectrogram(window), "Mel output is nil");
    addTime(timings.logmels, start);
    ++timings.totalLogmelRuns;
    platform::checkCancellation();

    start = absoluteTime();
    const auto encodedWindow = required(audioEncoder_->encodeFeatures(features), "Encoder output is nil");
    addTime(timings.encoding, start);
    ++timings.totalEncodingRuns;
    platform::checkCancellation();

    if (!run.callback) return decodeWithFallback(run, encodedWindow, {});
    // Only roughly the window's index: too low after windows that were silent or decoded several times.
    const auto windowId =
        static_cast<std::int64_t>(timings.totalDecodingWindows - timings.totalDecodingFallbacks);
    return decodeWithFallback(run, encodedWindow,
                              [callback = run.callback, windowId](TranscriptionProgress windowProgress) {
                                  windowProgress.windowId = windowId;
                                  return callback(windowProgress);
                              });
}

std::vector<TranscriptionSegment>
TranscribeTask::withWordTimestamps(std::vector<TranscriptionSegment> segments,
                                   const platform::MLMultiArray& alignmentWeights,
                                   const DecodingOptions& options, std::int64_t windowStart) {
    const double start = absoluteTime();
    segments = segmentSeeker_->addWordTimestamps(std::move(segments), alignmentWeights, *tokenizer_,
                                                 windowStart, Constants::defaultPrependPunctuations,
                                                 Constants::defaultAppendPunctuations,
                                                 static_cast<float>(windowStart) / sampleRate);
    addTime(timings.decodingWordTimestamps, start);
    ++timings.totalTimestampAlignmentRuns;
    // Removes segments without a duration. If timestamps are turned off, the only segment is the whole text,
    // which is always kept.
    if (!options.withoutTimestamps)
        std::erase_if(segments, [](const auto& segment) { return !(segment.start < segment.end); });
    if (options.verbose && Logging::isLoggingEnabled(Logging::LogLevel::debug)) {
        Logging::debug("Word timestamps:");
        for (const auto& segment : segments)
            for (const auto& word : segment.words.value_or(std::vector<WordTiming>()))
                Logging::debug(fmt::format("[{:.3g} -> {:.3g}] prob: {}, word: {}", word.start, word.end,
                                           word.probability, word.word));
    }
    return segments;
}

DecodingResult TranscribeTask::decodeWithFallback(Run& run, const AudioEncoderOutputType& encodedWindow,
                                                  const TranscriptionCallback& callback) {
    const DecodingOptions& requested = run.options;
    const std::optional<std::string> languageBefore = run.detectedLanguage;
    std::optional<DecodingResult> result;
    int attempt = 0;
    for (const Float16 temperature : temperatures(requested)) {
        if (result) run.inputs.reset(Constants::maxTokenContext); // this isn't the first attempt
        Logging::info("Decoding Temperature:", static_cast<float>(temperature));
        const double start = absoluteTime();
        GreedyTokenSampler sampler(temperature, tokenizer_->specialTokens().endToken, requested);
        DecodingOptions options = requested;

        if (textDecoder_->isModelMultilingual && !requested.language && requested.detectLanguage) {
            std::optional<DecodingResult> detected;
            try {
                detected =
                    textDecoder_->detectLanguage(encodedWindow, run.inputs, sampler, requested, temperature);
            } catch (const platform::CancellationError&) {
                throw;
            } catch (const std::exception& failure) {
                // The window can still be decoded. Its text may contain a token for the language.
                Logging::error("Language detection failed:", failure.what());
            }
            run.detectedLanguage = detected ? std::optional(detected->language) : std::nullopt;
            options.language = run.detectedLanguage;
            if (requested.usePrefillPrompt) textDecoder_->prefillDecoderInputs(run.inputs, options);
            Logging::debug("Prefill prompt updated to:", prompt(run.inputs));
            if (detected && detected->timings) {
                timings.decodingPredictions += detected->timings->decodingPredictions;
                timings.decodingSampling += detected->timings->decodingSampling;
            }
        }

        result = textDecoder_->decodeText(encodedWindow, run.inputs, sampler, options, callback);
        if (!run.detectedLanguage) run.detectedLanguage = result->language;
        if (result->timings) {
            using T = TranscriptionTimings;
            timings.firstTokenTime = std::min(timings.firstTokenTime, result->timings->firstTokenTime);
            for (const auto counter :
                 {&T::decodingNonPrediction, &T::decodingPredictions, &T::decodingFiltering,
                  &T::decodingSampling, &T::decodingKvCaching, &T::totalDecodingLoops, &T::totalKVUpdateRuns})
                timings.*counter += (*result->timings).*counter;
        }
        const bool needsAnotherAttempt = result->fallback && result->fallback->needsFallback;
        if (!needsAnotherAttempt) break;

        addTime(timings.decodingFallback, start);
        timings.totalDecodingFallbacks = attempt; // the index of this attempt, not a total
        ++attempt;
        Logging::info(fmt::format("Fallback #{} ({})", attempt, result->fallback->fallbackReason));
    }
    if (!result) throw WhisperError(WhisperError::Case::decodingFailed, "Decoding failed");
    // A window without text doesn't change the language that was detected before.
    if (languageBefore &&
        TextUtilities::textTokens(result->tokens, tokenizer_->specialTokens().specialTokenBegin).empty())
        run.detectedLanguage = languageBefore;
    return std::move(*result);
}

std::string TranscribeTask::prompt(const DecodingInputs& inputs) const {
    std::string texts;
    for (const int token : inputs.initialPrompt) texts += tokenizer_->convertIdToToken(token).value_or("");
    return texts;
}

// Subclasses can override the next two functions.

void TranscribeTask::windowPreprocess(const AudioProcessorOutputType&, std::int64_t, std::int64_t) {}

std::vector<TranscriptionSegment>
TranscribeTask::windowPostProcess(std::int64_t, std::int64_t,
                                  std::vector<TranscriptionSegment> originalSegments) {
    return originalSegments;
}

std::shared_ptr<TranscriptionResult> TranscribeTask::finalizeTranscriptionResult(
    const std::vector<int>& tokens, std::vector<TranscriptionSegment> segments,
    const std::optional<std::string>& language, const TranscriptionTimings& finalTimings) {
    const std::string text =
        tokenizer_->decode(TextUtilities::textTokens(tokens, tokenizer_->specialTokens().specialTokenBegin));
    return std::make_shared<TranscriptionResult>(
        std::string(platform::text::trimmed(text, platform::text::Space::blanks)), std::move(segments),
        language.value_or(std::string(Constants::defaultLanguageCode)), finalTimings);
}

} // namespace auralex
