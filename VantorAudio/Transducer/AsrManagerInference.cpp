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

/// What to try in turn if no text was found in clear speech. Normally, the networks are told where the sound
/// ends and the padding begins. With a "full" length, a network takes the padding for sound. With
/// `trimmedTail`, about 200 ms at the end of the sound are silenced, and count as padding.
constexpr AsrManager::InferenceLengthPolicy retryPolicies[]{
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

using ModelInputs = std::map<std::string, platform::MLFeatureValue>;

/// Collects the encoder's inputs from the preprocessor's output or, if missing there, from its input.
ModelInputs encoderInputs(const platform::MLModel& encoder, const platform::MLFeatureProvider& preprocessed,
                          const platform::MLFeatureProvider& original) {
    ModelInputs inputs;
    for (const auto& [name, description] : encoder.modelDescription().inputDescriptionsByName) {
        auto value = preprocessed.featureValue(name);
        if (!value) value = original.featureValue(name);
        if (!value)
            throw ASRError::processingFailed(fmt::format(
                "Missing required encoder input: {}. Available inputs: {}, fallback inputs: {}", name,
                fmt::join(preprocessed.featureNames(), ", "), fmt::join(original.featureNames(), ", ")));
        inputs.emplace(name, std::move(*value));
    }
    return inputs;
}

/// Returns the mel frames, which describe the sound to the encoder. Null if there is no such array of three
/// dimensions.
const MLMultiArray* melOf(const ModelInputs& inputs) {
    const auto mel = inputs.find("mel");
    const MLMultiArray* array = mel == inputs.end() ? nullptr : mel->second.multiArrayValue();
    return array && array->shape().size() == 3 ? array : nullptr;
}

/// Cuts off padding, so that an encoder for short sound gets only the number of mel frames that it takes.
void sliceMel(ModelInputs& inputs, std::int64_t frames) {
    const MLMultiArray* mel = melOf(inputs);
    if (!mel || mel->shape()[2] == frames) return;
    const auto& shape = mel->shape();
    if (shape[0] != 1 || shape[2] < frames || mel->dataType() != MLMultiArrayDataType::float32)
        throw ASRError::processingFailed(
            fmt::format("Cannot slice mel {} of type {} to {} frames", shape, int(mel->dataType()), frames));
    const MLMultiArray first(mel->memory(), {1, shape[1], frames}, mel->dataType(), mel->strides());
    inputs.insert_or_assign("mel", first);
}

/// Tells the encoder that all frames are sound, even the padding.
void countPaddingAsSound(ModelInputs& inputs) {
    const MLMultiArray* mel = melOf(inputs);
    const auto length = inputs.find("mel_length");
    const MLMultiArray* soundFrames = length == inputs.end() ? nullptr : length->second.multiArrayValue();
    if (!mel || !soundFrames) return;
    MLMultiArray allFrames(soundFrames->shape(), soundFrames->dataType());
    allFrames.set(0, double(mel->shape()[2]));
    length->second = allFrames;
}

/// Returns how many samples are left without the last 200 ms of the sound, rounded down to whole frames. At
/// least 2 s are left, because shorter sound may well have no words.
int trimmedLength(int soundLength) {
    constexpr int tail = ASRConstants::sampleRate / 5, minLength = 2 * ASRConstants::sampleRate;
    return std::max(soundLength - tail, minLength) / frameSamples * frameSamples;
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
                              TdtDecoderState& state, const TdtWindowOptions& options) const {
        const int paddedLength = int(window.samples.size());
        int soundLength = window.originalLength.value_or(paddedLength);
        auto audio = sharedMLArrayCache().borrow({1, paddedLength}, MLMultiArrayDataType::float32);
        float* const samples = audio->data<float>();
        std::ranges::copy(window.samples, samples);
        if (policy.trimmedTail) { // silence the end of the sound
            const int end = std::min(soundLength, paddedLength);
            soundLength = trimmedLength(soundLength);
            if (soundLength < end) std::fill(samples + soundLength, samples + end, 0.0f);
        }
        // What the preprocessor takes for sound. The "full" length includes the padding.
        const int declaredLength = policy.preprocessorFull ? paddedLength : soundLength;
        const platform::MLDictionaryFeatureProvider input(
            {{"audio_signal", *audio}, {"audio_length", MLMultiArray::ofInts({1}, {declaredLength})}});

        platform::checkCancellation();
        // Some preprocessors include the encoder. Then `encoded` is already complete.
        auto encoded = models_.preprocessor.prediction(input);
        if (models_.encoder) encoded = encode(*encoded, input, policy);
        const auto frames = encoded->multiArray("encoder");
        const auto frameCount = encoded->multiArray("encoder_length");
        if (!frames) throw ASRError::processingFailed("Invalid encoder output");
        if (!frameCount || frameCount->count() < 1)
            throw ASRError::processingFailed("Invalid encoder output length");
        const std::int64_t validFrames = platform::numbers::truncated((*frameCount)[0]).value_or(0);
        // `count()` is the number of all values, so this limit is only against absurd lengths.
        const int sequenceLength = int(std::clamp<std::int64_t>(validFrames, 0, frames->count()));
        int endFrame = int(ASRConstants::calculateEncoderFrames(soundLength));
        // The caller may say where decoding ends. But a silenced tail is never decoded.
        if (window.actualAudioFrames && !policy.trimmedTail) endFrame = *window.actualAudioFrames;
        const TdtDecoderV3 decoder(config_, models_.decoder, models_.joint);
        return {decoder.decodeWithTimings({*frames, sequenceLength, endFrame}, options, state,
                                          version_.isV3Family ? &vocabulary_ : nullptr, punctuationTokenIds_),
                sequenceLength};
    }

private:
    /// Runs an encoder on the preprocessor's output. Of the encoders for shorter sound (the encoder ladder),
    /// uses the smallest one that takes all of the sound or, if there is none, the usual encoder.
    platform::MLModel::Features encode(const platform::MLFeatureProvider& preprocessed,
                                       const platform::MLFeatureProvider& original,
                                       AsrManager::InferenceLengthPolicy policy) const {
        const auto melLength = preprocessed.multiArray("mel_length");
        const double neededFrames = melLength ? (*melLength)[0] : std::numeric_limits<double>::max();
        const auto& ladder = models_.encoderLadder;
        const auto smallest = std::ranges::find_if(
            ladder, [&](const auto& encoder) { return encoder.melFrames >= neededFrames; });
        const bool isInLadder = smallest != ladder.end();
        const platform::MLModel& encoder = isInLadder ? smallest->model : *models_.encoder;
        ModelInputs inputs = encoderInputs(encoder, preprocessed, original);
        if (isInLadder) sliceMel(inputs, smallest->melFrames);
        if (policy.encoderFull) countPaddingAsSound(inputs);
        platform::checkCancellation();
        return encoder.prediction(platform::MLDictionaryFeatureProvider(std::move(inputs)));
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
    if (names.empty()) return "actual"; // the actual length of the sound
    return fmt::format("{}", fmt::join(names, "+"));
}

bool AsrManager::shouldRecoverEmptyDecode(std::span<const float> samples, std::int64_t actualLength) {
    constexpr float nearSilence = 0.003f; // a root mean square
    const std::int64_t count = std::min(std::int64_t(samples.size()), actualLength);
    if (count < 2 * ASRConstants::sampleRate) return false; // such short sound may well have no words
    double energy = 0;
    for (const float sample : samples.first(std::size_t(count))) energy += sample * sample;
    return std::sqrt(energy / double(count)) >= nearSilence;
}

/// A recovery is another try, after no text was found in clear speech.
bool AsrManager::recoveryIsCredible(const TdtHypothesis& hypothesis) {
    constexpr float minMeanConfidence = 0.7f;
    const std::vector<float>& confidences = hypothesis.tokenConfidences;
    const std::size_t tokenCount = hypothesis.ySequence.size();
    if (tokenCount < 2 || confidences.empty()) return false;
    const float sum = std::accumulate(confidences.begin(), confidences.end(), 0.0f);
    return sum / float(confidences.size()) >= minMeanConfidence;
}

/// The timings are those of the tokens.
AsrManager::Inference AsrManager::executeMLInferenceWithTimings(const Window& window, TdtDecoderState& state,
                                                                const TdtWindowOptions& options) const {
    return infer(requireLoaded(), window, state, options);
}

AsrManager::Inference AsrManager::infer(const Loaded& loaded, const Window& window, TdtDecoderState& state,
                                        TdtWindowOptions options) const {
    const AsrModelVersionInfo& version = versionInfo(loaded.models->version);
    if (options.language && !version.isV3Family) {
        logger().debug(loaded.models->version == AsrModelVersion::tdtJa
                           ? "Ignoring `language` hint for tdtJa: TokenLanguageFilter currently supports "
                             "Latin/Cyrillic only; Japanese output is always kept."
                           : fmt::format("Ignoring `language` hint: script filtering requires the v3 joint "
                                         "decoder; loaded model is {}.",
                                         version.name));
        options.language.reset();
    }
    const TokenInfo& tokenInfo = *loaded.tokenInfo;
    const Pass pass(*loaded.models, tokenInfo.vocabulary, tokenInfo.punctuationTokenIds, config_);
    const int length = window.originalLength.value_or(int(window.samples.size()));
    // Decoding changes the state, so a second try needs a copy from before the first one.
    std::optional<TdtDecoderState> snapshot;
    if (version.isV3Family && shouldRecoverEmptyDecode(window.samples, length)) snapshot = state.copy();

    Inference first = pass.run(window, {}, state, options);
    if (!snapshot || !first.hypothesis.isEmpty()) return first;
    // No text was found in clear speech. Try again, and tell the networks another length of the sound.
    for (const InferenceLengthPolicy& policy : retryPolicies) {
        TdtDecoderState newState = snapshot->copy();
        Inference recovered = pass.run(window, policy, newState, options);
        if (!recoveryIsCredible(recovered.hypothesis)) continue;
        logger().info(
            fmt::format("Empty decode of {:.1f} s of speech recovered with the {} length policy: {} tokens",
                        double(length) / ASRConstants::sampleRate, policy.description(),
                        recovered.hypothesis.ySequence.size()));
        state = std::move(newState);
        return recovered;
    }
    return first;
}

} // namespace vantor
