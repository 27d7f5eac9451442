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

/// Limits how many windows are processed by the neural networks at once. Each window already uses all cores,
/// so more windows wouldn't be faster, but need more memory. The constructor waits for a free slot. The wait
/// can be cancelled.
class NetworkSlot {
public:
    NetworkSlot() { freeSlots().next(); }
    NetworkSlot(const NetworkSlot&) = delete;
    ~NetworkSlot() { freeSlots().push({}); }

private:
    static platform::Stream<std::monostate>& freeSlots() {
        static auto& slots = *[] {
            // Never destroyed, because tasks may outlive `main`.
            auto* const all = new platform::Stream<std::monostate>;
            for (int i = 0; i < std::max(platform::host::cores() / 2, 1); ++i) all->push({});
            return all;
        }();
        return slots;
    }
};

/// Returns the temperatures for successive attempts to decode a window, such as 0, 0.2 and 0.4. They are
/// computed in half precision.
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
    bool textContinues = false; ///< whether the last window's text continues in the next one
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
    timings.pipelineStart = std::min(timings.pipelineStart, absoluteTime());
    Logging::debug("Starting pipeline at:", platform::calendar::iso8601Utc(platform::Date::now()));
    DecodingOptions options = decodeOptions.value_or(DecodingOptions());
    options.verbose = Logging::isLoggingEnabled();
    const std::int64_t contentFrames = std::ssize(audioArray);
    timings.inputAudioSeconds = static_cast<double>(contentFrames) / Constants::sampleRate -
                                (options.clipTimestamps.empty() ? 0 : options.clipTimestamps.front());

    const double initStart = absoluteTime();
    Run run{.options = options,
            .callback = callback,
            .inputs =
                textDecoder_->prepareDecoderInputs({tokenizer_->specialTokens().startOfTranscriptToken})};
    timings.decodingInit = absoluteTime() - initStart;
    Logging::debug("Decoder init time:", timings.decodingInit);
    if (options.usePrefillPrompt) textDecoder_->prefillDecoderInputs(run.inputs, options);
    Logging::debug("Prefill prompt:", prompt(run.inputs));

    std::vector<SeekClip> clips = options.prepareSeekClips(contentFrames);
    std::int64_t total = 0;
    for (SeekClip& clip : clips) {
        clip.start = std::clamp<std::int64_t>(clip.start, 0, contentFrames);
        clip.end = std::clamp(clip.end, clip.start, contentFrames);
        total += clip.end - clip.start;
        Logging::debug("Decoding seek clip:", clip.start, "to", clip.end);
    }
    progress.setTotalUnits(total);

    const double loopStart = absoluteTime();
    for (const SeekClip& clip : clips) {
        const std::int64_t completedBefore = progress.completedUnits();
        const std::int64_t lastStart = clip.end - samplesIn(options.windowClipTime);
        run.textContinues = false;
        for (std::int64_t seek = clip.start; seek < (run.textContinues ? clip.end : lastStart);) {
            seek = transcribeWindow(run, audioArray.first(static_cast<std::size_t>(clip.end)), seek);
            progress.setCompletedUnits(completedBefore + std::min(seek, clip.end) - clip.start);
        }
    }
    progress.setCompletedUnits(total);
    timings.decodingLoop = absoluteTime() - loopStart;
    timings.fullPipeline = absoluteTime() - timings.pipelineStart;
    return finalizeTranscriptionResult(run.tokens, std::move(run.segments), run.detectedLanguage, timings);
}

std::int64_t TranscribeTask::transcribeWindow(Run& run, std::span<const float> samples, std::int64_t seek) {
    const DecodingOptions& options = run.options;
    const std::int64_t windowStart = seek;
    const std::int64_t windowSamples =
        featureExtractor_->windowSamples().value_or(Constants::defaultWindowSamples);
    // The last window may be shorter.
    const std::int64_t segmentSize = std::min(windowSamples, std::ssize(samples) - seek);
    const float startSeconds = static_cast<float>(seek) / sampleRate;
    const float endSeconds = static_cast<float>(seek + segmentSize) / sampleRate;
    Logging::debug(fmt::format("Decoding Seek: {} ({:.2f}s)", seek, startSeconds));
    Logging::debug(fmt::format("Decoding Window Size: {} ({:.2f}s)", segmentSize, endSeconds - startSeconds));
    Logging::info(fmt::format("Decoding {:.2f}s - {:.2f}s", startSeconds, endSeconds));

    double start = absoluteTime();
    const auto window =
        required(audioProcessor_->padOrTrim(
                     samples.subspan(static_cast<std::size_t>(seek), static_cast<std::size_t>(segmentSize)),
                     0, windowSamples),
                 "Audio samples are nil");
    windowPreprocess(window, seek, segmentSize);
    addTime(timings.audioProcessing, start);
    ++timings.totalAudioProcessingRuns;
    platform::checkCancellation();

    std::optional<NetworkSlot> slot(std::in_place);
    start = absoluteTime();
    const auto features = required(featureExtractor_->logMelSpectrogram(window), "Mel output is nil");
    addTime(timings.logmels, start);
    ++timings.totalLogmelRuns;
    platform::checkCancellation();

    start = absoluteTime();
    const auto embeddings = required(audioEncoder_->encodeFeatures(features), "Encoder output is nil");
    addTime(timings.encoding, start);
    ++timings.totalEncodingRuns;
    platform::checkCancellation();

    TranscriptionCallback callback;
    if (run.callback) {
        const auto windowId =
            static_cast<std::int64_t>(timings.totalDecodingWindows - timings.totalDecodingFallbacks);
        callback = [callback = run.callback, windowId](TranscriptionProgress windowProgress) {
            windowProgress.windowId = windowId;
            return callback(windowProgress);
        };
    }
    const DecodingResult result = decodeWithFallback(run, embeddings, callback);
    slot.reset();
    // Needed even after a silent window. Otherwise, the next one would be decoded with this one's cache.
    run.inputs.reset(Constants::maxTokenContext);

    start = absoluteTime();
    const SpecialTokens& special = tokenizer_->specialTokens();
    auto [nextSeek, segments, textContinues] =
        segmentSeeker_->findSeekPointAndSegments(result, options, std::ssize(run.segments), seek, segmentSize,
                                                 Constants::sampleRate, special.timeTokenBegin, *tokenizer_);
    seek = std::max(seek, nextSeek);
    run.textContinues = textContinues;
    // The last window is padded with silence. If the model finds speech there, it has invented it.
    const bool isPadded = segmentSize < windowSamples;
    if (segments && isPadded)
        std::erase_if(*segments, [&](const auto& segment) { return segment.start >= endSeconds; });

    if (segments && options.wordTimestamps && result.cache && result.cache->alignmentWeights) {
        const double alignmentStart = absoluteTime();
        const platform::MLMultiArray& weights = *result.cache->alignmentWeights;
        segments = segmentSeeker_->addWordTimestamps(
            std::move(*segments), weightsBefore(weights, textContinues ? seek - windowStart : segmentSize),
            *tokenizer_, windowStart, Constants::defaultPrependPunctuations,
            Constants::defaultAppendPunctuations, startSeconds);
        addTime(timings.decodingWordTimestamps, alignmentStart);
        ++timings.totalTimestampAlignmentRuns;
        // Removes segments without a duration. If timestamps are turned off, the only segment is the whole
        // text, which is always kept.
        if (!options.withoutTimestamps)
            std::erase_if(*segments, [](const auto& segment) { return !(segment.start < segment.end); });
        if (!segments->empty() && !textContinues) seek = std::max(seek, samplesIn(segments->back().end));
        if (options.verbose && Logging::isLoggingEnabled(Logging::LogLevel::debug)) {
            Logging::debug("Word timestamps:");
            for (const auto& segment : *segments)
                for (const auto& word : segment.words.value_or(std::vector<WordTiming>()))
                    Logging::debug(fmt::format("[{:.3g} -> {:.3g}] prob: {}, word: {}", word.start, word.end,
                                               word.probability, word.word));
        }
    }
    if (options.maxWindowSeek) seek = windowStart + std::min(seek - windowStart, *options.maxWindowSeek);
    // The next window must begin later than this one, otherwise this one would be decoded again and again.
    if (seek <= windowStart) seek = windowStart + segmentSize;
    if (!segments) return seek;
    if (isPadded) clampTimes(endSeconds, *segments);

    segments = windowPostProcess(windowStart, segmentSize, std::move(*segments));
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
    return seek;
}

DecodingResult TranscribeTask::decodeWithFallback(Run& run, const AudioEncoderOutputType& encoderSegment,
                                                  const TranscriptionCallback& callback) {
    const DecodingOptions& given = run.options;
    const std::optional<std::string> languageBefore = run.detectedLanguage;
    std::optional<DecodingResult> result;
    int attempt = 0;
    for (const Float16 temperature : temperatures(given)) {
        if (result) run.inputs.reset(Constants::maxTokenContext);
        Logging::info("Decoding Temperature:", static_cast<float>(temperature));
        const double start = absoluteTime();
        GreedyTokenSampler sampler(temperature, tokenizer_->specialTokens().endToken, given);
        DecodingOptions options = given;

        if (textDecoder_->isModelMultilingual && !given.language && given.detectLanguage) {
            std::optional<DecodingResult> detected;
            try {
                detected =
                    textDecoder_->detectLanguage(encoderSegment, run.inputs, sampler, given, temperature);
            } catch (const platform::CancellationError&) {
                throw;
            } catch (const std::exception& failure) {
                // The window can still be decoded. Its text may contain a token for the language.
                Logging::error("Language detection failed:", failure.what());
            }
            run.detectedLanguage = detected ? std::optional(detected->language) : std::nullopt;
            options.language = run.detectedLanguage;
            if (given.usePrefillPrompt) textDecoder_->prefillDecoderInputs(run.inputs, options);
            Logging::debug("Prefill prompt updated to:", prompt(run.inputs));
            if (detected && detected->timings) {
                timings.decodingPredictions += detected->timings->decodingPredictions;
                timings.decodingSampling += detected->timings->decodingSampling;
            }
        }

        result = textDecoder_->decodeText(encoderSegment, run.inputs, sampler, options, callback);
        if (!run.detectedLanguage) run.detectedLanguage = result->language;
        if (result->timings) {
            using T = TranscriptionTimings;
            timings.firstTokenTime = std::min(timings.firstTokenTime, result->timings->firstTokenTime);
            for (const auto counter :
                 {&T::decodingNonPrediction, &T::decodingPredictions, &T::decodingFiltering,
                  &T::decodingSampling, &T::decodingKvCaching, &T::totalDecodingLoops, &T::totalKVUpdateRuns})
                timings.*counter += (*result->timings).*counter;
        }
        if (!result->fallback || !result->fallback->needsFallback) break;

        addTime(timings.decodingFallback, start);
        timings.totalDecodingFallbacks = attempt++;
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

void TranscribeTask::windowPreprocess(const AudioProcessorOutputType&, std::int64_t, std::int64_t) {}

std::vector<TranscriptionSegment>
TranscribeTask::windowPostProcess(std::int64_t, std::int64_t,
                                  std::vector<TranscriptionSegment> originalSegments) {
    return originalSegments;
}

std::shared_ptr<TranscriptionResult> TranscribeTask::finalizeTranscriptionResult(
    const std::vector<int>& tokens, std::vector<TranscriptionSegment> segments,
    const std::optional<std::string>& language, const TranscriptionTimings& finalTimings) {
    const std::vector<int> text =
        TextUtilities::textTokens(tokens, tokenizer_->specialTokens().specialTokenBegin);
    const std::string decoded = tokenizer_->decode(text);
    return std::make_shared<TranscriptionResult>(
        std::string(platform::text::trimmed(decoded, platform::text::Space::blanks)), std::move(segments),
        language.value_or(std::string(Constants::defaultLanguageCode)), finalTimings);
}

} // namespace auralex
