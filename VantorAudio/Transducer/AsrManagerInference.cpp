#include "VantorAudio/Transducer/AsrManager.h"

#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/MLArrayCache.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace vantor {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

constexpr int frameSamples = ASRConstants::samplesPerEncoderFrame;

/// The policies to try in turn if speech decoded to nothing.
constexpr AsrManager::InferenceLengthPolicy recoveryLadder[]{
    {.encoderFull = true},
    {.preprocessorFull = true},
    {.trimmedTail = true},
    {.encoderFull = true, .trimmedTail = true},
    {.preprocessorFull = true, .trimmedTail = true},
};

const AppLogger& logger() {
    static const AppLogger instance("ASR");
    return instance;
}

using Features = std::map<std::string, platform::MLFeatureValue>;

/// Collects the encoder's inputs from the preprocessor's output or, if missing there, from its input.
Features encoderInputs(const platform::MLModel& encoder, const platform::MLFeatureProvider& output,
                       const platform::MLFeatureProvider& original) {
    Features features;
    for (const auto& [name, description] : encoder.modelDescription().inputDescriptionsByName) {
        auto value = output.featureValue(name);
        if (!value) value = original.featureValue(name);
        if (!value)
            throw ASRError::processingFailed(fmt::format(
                "Missing required encoder input: {}. Available inputs: {}, fallback inputs: {}", name,
                fmt::join(output.featureNames(), ", "), fmt::join(original.featureNames(), ", ")));
        features.emplace(name, std::move(*value));
    }
    return features;
}

/// Returns the sound's features, an array of three dimensions, or null if there are none.
const MLMultiArray* melOf(const Features& features) {
    const auto mel = features.find("mel");
    const MLMultiArray* array = mel == features.end() ? nullptr : mel->second.multiArrayValue();
    return array && array->shape().size() == 3 ? array : nullptr;
}

/// Cuts the sound's features ("mel") to the length that an encoder for short sound takes. The number of valid
/// frames, "mel_length", stays the same.
void sliceMel(Features& features, std::int64_t frames) {
    const MLMultiArray* mel = melOf(features);
    if (!mel || mel->shape()[2] == frames) return;
    const auto& shape = mel->shape();
    if (shape[0] != 1 || shape[2] < frames || mel->dataType() != MLMultiArrayDataType::float32)
        throw ASRError::processingFailed(
            fmt::format("Cannot slice mel {} of type {} to {} frames", shape, int(mel->dataType()), frames));
    const MLMultiArray first(mel->memory(), {1, shape[1], frames}, mel->dataType(), mel->strides());
    features.insert_or_assign("mel", first);
}

/// Tells the encoder that all frames are sound, including the padding.
void declareFullMelLength(Features& features) {
    const MLMultiArray* mel = melOf(features);
    const auto length = features.find("mel_length");
    const MLMultiArray* declared = length == features.end() ? nullptr : length->second.multiArrayValue();
    if (!mel || !declared) return;
    const MLMultiArray full(declared->shape(), declared->dataType());
    full.set(0, double(mel->shape()[2]));
    length->second = full;
}

/// One pass through all the networks.
class Pass {
public:
    Pass(const AsrModels& models, const TokenPieces& vocabulary, const std::set<int>& punctuationTokenIds,
         const ASRConfig& config)
        : models_(models),
          version_(versionInfo(models.version)),
          vocabulary_(vocabulary),
          punctuationTokenIds_(punctuationTokenIds),
          config_(config) {
        config_.tdtConfig.blankId = version_.blankId;
        config_.encoderHiddenSize = version_.encoderHiddenSize;
    }

    AsrManager::Inference run(const AsrManager::Window& window, AsrManager::InferenceLengthPolicy policy,
                              TdtDecoderState& state, const TdtWindowPlacement& placement) const {
        const int count = int(window.samples.size()), length = window.originalLength.value_or(count);
        int declared = length;
        auto audio = sharedMLArrayCache().borrow({1, count}, MLMultiArrayDataType::float32);
        float* const samples = audio->data<float>();
        std::ranges::copy(window.samples, samples);
        if (policy.trimmedTail) {
            // Silences the last 200 ms, but leaves at least 2 s.
            declared = std::max(length - 3200, 32000) / frameSamples * frameSamples;
            const int end = std::min(length, count);
            if (declared < end) std::fill(samples + declared, samples + end, 0.0f);
        }
        const platform::MLDictionaryFeatureProvider input(
            {{"audio_signal", *audio},
             {"audio_length", MLMultiArray::ofInts({1}, {policy.preprocessorFull ? count : declared})}});

        platform::checkCancellation();
        // Some preprocessors include the encoder. Then `encoded` is already complete.
        auto encoded = models_.preprocessor.prediction(input);
        if (models_.encoder) encoded = encode(*encoded, input, policy);
        const auto frames = encoded->multiArray("encoder"),
                   frameCount = encoded->multiArray("encoder_length");
        if (!frames) throw ASRError::processingFailed("Invalid encoder output");
        if (!frameCount || frameCount->count() < 1)
            throw ASRError::processingFailed("Invalid encoder output length");
        const std::int64_t declaredFrames = platform::numbers::truncated((*frameCount)[0]).value_or(0);
        const int sequenceLength = int(std::clamp<std::int64_t>(declaredFrames, 0, frames->count()));
        const int soundFrames = int(ASRConstants::calculateEncoderFrames(declared));
        const TdtDecoderV3 decoder(config_, models_.decoder, models_.joint);
        return {decoder.decodeWithTimings(
                    {*frames, sequenceLength,
                     policy.trimmedTail ? soundFrames : window.actualAudioFrames.value_or(soundFrames)},
                    placement, state, version_.isV3Family ? &vocabulary_ : nullptr, punctuationTokenIds_),
                sequenceLength};
    }

private:
    /// Uses the encoder for the shortest length that fits all features.
    platform::MLModel::Features encode(const platform::MLFeatureProvider& preprocessed,
                                       const platform::MLFeatureProvider& original,
                                       AsrManager::InferenceLengthPolicy policy) const {
        const auto melLength = preprocessed.multiArray("mel_length");
        const double needed = melLength ? (*melLength)[0] : std::numeric_limits<double>::max();
        const auto& ladder = models_.encoderLadder;
        const auto function = std::ranges::find_if(
            ladder, [&](const auto& candidate) { return candidate.melFrames >= needed; });
        const platform::MLModel& encoder = function == ladder.end() ? *models_.encoder : function->model;
        Features features = encoderInputs(encoder, preprocessed, original);
        if (function != ladder.end()) sliceMel(features, function->melFrames);
        if (policy.encoderFull) declareFullMelLength(features);
        platform::checkCancellation();
        return encoder.prediction(platform::MLDictionaryFeatureProvider(std::move(features)));
    }

    const AsrModels& models_;
    const AsrModelVersionInfo& version_;
    const TokenPieces& vocabulary_;
    const std::set<int>& punctuationTokenIds_;
    ASRConfig config_;
};

} // namespace

std::string AsrManager::InferenceLengthPolicy::description() const {
    std::vector<const char*> names;
    if (encoderFull) names.push_back("encoderFull");
    if (preprocessorFull) names.push_back("preprocessorFull");
    if (trimmedTail) names.push_back("trimmedTail");
    return names.empty() ? "actual" : fmt::format("{}", fmt::join(names, "+"));
}

bool AsrManager::shouldRecoverEmptyDecode(std::span<const float> samples, std::int64_t actualLength) {
    const std::int64_t count = std::min(std::int64_t(samples.size()), actualLength);
    if (count < 2 * ASRConstants::sampleRate) return false;
    double energy = 0;
    for (const float sample : samples.first(std::size_t(count))) energy += sample * sample;
    return std::sqrt(energy / double(count)) >= 0.003f;
}

bool AsrManager::recoveryIsCredible(const TdtHypothesis& hypothesis) {
    const std::vector<float>& confidences = hypothesis.tokenConfidences;
    return hypothesis.ySequence.size() > 1 && !confidences.empty() &&
           std::accumulate(confidences.begin(), confidences.end(), 0.0f) / float(confidences.size()) >= 0.7f;
}

AsrManager::Inference AsrManager::executeMLInferenceWithTimings(const Window& window, TdtDecoderState& state,
                                                                const TdtWindowPlacement& placement) const {
    return infer(requireLoaded(), window, state, placement);
}

AsrManager::Inference AsrManager::infer(const Loaded& loaded, const Window& window, TdtDecoderState& state,
                                        TdtWindowPlacement placement) const {
    const AsrModelVersionInfo& version = versionInfo(loaded.models->version);
    if (placement.language && !version.isV3Family) {
        logger().debug(loaded.models->version == AsrModelVersion::tdtJa
                           ? "Ignoring `language` hint for tdtJa: TokenLanguageFilter currently supports "
                             "Latin/Cyrillic only; Japanese output is always kept."
                           : fmt::format("Ignoring `language` hint: script filtering requires the v3 joint "
                                         "decoder; loaded model is {}.",
                                         version.name));
        placement.language.reset();
    }
    const Pass pass(*loaded.models, loaded.text->vocabulary, loaded.text->punctuationTokenIds, config_);
    const int length = window.originalLength.value_or(int(window.samples.size()));
    // Decoding changes the state, so a second try needs a copy from before the first one.
    std::optional<TdtDecoderState> snapshot;
    if (version.isV3Family && shouldRecoverEmptyDecode(window.samples, length)) snapshot = state.copy();

    Inference first = pass.run(window, {}, state, placement);
    if (!snapshot || !first.hypothesis.ySequence.empty() || !first.hypothesis.suppressedTokens.empty())
        return first;
    for (const InferenceLengthPolicy& policy : recoveryLadder) {
        TdtDecoderState attempt = snapshot->copy();
        Inference recovered = pass.run(window, policy, attempt, placement);
        if (!recoveryIsCredible(recovered.hypothesis)) continue;
        logger().info(
            fmt::format("Empty decode of {:.1f} s of speech recovered with the {} length policy: {} tokens",
                        double(length) / ASRConstants::sampleRate, policy.description(),
                        recovered.hypothesis.ySequence.size()));
        state = std::move(attempt);
        return recovered;
    }
    return first;
}

} // namespace vantor
