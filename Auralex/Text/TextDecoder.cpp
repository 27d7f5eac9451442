#include "Auralex/Text/TextDecoder.h"

#include "Auralex/Models/Constants.h"
#include "Auralex/Models/Logging.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/GreedyTokenSampler.h"
#include "Auralex/Text/LogitsFilters.h"
#include "Auralex/Text/TextUtilities.h"
#include "Platform/System/Random.h"
#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"
#include "TensylCore/Runtime/Text.h"

#include <algorithm>
#include <fmt/format.h>
#include <numeric>
#include <span>
#include <utility>

namespace auralex {

using platform::Float16;
using platform::MLMultiArray;
using namespace TextUtilities;

namespace {

/// Reports a window's progress to the caller, in order. A separate thread prepares the text and calls the
/// callback, so neither delays the decoder. If the callback returns false, the decoder is told to stop.
class ProgressReporter {
public:
    ProgressReporter(const TranscriptionCallback& callback, const DecodingOptions& options,
                     std::size_t promptLength, const std::shared_ptr<const WhisperTokenizer>& tokenizer,
                     const tensyl::EarlyStopActor& stopFlags)
        : stopFlags_(stopFlags), hasReceiver_(callback != nullptr) {
        if (!hasReceiver_) return;
        const auto deliverReports = [=, skipsSpecialTokens = options.skipSpecialTokens,
                                     stopFlags = stopFlags_, id = id_, reports = reports_]() mutable {
            while (auto progress = reports.next()) {
                const std::vector<int>& tokens = progress->tokens;
                progress->text = tokenizer->decode(
                    skipsSpecialTokens ? textTokens(tokens, tokenizer->specialTokens().specialTokenBegin)
                                       : tokens);
                progress->compressionRatio = compressionRatio(tokens);
                const bool shouldContinue = callback(*progress).value_or(true);
                // The decoder can't be stopped while it still reads its prompt.
                if (shouldContinue || tokens.size() <= promptLength) continue;
                Logging::debug("Early stopping");
                stopFlags.set(true, id);
            }
            stopFlags.remove(id);
        };
        try {
            // The task ends on its own after the last report. It has a cancellation of its own, so that the
            // caller gets this report even if the transcription is cancelled.
            platform::Task<>(deliverReports, platform::Cancellation());
        } catch (const platform::Error& failure) {
            Logging::error("Can't report progress:", failure.what()); // the transcription works without it
            hasReceiver_ = false;
        }
    }
    ProgressReporter(const ProgressReporter&) = delete;
    ~ProgressReporter() { reports_.finish(); }

    /// Reports a progress. Its text and compression ratio are added later, on the other thread.
    void report(TranscriptionProgress progress) { reports_.push(std::move(progress)); }
    bool shouldStop() const { return hasReceiver_ && stopFlags_.get(id_); }
    bool hasReceiver() const { return hasReceiver_; }

private:
    tensyl::EarlyStopActor stopFlags_;
    std::string id_ = platform::uuid(); ///< identifies this window's flag
    platform::Stream<TranscriptionProgress> reports_;
    bool hasReceiver_; ///< whether anybody gets the reports
};

TextDecoderInput decoderInput(const DecodingInputs& inputs, const AudioEncoderOutputType& encoderOutput) {
    const MLMultiArray* const embeddings = encoderOutput.multiArrayValue();
    if (!embeddings)
        throw WhisperError(WhisperError::Case::prepareDecoderInputsFailed, "Input must be MLMultiArray");
    return {inputs.inputIds,
            inputs.cacheLength,
            inputs.keyCache,
            inputs.valueCache,
            inputs.kvCacheUpdateMask,
            embeddings->asImmutable(), // nothing changes it until the window is decoded
            inputs.decoderKeyPaddingMask};
}

/// Logs the first four columns of the decoder's caches and masks.
void debugCaches(const DecodingInputs& inputs) {
    Logging::debug("--------------- DECODER INPUTS DEBUG ---------------");
    Logging::debug(
        fmt::format("Cache Length: {:2.0f} Input Token: {:4.0f}", inputs.cacheLength[0], inputs.inputIds[0]));
    Logging::debug("Key Cache | Val Cache | Align Cache | Update Mask | Decoder Mask | Position");
    for (int i = 0; i < std::min<std::int64_t>(4, inputs.kvCacheUpdateMask.count()); ++i)
        Logging::debug(fmt::format("{:9.6f} | {:9.6f} | {:9.6f} | {:11.0f} | {:12.0f} | {}",
                                   inputs.keyCache[i], inputs.valueCache[i], inputs.alignmentWeights[{i, 0}],
                                   inputs.kvCacheUpdateMask[i], inputs.decoderKeyPaddingMask[i], i));
}

float mean(std::span<const float> values) {
    return std::accumulate(values.begin(), values.end(), 0.0f) / static_cast<float>(values.size());
}

/// Returns the result for a finished text. `tokens` begins with the token that starts a transcript.
/// Everything after the end token is left out.
DecodingResult resultOf(std::span<const int> tokens, std::span<const float> logProbs,
                        const DecodingOptions& options, const WhisperTokenizer& tokenizer) {
    const SpecialTokens& special = tokenizer.specialTokens();
    const auto end = std::find(tokens.begin(), tokens.end(), special.endToken);
    if (end != tokens.end()) tokens = tokens.first(static_cast<std::size_t>(end - tokens.begin()) + 1);
    logProbs = logProbs.first(tokens.size());

    DecodingResult result;
    result.tokens.assign(tokens.begin(), tokens.end());
    for (std::size_t i = 0; i < tokens.size(); ++i) result.tokenLogProbs.emplace_back(tokens[i], logProbs[i]);
    result.text = tokenizer.decode(result.tokens);
    Logging::debug("Completed window:", result.text);
    result.avgLogProb = mean(logProbs);
    result.temperature = options.temperature;
    result.compressionRatio = compressionRatio(textTokens(tokens, special.specialTokenBegin));

    result.language = options.language.value_or(std::string(Constants::defaultLanguageCode));
    float languageLogProb = 0;
    const auto language = std::find_if(tokens.begin(), tokens.end(), [&](int token) {
        return tokenizer.allLanguageTokens().contains(token);
    });
    if (!options.language && language != tokens.end()) {
        result.language = trimmingSpecialTokenCharacters(tokenizer.decode({*language}));
        languageLogProb = logProbs[language - tokens.begin()];
    }
    result.languageProbs = {{result.language, languageLogProb}}; // logarithms, despite the field's name
    return result;
}

/// Returns the alignment weights without the rows before `first`, so that the first row belongs to the token
/// that starts the transcript.
///
/// Also clears rows, in the memory that the argument and the result share: the first one, because its token
/// isn't spoken, and those from `writtenRows` to `tokenCount`, which still have the weights of earlier texts.
MLMultiArray cleanedAlignment(const MLMultiArray& weights, std::int64_t first, std::int64_t writtenRows,
                              std::int64_t tokenCount) {
    // Returns an array that refers to the rows from `begin` up to, but not including, `end`.
    const auto rows = [&](std::int64_t begin, std::int64_t end) {
        const std::int64_t stride = weights.strides()[0];
        return MLMultiArray(std::shared_ptr<void>(weights.memory(), weights.data<Float16>() + begin * stride),
                            {end - begin, weights.shape()[1]}, weights.dataType(), weights.strides());
    };
    rows(first, first + 1).fill(0);
    rows(writtenRows, std::max(writtenRows, tokenCount)).fill(0);
    return rows(first, weights.shape()[0]);
}

} // namespace

bool TextDecoder::supportsWordTimestamps() const {
    return tensyl::ModelUtilities::getModelOutputDimension(model(), "alignment_heads_weights", 0).has_value();
}

// The numbers below are positions in the shapes of the network's arrays. For example, "logits" has the shape
// [1, 1, size of the vocabulary], and "key_cache" has the shape [1, values per column, 1, columns].
std::optional<std::int64_t> TextDecoder::logitsSize() const {
    return tensyl::ModelUtilities::getModelOutputDimension(model(), "logits", 2);
}

std::optional<std::int64_t> TextDecoder::kvCacheEmbedDim() const {
    return tensyl::ModelUtilities::getModelInputDimension(model(), "key_cache", 1);
}

std::optional<std::int64_t> TextDecoder::kvCacheMaxSequenceLength() const {
    return tensyl::ModelUtilities::getModelInputDimension(model(), "key_cache", 3);
}

// Returns the number of audio frames in a window.
std::optional<std::int64_t> TextDecoder::windowSize() const {
    return tensyl::ModelUtilities::getModelInputDimension(model(), "encoder_output_embeds", 3);
}

std::optional<std::int64_t> TextDecoder::embedSize() const {
    return tensyl::ModelUtilities::getModelInputDimension(model(), "encoder_output_embeds", 1);
}

std::optional<TextDecoderOutput> TextDecoder::predictLogits(const TextDecoderInput& input) {
    const auto network = model();
    if (!network) return std::nullopt;
    platform::checkCancellation();
    return TextDecoderOutput(network->prediction(input));
}

std::vector<std::shared_ptr<const LogitsFiltering>>
TextDecoder::createLogitsFilters(const DecodingOptions& options, int promptLength,
                                 const WhisperTokenizer& tokenizer) const {
    const SpecialTokens& special = tokenizer.specialTokens();
    auto filters = logitsFilters;
    if (options.suppressBlank)
        filters.push_back(std::make_shared<SuppressBlankFilter>(special, promptLength));
    if (!options.suppressTokens.empty())
        filters.push_back(std::make_shared<SuppressTokensFilter>(
            textTokens(options.suppressTokens, special.specialTokenBegin)));
    if (!options.withoutTimestamps)
        filters.push_back(std::make_shared<TimestampRulesFilter>(special, promptLength, isModelMultilingual));
    return filters;
}

DecodingResult TextDecoder::decodeText(const AudioEncoderOutputType& encoderOutput, DecodingInputs& inputs,
                                       TokenSampling& sampler, const DecodingOptions& options,
                                       const TranscriptionCallback& callback) {
    if (!tokenizer) throw WhisperError(WhisperError::Case::tokenizerUnavailable, "Tokenizer is unavailable");
    if (inputs.initialPrompt.empty())
        throw WhisperError(WhisperError::Case::prepareDecoderInputsFailed,
                           "Initial prompt must not be empty");
    const SpecialTokens& special = tokenizer->specialTokens();
    const TextDecoderInput input = decoderInput(inputs, encoderOutput);
    const bool isDebugging = Logging::isLoggingEnabled(Logging::LogLevel::debug);

    std::vector<int> tokens = inputs.initialPrompt;
    std::vector<float> logProbs(tokens.size(), 0.0f);
    const std::int64_t promptLength = std::ssize(tokens);
    const auto filters = createLogitsFilters(options, static_cast<int>(promptLength), *tokenizer);
    ProgressReporter reporter(callback, options, tokens.size(), tokenizer, earlyStopActor_);

    // One less than the decoder can hold, to leave room for the end token.
    const std::int64_t maxTokens =
        std::min<std::int64_t>(Constants::maxTokenContext, inputs.kvCacheUpdateMask.count()) - 1;
    // Each step reads a token. The step that reads the last one of the prompt already predicts a new token.
    const std::int64_t loopCount = std::min(promptLength - 1 + options.sampleLength, maxTokens);
    Logging::debug("Running main loop for a maximum of", loopCount, "iterations");

    TranscriptionTimings timings;
    const double loopStart = absoluteTime();
    double lastMeasured = loopStart;
    const auto addTimeTo = [&](double& counter) {
        const double now = absoluteTime();
        counter += now - std::exchange(lastMeasured, now);
    };
    const auto measureLoop = [&] {
        timings.decodingLoop = absoluteTime() - loopStart;
        timings.decodingNonPrediction = timings.decodingLoop - timings.decodingPredictions;
    };
    const auto logToken = [&](const char* what, std::int64_t index, int token) {
        if (isDebugging)
            Logging::debug(fmt::format("{} tokenIndex: {}, token: {}, text: {}", what, index, token,
                                       tokenizer->decode({token})));
    };

    int predictedToken = tokens.front(); // what the previous step has predicted for this position
    std::int64_t alignedRows = 0;        // end of the rows of alignment weights that have been written
    bool isFirstTokenLogProbTooLow = false, isFull = false;
    for (std::int64_t position = 0; position < loopCount; ++position) {
        ++timings.totalDecodingLoops;
        const bool isLastPromptToken = position == promptLength - 1;
        if (position < promptLength) {
            // The prompt may end with the timestamp 0.00. If the model has predicted when the speech begins,
            // its prediction is used instead.
            const bool usesPrediction = isLastPromptToken && tokens[position] >= special.timeTokenBegin &&
                                        predictedToken >= special.timeTokenBegin;
            if (usesPrediction) tokens[position] = predictedToken;
            logToken(usesPrediction ? "Skipping prompt" : "Forcing prompt", position, tokens[position]);
        }
        inputs.inputIds.set(0, tokens[position]);
        inputs.cacheLength.set(0, static_cast<double>(position));
        if (isDebugging && position < 4) debugCaches(inputs); // these steps fill the logged columns

        lastMeasured = absoluteTime();
        const auto output = predictLogits(input);
        addTimeTo(timings.decodingPredictions);
        const auto logits = output ? output->multiArray("logits") : std::nullopt;
        if (!logits) throw WhisperError(WhisperError::Case::decodingLogitsFailed, "Unable to decode logits");
        for (const auto& filter : filters) filter->filterLogits(*logits, tokens);
        addTimeTo(timings.decodingFiltering);
        const SamplingResult sampled = sampler.update(tokens, *logits, logProbs);
        addTimeTo(timings.decodingSampling);
        predictedToken = sampled.token;
        logToken("Predicted next", position + 1, predictedToken);

        // The step that reads the last token of the prompt predicts the first token of the text.
        isFirstTokenLogProbTooLow = isLastPromptToken && options.firstTokenLogProbThreshold &&
                                    sampled.logProb < *options.firstTokenLogProbThreshold;
        const bool hasPredictedText = position >= promptLength - 1;
        if (isFirstTokenLogProbTooLow || (hasPredictedText && sampled.completed)) break;
        isFull = std::ssize(tokens) >= maxTokens;
        if (isFull) break;
        if (hasPredictedText) {
            tokens.push_back(predictedToken);
            logProbs.push_back(sampled.logProb);
        }

        lastMeasured = absoluteTime();
        // Stores this step's results in the caches, and shows the next column to the model.
        updateKVCache(inputs.keyCache, output->key_cache_updates(), inputs.valueCache,
                      output->value_cache_updates(), position);
        inputs.decoderKeyPaddingMask.set(position + 1, 0);
        inputs.kvCacheUpdateMask.set(position, 0);
        inputs.kvCacheUpdateMask.set(position + 1, 1);
        if (const auto weights = output->alignment_heads_weights()) {
            updateAlignmentWeights(inputs.alignmentWeights, *weights, position); // writes row `position` + 1
            alignedRows = position + 2;
        }
        ++timings.totalKVUpdateRuns;
        addTimeTo(timings.decodingKvCaching);

        if (position == 0) timings.firstTokenTime = lastMeasured;
        if (reporter.hasReceiver()) {
            measureLoop();
            reporter.report({.timings = timings, .tokens = tokens, .avgLogprob = mean(logProbs)});
            if (reporter.shouldStop()) break;
        }
    }
    measureLoop();

    sampler.finalize(tokens, logProbs);
    const auto start = std::find(tokens.begin(), tokens.end(), special.startOfTranscriptToken);
    const std::size_t first = start == tokens.end() ? 0 : static_cast<std::size_t>(start - tokens.begin());
    DecodingResult result =
        resultOf(std::span(tokens).subspan(first), std::span(logProbs).subspan(first), options, *tokenizer);
    if (const auto* const greedy = dynamic_cast<const GreedyTokenSampler*>(&sampler))
        result.temperature = tensyl::rounded(static_cast<float>(greedy->temperature), 3);
    result.fallback = DecodingFallback::judge(options, isFirstTokenLogProbTooLow, result.noSpeechProb,
                                              result.compressionRatio, result.avgLogProb);
    result.cache = DecodingCache{.keyCache = inputs.keyCache, .valueCache = inputs.valueCache};
    if (alignedRows > 0)
        result.cache->alignmentWeights = cleanedAlignment(
            inputs.alignmentWeights, static_cast<std::int64_t>(first), alignedRows, std::ssize(tokens));
    result.timings = timings;
    // A text that repeats itself endlessly also fills the decoder. It isn't cut short, but decoded again.
    result.isCutShort = isFull && !(result.fallback && result.fallback->needsFallback);
    return result;
}

DecodingResult TextDecoder::detectLanguage(const AudioEncoderOutputType& encoderOutput,
                                           DecodingInputs& inputs, TokenSampling& sampler,
                                           const DecodingOptions&, Float16) {
    if (!tokenizer) throw WhisperError(WhisperError::Case::tokenizerUnavailable, "Tokenizer is unavailable");
    if (!logitsSize())
        throw WhisperError(WhisperError::Case::modelsUnavailable, "Failed to read logits size from model");
    const std::vector<int> tokens = {tokenizer->specialTokens().startOfTranscriptToken};
    inputs.inputIds.set(0, tokens.front());
    inputs.cacheLength.set(0, 0);
    Logging::debug("Detecting language...");

    TranscriptionTimings timings;
    const double start = absoluteTime();
    const auto output = predictLogits(decoderInput(inputs, encoderOutput));
    const double predicted = absoluteTime();
    const auto logits = output ? output->multiArray("logits") : std::nullopt;
    if (!logits) {
        Logging::error("Unable to decode logits");
        throw WhisperError(WhisperError::Case::decodingLogitsFailed,
                           "Unable to decode logits from the model output");
    }
    LanguageLogitsFilter(tokenizer->allLanguageTokens(), /*promptLength=*/0).filterLogits(*logits, tokens);
    const SamplingResult sampled = sampler.update(tokens, *logits, /*logProbs=*/{0});
    timings.decodingPredictions = predicted - start;
    timings.decodingSampling = absoluteTime() - predicted;

    DecodingResult result;
    result.timings = timings;
    result.language = trimmingSpecialTokenCharacters(tokenizer->decode({sampled.token}));
    result.languageProbs = {{result.language, sampled.logProb}}; // a logarithm, despite the field's name
    if (Constants::languageCodes().contains(result.language)) {
        Logging::debug("Detected language:", result.language);
    } else {
        Logging::error("Detected language", result.language, "is not supported, defaulting to",
                       Constants::defaultLanguageCode);
        result.language = Constants::defaultLanguageCode;
    }
    return result;
}

} // namespace auralex
