#include "VantorAudio/Canary/CanaryManager.h"

#include "Platform/Audio/SampleConverter.h"
#include "Platform/Compute/VectorMath.h"
#include "Platform/Models/ArrayConstraint.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Foundation/NanCounter.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/ModelFamily.h"
#include "VantorAudio/Recognition/SequenceMatcher.h"
#include "VantorAudio/Recognition/SpeechFrames.h"
#include "VantorAudio/VoiceActivity/VadManager.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <utility>

namespace vantor {

namespace names = ModelNames::Canary;
using namespace CanaryConfig;
using platform::MLComputeUnits;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

const AppLogger& logger() {
    static const AppLogger instance("CanaryManager");
    return instance;
}

ModelFamily familyOf(CanaryPrecision precision) {
    const std::string variant = names::rawValue(precision);
    return {.name = "Canary",
            .loggerCategory = "CanaryModels",
            .repo = Repo::canary1bV2,
            .requiredFiles = names::requiredModels(precision),
            .variant = variant,
            .detail = " (" + variant + ")"};
}

/// Logs a warning if some results were NaN, and throws if all were.
void throwIfAllNaN(const NanCounter& nanCounter) {
    nanCounter.throwIfAllNaN("Canary projection", "tokens", logger(), ASRError::processingFailed);
}

/// Returns how many tokens the decoder takes, including the prompt's.
std::int64_t capacityOf(const platform::MLModel& decoder) {
    const auto* const ids =
        platform::arrayConstraint(decoder.modelDescription().inputDescriptionsByName, "input_ids");
    const bool declaresCapacity = ids && !ids->shape.empty() && ids->shape.back() >= 1;
    return declaresCapacity ? ids->shape.back() : maxDecoderSteps;
}

/// Transposes the encoder's output so that the values of each frame are contiguous.
MLMultiArray frameMajor(const MLMultiArray& encoded) {
    const auto &shape = encoded.shape(), &strides = encoded.strides();
    if (shape.size() != 3 || shape[0] != 1 || shape[1] != encoderHidden || shape[2] < encoderFrames)
        throw ASRError::processingFailed("Canary encoder produced `encoder` in the wrong shape");
    MLMultiArray frames({1, encoderFrames, encoderHidden}, MLMultiArrayDataType::float32);
    frames.copyFrom({{encoded.memory(), encoded.dataPointer()},
                     frames.shape(),
                     encoded.dataType(),
                     {strides[0], strides[2], strides[1]}});
    return frames;
}

/// Returns the index of the sample at that time, limited to the range from 0 to `sampleCount`.
std::int64_t sampleAt(double seconds, std::int64_t sampleCount) {
    if (!std::isfinite(seconds)) throw ASRError::processingFailed("A speech segment has an invalid time");
    return std::int64_t(std::clamp(seconds * sampleRate, 0.0, double(sampleCount)));
}

} // namespace

platform::Path CanaryModels::download(CanaryPrecision precision, bool force,
                                      const ProgressHandler& progressHandler) {
    return familyOf(precision).download(force, progressHandler);
}

bool CanaryModels::modelsExist(const platform::Path& folder, CanaryPrecision precision) {
    return familyOf(precision).modelsExist(folder);
}

CanaryModels CanaryModels::load(const platform::Path& folder, CanaryPrecision precision) {
    const ModelFamily family = familyOf(precision);
    // The units only matter to other runtimes: this one always uses the processor.
    const auto units =
        precision == CanaryPrecision::int8 ? MLComputeUnits::cpuOnly : MLComputeUnits::cpuAndNeuralEngine;
    CanaryModels models{family.loadModel(folder, names::preprocessorFile, MLComputeUnits::cpuOnly),
                        family.loadModel(folder, names::encoderFile(precision), units),
                        family.loadModel(folder, names::decoderFile(precision), units),
                        family.loadModel(folder, names::projectionFile, MLComputeUnits::cpuAndNeuralEngine),
                        Tokenizer(folder / names::vocabularyFile)};
    AppLogger(family.loggerCategory)
        .info(fmt::format("Loaded Canary (encoder/decoder: {})", names::rawValue(precision)));
    return models;
}

CanaryModels CanaryModels::downloadAndLoad(CanaryPrecision precision,
                                           const ProgressHandler& progressHandler) {
    return familyOf(precision).downloadAndLoad(
        progressHandler, [&](const platform::Path& folder) { return load(folder, precision); });
}

CanaryManager::CanaryManager(CanaryModels models, Prompt prompt)
    : models_(std::move(models)), prompt_(std::move(prompt)) {
    if (prompt_.empty()) throw ASRError::processingFailed("Canary needs a prompt");
}

std::string CanaryManager::transcribe(std::span<const float> audio) const {
    const bool translates = prompt_.size() > promptTargetLangIndex &&
                            prompt_[promptSourceLangIndex] != prompt_[promptTargetLangIndex];
    // In the message, "transcribe(audio:vad:)" is the overload with a VadManager.
    if (translates && std::ssize(audio) > maxSamples)
        logger().warning(fmt::format("Translating {} samples (> 15 s) via overlap chunking; seam merges are "
                                     "unreliable for translation output. Use transcribe(audio:vad:) to split "
                                     "at pauses.",
                                     audio.size()));
    NanCounter nanCounter;
    const Tokens tokens = transcribeOverlapping(audio, nanCounter);
    throwIfAllNaN(nanCounter);
    return detokenize(tokens);
}

std::string CanaryManager::transcribe(std::span<const float> audio,
                                      std::span<const VadSegment> speechSegments) const {
    std::vector<SampleRange> ranges;
    for (const VadSegment& segment : speechSegments)
        ranges.push_back(
            {sampleAt(segment.startTime, std::ssize(audio)), sampleAt(segment.endTime, std::ssize(audio))});
    std::ranges::sort(ranges, {}, &SampleRange::start);
    for (std::size_t i = 1; i < ranges.size(); ++i) { // removes overlaps
        ranges[i].start = std::max(ranges[i].start, ranges[i - 1].end);
        ranges[i].end = std::max(ranges[i].start, ranges[i].end);
    }

    NanCounter nanCounter;
    std::vector<std::string> texts;
    for (const SampleRange& group : packSegments(ranges, maxSamples)) {
        const auto sound = audio.subspan(std::size_t(group.start), std::size_t(group.end - group.start));
        const std::string text = detokenize(transcribeOverlapping(sound, nanCounter));
        const auto words = platform::text::trimmed(text, platform::text::Space::blanksAndBreaks);
        if (!words.empty()) texts.emplace_back(words);
    }
    throwIfAllNaN(nanCounter);
    return platform::text::joined(texts, " ");
}

std::string CanaryManager::transcribe(std::span<const float> audio, const VadManager& vad,
                                      const VadSegmentationConfig& segmentation) const {
    return transcribe(audio, vad.segmentSpeech(audio, segmentation));
}

std::string CanaryManager::transcribe(const platform::Path& file) const {
    return transcribe(AudioConverter().resampleAudioFile(file));
}

std::string CanaryManager::transcribe(const platform::Path& file, const VadManager& vad,
                                      const VadSegmentationConfig& segmentation) const {
    return transcribe(AudioConverter().resampleAudioFile(file), vad, segmentation);
}

CanaryManager::Tokens CanaryManager::transcribeOverlapping(std::span<const float> audio,
                                                           NanCounter& nanCounter) const {
    const std::int64_t sampleCount = std::ssize(audio);
    // How many tokens to search for the overlap. It lasts 3 s, and has fewer tokens than this.
    constexpr std::size_t windowTokens = 32;
    constexpr int minMatch = 4; // fewer common tokens in a row may be a coincidence
    Tokens tokens;
    for (std::int64_t start = 0;; start += maxSamples - chunkOverlapSamples) {
        const std::int64_t length = std::min(maxSamples, sampleCount - start);
        const auto window = audio.subspan(std::size_t(start), std::size_t(length));
        tokens = mergeTokenStreams(tokens, transcribeWindow(window, nanCounter), windowTokens, minMatch);
        if (start + length == sampleCount) return tokens;
    }
}

CanaryManager::Tokens CanaryManager::transcribeWindow(std::span<const float> audio,
                                                      NanCounter& nanCounter) const {
    platform::checkCancellation();
    const MLMultiArray signal({1, maxSamples}, MLMultiArrayDataType::float32);
    std::ranges::copy(audio, signal.data<float>());
    platform::replaceInvalidSamples({signal.data<float>(), audio.size()});
    const auto processed = models_.preprocessor.prediction(platform::MLDictionaryFeatureProvider(
        {{"audio_signal", signal},
         {"audio_length", MLMultiArray::ofInts({1}, {std::int32_t(audio.size())})}}));
    const auto features = processed->multiArray("processed"),
               length = processed->multiArray("processed_length");
    if (!features || !length || length->count() < 1)
        throw ASRError::processingFailed("Canary preprocessor produced no `processed`");

    const auto encoded = models_.encoder.prediction(platform::MLDictionaryFeatureProvider(
        {{"features", *features},
         {"features_length", MLMultiArray::ofInts({1}, {length->toInts().front()})}}));
    const auto frames = encoded->multiArray("encoder"), encodedLength = encoded->multiArray("encoder_length");
    if (!frames) throw ASRError::processingFailed("Canary encoder produced no `encoder`");
    const auto validFrames = encodedLength && encodedLength->count() > 0
                                 ? std::int64_t(encodedLength->toInts().front())
                                 : encoderFrames;
    const MLMultiArray mask({1, encoderFrames}, MLMultiArrayDataType::float32);
    std::fill_n(mask.data<float>(), std::clamp<std::int64_t>(validFrames, 1, encoderFrames), 1.0f);
    return greedyDecode(frameMajor(*frames), mask, nanCounter);
}

CanaryManager::Tokens CanaryManager::greedyDecode(const MLMultiArray& embeddings, const MLMultiArray& mask,
                                                  NanCounter& nanCounter) const {
    const std::int64_t capacity = capacityOf(models_.decoder), promptLength = std::ssize(prompt_);
    Tokens tokens;
    if (promptLength >= capacity) return tokens;
    const MLMultiArray ids({1, capacity}, MLMultiArrayDataType::int32),
        decoderMask({1, capacity}, MLMultiArrayDataType::float32),
        hidden({1, encoderHidden}, MLMultiArrayDataType::float32);
    std::ranges::copy(prompt_, ids.data<std::int32_t>());
    std::fill_n(decoderMask.data<float>(), promptLength, 1.0f);
    const SpeechFrames::Inputs inputs{{"input_ids", ids},
                                      {"decoder_mask", decoderMask},
                                      {"encoder_embeddings", embeddings},
                                      {"encoder_mask", mask}};
    for (std::int64_t position = promptLength; position < capacity; ++position) {
        platform::checkCancellation();
        // The decoder gets all tokens so far and returns a state for each. The last state yields the next
        // token.
        const MLMultiArray states =
            SpeechFrames::predict(models_.decoder, inputs, "decoder", "Canary decoder");
        hidden.copyFrom(SpeechFrames::slice(states, position - 1, 1));
        const std::vector<float> scores =
            SpeechFrames::predict(models_.projection, {{"hidden", hidden}}, "logits", "Canary projection")
                .toFloats();
        const bool isValid = nanCounter.check(scores);
        if (!isValid) break;
        const int token = int(platform::indexOfGreatest(scores));
        if (token == eosId) break;
        tokens.push_back(token);
        ids.data<std::int32_t>()[position] = token;
        decoderMask.data<float>()[position] = 1;
    }
    return tokens;
}

std::string CanaryManager::detokenize(const Tokens& tokens) const {
    return withoutTags(models_.tokenizer.decode(tokens));
}

std::vector<int> CanaryManager::mergeTokenStreams(const std::vector<int>& prefix,
                                                  const std::vector<int>& suffix, std::size_t windowTokens,
                                                  int minMatch) {
    const auto tail = std::span(prefix).last(std::min(windowTokens, prefix.size())),
               head = std::span(suffix).first(std::min(windowTokens, suffix.size()));
    const auto run =
        SequenceMatcher::findLongestRun(tail, head, minMatch, SequenceMatcher::TieBreak::earliest);
    const int overlapEnd = run ? run->rightStartIndex + run->length : 0; // in `suffix`
    std::vector<int> merged = prefix;
    merged.insert(merged.end(), suffix.begin() + overlapEnd, suffix.end());
    return merged;
}

std::vector<CanaryManager::SampleRange> CanaryManager::packSegments(std::span<const SampleRange> ranges,
                                                                    std::int64_t maxSamples) {
    std::vector<SampleRange> groups;
    for (const SampleRange& range : ranges) {
        if (range.end <= range.start) continue;
        if (!groups.empty() && range.end - groups.back().start <= maxSamples)
            groups.back().end = range.end;
        else
            groups.push_back(range);
    }
    return groups;
}

} // namespace vantor
