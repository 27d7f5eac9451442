#include "VantorAudio/Vocabulary/CtcKeywordSpotter.h"

#include "Platform/Audio/SampleConverter.h"
#include "Platform/Models/ArrayConstraint.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Characters.h"
#include "VantorAudio/Foundation/NanCounter.h"
#include "VantorAudio/Foundation/VDSPOperations.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/LogitsArgmax.h"
#include "VantorAudio/Vocabulary/ContextBiasingConstants.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace vantor {

namespace constants = ContextBiasingConstants;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

constexpr float minusInfinity = -std::numeric_limits<float>::infinity();
constexpr std::size_t maxModelSamples = ASRConstants::maxModelSamples;
constexpr std::size_t chunkOverlapSamples = 32'000; ///< 2 s

void logSoftmax(std::vector<float>& row, float temperature) {
    if (temperature != 1)
        for (float& value : row) value /= temperature;
    const float logSum = VDSPOperations::logSumExp(row);
    for (float& value : row) value -= logSum;
}

/// Returns whether the values are probabilities rather than logarithms.
bool areProbabilities(const std::vector<float>& row) {
    // The tolerance allows for models with half precision.
    return std::ranges::all_of(row, [](float value) { return value >= 0; }) &&
           std::abs(std::accumulate(row.begin(), row.end(), 0.f) - 1) < 0.02f;
}

/// Returns [1, frames, tokens], also for an encoder whose output is [1, tokens, 1, frames].
MLMultiArray framesOf(const MLMultiArray& output) {
    const auto &shape = output.shape(), &strides = output.strides();
    if (shape.size() == 3) return output;
    if (shape.size() != 4)
        throw ASRError::processingFailed(fmt::format("Unexpected CTC output rank: {}", shape));
    return {std::shared_ptr<void>(output.memory(), output.dataPointer()),
            {1, shape[3], shape[1]},
            output.dataType(),
            {strides[0], strides[3], strides[1]}};
}

/// Returns the mean of two probabilities. Arguments and result are logarithms.
float average(float a, float b) { return VDSPOperations::logAddExp(a, b) - std::log(2.f); }

/// Appends the rows of the next window. Its first `overlap` rows cover the same time as the last ones of
/// `rows`, so both are averaged.
void stitch(CtcLogProbs& rows, CtcLogProbs&& window, std::size_t overlap) {
    overlap = std::min({overlap, rows.size(), window.size()});
    for (std::size_t i = 0; i < overlap; ++i) {
        std::vector<float>& row = rows[rows.size() - overlap + i];
        std::transform(row.begin(), row.end(), window[i].begin(), row.begin(), average);
    }
    std::move(window.begin() + std::ptrdiff_t(overlap), window.end(), std::back_inserter(rows));
}

} // namespace

std::span<const int> ctcTokensOf(const CustomVocabularyTerm& term) {
    // A vocabulary file may have the CTC model's tokens in either field.
    const auto& tokens = term.ctcTokenIds ? term.ctcTokenIds : term.tokenIds;
    return tokens ? std::span<const int>(*tokens) : std::span<const int>();
}

CtcKeywordSpotter::CtcKeywordSpotter(const CtcModels& models, int blankId)
    : melSpectrogram_(models.melSpectrogram), encoder_(models.encoder), blankId_(blankId) {}

CtcKeywordSpotter::SpotKeywordsResult
CtcKeywordSpotter::spotKeywordsWithLogProbs(std::span<const float> audio,
                                            const CustomVocabularyContext& vocabulary,
                                            std::optional<float> minScore) const {
    LogProbs logProbs = logProbsOf(audio);
    auto detections = spotKeywordsFromLogProbs(logProbs.rows, logProbs.frameDuration, vocabulary, minScore);
    return {std::move(detections), std::move(logProbs.rows), logProbs.frameDuration};
}

std::vector<CtcKeywordSpotter::KeywordDetection>
CtcKeywordSpotter::spotKeywordsFromLogProbs(CtcRows logProbs, double frameDuration,
                                            const CustomVocabularyContext& vocabulary,
                                            std::optional<float> minScore) const {
    std::vector<KeywordDetection> detections;
    for (const CustomVocabularyTerm& term : vocabulary.terms) {
        platform::checkCancellation();
        const std::span<const int> tokens = ctcTokensOf(term);
        if (tokens.empty() || std::ssize(platform::text::characters(term.text)) < vocabulary.minTermLength)
            continue;
        float threshold = constants::defaultMinSpotterScore; // low enough for terms of any length
        if (minScore) {
            const int extraTokens =
                std::max(0, int(tokens.size()) - constants::baselineTokenCountForThreshold);
            threshold = *minScore - float(extraTokens) * constants::thresholdRelaxationPerToken;
        }
        constexpr bool mergeOverlap = true;
        const auto matches =
            CtcDPAlgorithm::ctcWordSpotMultiple(logProbs, tokens, threshold, mergeOverlap, blankId_);
        if (matches.empty()) continue;
        const auto sharedTerm = std::make_shared<const CustomVocabularyTerm>(term);
        for (const auto& match : matches)
            detections.push_back({sharedTerm, match.score, int(logProbs.size()), match.startFrame,
                                  match.endFrame, match.startFrame * frameDuration,
                                  match.endFrame * frameDuration});
    }
    return detections;
}

CtcDPAlgorithm::Match CtcKeywordSpotter::ctcWordSpotConstrained(CtcRows logProbs,
                                                                std::span<const int> keywordTokens,
                                                                int searchStartFrame,
                                                                int searchEndFrame) const {
    const int start = std::max(0, searchStartFrame);
    const int length = std::min(searchEndFrame, int(logProbs.size())) - start;
    const int tokenCount = int(keywordTokens.size());
    const CtcDPAlgorithm::Match noMatch{.score = minusInfinity, .startFrame = start, .endFrame = start};
    if (tokenCount == 0 || length < tokenCount) return noMatch;
    const auto states = CtcDPAlgorithm::terminalStates(
        logProbs.subspan(std::size_t(start), std::size_t(length)), keywordTokens, blankId_);
    // Element n is the best match within the first n frames. Each token needs at least one frame.
    const auto best = std::ranges::max_element(states.scores.begin() + tokenCount, states.scores.end());
    if (*best <= std::numeric_limits<float>::lowest() / 2) return noMatch; // real scores are far higher
    const std::size_t bestIndex = std::size_t(best - states.scores.begin());
    const int scoredTokens = std::max(1, CtcDPAlgorithm::nonWildcardCount(keywordTokens));
    return {*best / float(scoredTokens), start + states.starts[bestIndex], start + states.ends[bestIndex]};
}

void CtcKeywordSpotter::applyLogSoftmax(CtcLogProbs& logits, int blankId, float temperature,
                                        float blankBias) {
    for (std::vector<float>& row : logits) {
        logSoftmax(row, temperature);
        if (blankId >= 0 && std::size_t(blankId) < row.size()) row[std::size_t(blankId)] -= blankBias;
    }
}

CtcKeywordSpotter::LogProbs CtcKeywordSpotter::logProbsOf(std::span<const float> audio) const {
    LogProbs result;
    NanCounter nanCounter;
    for (std::size_t start = 0; start < audio.size(); start += maxModelSamples - chunkOverlapSamples) {
        platform::checkCancellation();
        const std::size_t count = std::min(maxModelSamples, audio.size() - start);
        LogProbs window = logProbsOfWindow(audio.subspan(start, count));
        if (start == 0) result.frameDuration = window.frameDuration;
        if (!(result.frameDuration > 0)) return {};
        for (const std::vector<float>& row : window.rows) nanCounter.check(row);
        // Find the window's first row from its time in the audio. Windows aren't a whole number of frames
        // apart, so adding up their lengths would become inexact.
        const double firstRow = std::round(double(start) / ASRConstants::sampleRate / result.frameDuration);
        const double overlap = std::max(0.0, double(result.rows.size()) - firstRow);
        stitch(result.rows, std::move(window.rows), std::size_t(overlap));
        if (start + count == audio.size()) break;
    }
    nanCounter.throwIfAllNaN("CTC encoder", "frames", AppLogger("CtcKeywordSpotter"),
                             ASRError::processingFailed);
    return result;
}

CtcKeywordSpotter::LogProbs CtcKeywordSpotter::logProbsOfWindow(std::span<const float> window) const {
    const auto* const declared =
        platform::arrayConstraint(melSpectrogram_.modelDescription().inputDescriptionsByName, "audio");
    const bool hasBatch = declared && declared->shape.size() == 2;
    const MLMultiArray audio(hasBatch ? MLMultiArray::Shape{1, std::int64_t(maxModelSamples)}
                                      : MLMultiArray::Shape{std::int64_t(maxModelSamples)},
                             MLMultiArrayDataType::float32);
    std::ranges::copy(window, audio.data<float>());
    platform::replaceInvalidSamples({audio.data<float>(), window.size()});
    const auto features = melSpectrogram_.prediction(platform::MLDictionaryFeatureProvider(
        {{"audio", audio}, {"audio_length", MLMultiArray::ofInts({1}, {std::int32_t(window.size())})}}));

    const auto mel = features->multiArray("melspectrogram_features");
    if (!mel)
        throw ASRError::processingFailed("Missing melspectrogram_features from CTC MelSpectrogram model");
    const auto& shape = mel->shape();
    const auto declaredLength = features->multiArray("mel_length");
    // The number of mel frames. Depending on the model, it is the size of a dimension or an output of its
    // own.
    double length = shape.empty() ? 0 : double(shape.back());
    if (shape.size() == 4)
        length = double(shape[2]);
    else if (declaredLength && declaredLength->count() > 0)
        length = (*declaredLength)[0];
    if (!(length >= 1 && length <= std::numeric_limits<std::int32_t>::max()))
        throw ASRError::processingFailed("Invalid mel_length for CTC encoder input");

    // The encoder also expects an array that only contains a 1.
    const MLMultiArray one({1, 1, 1, 1}, MLMultiArrayDataType::float16);
    one.fill(1);
    const auto outputs = encoder_.prediction(platform::MLDictionaryFeatureProvider(
        {{"melspectrogram_features", *mel},
         {"mel_length", MLMultiArray::ofInts({1}, {std::int32_t(length)})},
         {"input_1", one}}));
    auto output = outputs->multiArray("ctc_head_raw_output");
    const bool hasLogits = output.has_value();
    if (!hasLogits) output = outputs->multiArray("ctc_head_output"); // may contain probabilities
    if (!output)
        throw ASRError::processingFailed("Missing CTC head output from encoder model (expected "
                                         "ctc_head_raw_output or ctc_head_output)");

    // The model always processes a full window; the rows after the end of the audio are dropped.
    const MLMultiArray frames = framesOf(*output);
    if (frames.shape()[1] < 1 || frames.shape()[2] < 1) return {};
    const double samplesPerFrame = double(maxModelSamples) / double(frames.shape()[1]);
    const double validFrames = std::ceil(double(window.size()) / samplesPerFrame);
    CtcLogProbs rows =
        LogitsArgmax::leadingRows(frames, std::max<std::int64_t>(1, std::int64_t(validFrames)));
    if (!hasLogits)
        for (std::vector<float>& row : rows)
            if (areProbabilities(row))
                for (float& value : row) value = std::log(value);
    applyLogSoftmax(rows, blankId_, constants::ctcTemperature, constants::blankBias);
    // The last frame may contain only a little sound. As the rows divide the sound evenly, each then stands
    // for slightly less time than a frame of the model.
    const double frameDuration = double(window.size()) / double(rows.size()) / ASRConstants::sampleRate;
    return {std::move(rows), frameDuration};
}

} // namespace vantor
