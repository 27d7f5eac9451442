#include "VantorAudio/VoiceActivity/VadManager.h"

#include "Platform/Audio/SampleConverter.h"
#include "Platform/System/Date.h"
#include "Platform/Tasks/Cancellation.h"
#include "Platform/Text/Forms.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/Foundation/MLArrayCache.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace vantor {

namespace {

using platform::MLMultiArrayDataType;

constexpr std::size_t stateLength = 128; ///< numbers in each part of the network's state

const AppLogger& logger() {
    static const AppLogger instance("VadManager");
    return instance;
}

std::string describe(VadError::Case kind, const std::string& detail) {
    switch (kind) {
    case VadError::Case::modelProcessingFailed:
        return "Model processing failed: " + detail;
    case VadError::Case::modelLoadingFailed:
        return "Failed to load VAD model";
    case VadError::Case::invalidConfiguration:
        break;
    }
    return "Invalid settings for voice activity detection";
}

platform::MLModel loadModel(const VadConfig& config, const std::optional<platform::Path>& modelDirectory,
                            const ProgressHandler& progressHandler) {
    const double begin = platform::clocks::steadySeconds();
    ModelHub::Request request{.repo = Repo::vad, .progressHandler = progressHandler};
    if (modelDirectory) request.directory = *modelDirectory / "Models";
    const std::string file = ModelNames::VAD::sileroVadFile;
    const auto models = ModelHub::loadModels(request, {file}, config.computeUnits);
    const auto model = models.find(file);
    if (model == models.end()) {
        logger().error("Failed to load VAD model from downloaded models");
        throw VadError(VadError::Case::modelLoadingFailed);
    }
    logger().info("VAD model loaded successfully");
    logger().info(
        fmt::format("VAD system initialized in {:.2f}s", platform::clocks::steadySeconds() - begin));
    return model->second;
}

/// Writes up to `length` values to `destination`, and fills the rest with zeros.
void copyPadded(std::span<const float> values, std::size_t length, float* destination) {
    const std::size_t count = std::min(values.size(), length);
    std::copy_n(values.begin(), count, destination);
    std::fill_n(destination + count, length - count, 0.0f);
}

/// Returns the first `count` values of the output `name`. If there is no such output, uses one whose name
/// contains `name`. `what` describes the output in messages.
std::vector<float> output(const platform::MLFeatureProvider& outputs, const std::string& name,
                          const std::string& what, std::size_t count) {
    auto array = outputs.multiArray(name);
    if (!array)
        for (const std::string& candidate : outputs.featureNames())
            if (platform::text::lowercased(candidate).find(name) != std::string::npos)
                if ((array = outputs.multiArray(candidate))) break;
    if (!array) {
        logger().error("No " + platform::text::lowercased(what) + " found");
        throw VadError(VadError::Case::modelProcessingFailed, "No " + what);
    }
    std::vector<float> values = array->toFloats();
    if (values.size() < count)
        throw VadError(VadError::Case::modelProcessingFailed,
                       fmt::format("{} has {} values, expected {}", name, values.size(), count));
    values.resize(count);
    return values;
}

} // namespace

VadError::VadError(Case kind, const std::string& detail) : Error(describe(kind, detail)), kind(kind) {}

VadManager::VadManager(const VadConfig& config, const std::optional<platform::Path>& modelDirectory,
                       const ProgressHandler& progressHandler)
    : config_(config), model_(loadModel(config, modelDirectory, progressHandler)) {}

VadManager::VadManager(const VadConfig& config, platform::MLModel vadModel)
    : config_(config), model_(std::move(vadModel)) {
    logger().info("VAD initialized with provided model");
}

VadResult VadManager::processChunk(std::span<const float> given, const VadState& inputState) const {
    const double begin = platform::clocks::steadySeconds();
    std::vector<float> chunk(given.begin(),
                             given.begin() + std::min<std::int64_t>(std::ssize(given), chunkSize));
    platform::replaceInvalidSamples(chunk);
    // Repeat the last sample. A sudden drop to 0 would sound like a click.
    chunk.resize(chunkSize, chunk.empty() ? 0 : chunk.back());

    MLArrayCache& arrays = sharedMLArrayCache();
    // The network gets the last samples of the previous chunk, followed by this chunk.
    constexpr std::int64_t contextLength = VadState::contextLength;
    const auto audio = arrays.borrow({1, contextLength + chunkSize}, MLMultiArrayDataType::float32);
    const auto hidden = arrays.borrow({1, stateLength}, MLMultiArrayDataType::float32);
    const auto cell = arrays.borrow({1, stateLength}, MLMultiArrayDataType::float32);
    copyPadded(inputState.context, contextLength, audio->data<float>());
    copyPadded(chunk, chunkSize, audio->data<float>() + contextLength);
    copyPadded(inputState.hiddenState, stateLength, hidden->data<float>());
    copyPadded(inputState.cellState, stateLength, cell->data<float>());

    VadResult result;
    try {
        const auto outputs = model_.prediction(platform::MLDictionaryFeatureProvider(
            {{"audio_input", *audio}, {"hidden_state", *hidden}, {"cell_state", *cell}}));
        result.probability = output(*outputs, "vad_output", "VAD output", 1)[0];
        if (std::isnan(result.probability))
            throw VadError(VadError::Case::modelProcessingFailed, "vad_output is not a number");
        result.outputState.hiddenState =
            output(*outputs, "new_hidden_state", "new hidden state output", stateLength);
        result.outputState.cellState =
            output(*outputs, "new_cell_state", "new cell state output", stateLength);
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const platform::Error& error) { // including the VadErrors from above
        logger().error(std::string("Model processing failed: ") + error.what());
        throw VadError(VadError::Case::modelProcessingFailed, error.what());
    }
    result.outputState.context.assign(chunk.end() - contextLength, chunk.end());
    result.isVoiceActive = result.probability >= config_.defaultThreshold;
    result.processingTime = platform::clocks::steadySeconds() - begin;
    return result;
}

std::vector<VadResult> VadManager::process(std::span<const float> samples) const {
    std::vector<VadResult> results;
    for (std::size_t at = 0; at < samples.size(); at += chunkSize) {
        platform::checkCancellation();
        const auto chunk = samples.subspan(at, std::min<std::size_t>(chunkSize, samples.size() - at));
        results.push_back(processChunk(chunk, results.empty() ? VadState() : results.back().outputState));
    }
    return results;
}

std::vector<VadResult> VadManager::process(const platform::Path& file) const {
    return process(AudioConverter().resampleAudioFile(file));
}

std::vector<VadResult> VadManager::process(const platform::AVAudioPCMBuffer& buffer) const {
    return process(AudioConverter().resampleBuffer(buffer));
}

std::vector<VadSegment> VadManager::segmentSpeech(std::span<const float> samples,
                                                  const VadSegmentationConfig& segmentation) const {
    return segmentSpeech(process(samples), std::ssize(samples), segmentation);
}

std::vector<VadSegment> VadManager::segmentSpeech(const std::vector<VadResult>& results,
                                                  std::int64_t totalSamples,
                                                  const VadSegmentationConfig& segmentation) const {
    std::vector<float> probabilities;
    for (const VadResult& result : results) probabilities.push_back(result.probability);
    return VadSegmentation::segments(probabilities, totalSamples,
                                     segmentation.effectiveSpeechThreshold(config_.defaultThreshold),
                                     segmentation);
}

std::vector<std::vector<float>>
VadManager::segmentSpeechAudio(std::span<const float> samples,
                               const VadSegmentationConfig& segmentation) const {
    std::vector<std::vector<float>> pieces;
    for (const VadSegment& segment : segmentSpeech(samples, segmentation)) {
        const std::int64_t start =
            std::clamp<std::int64_t>(segment.startSample(sampleRate), 0, std::ssize(samples));
        const std::int64_t end = std::clamp(segment.endSample(sampleRate), start, std::ssize(samples));
        pieces.emplace_back(samples.begin() + start, samples.begin() + end);
    }
    return pieces;
}

VadStreamResult VadManager::processStreamingChunk(std::span<const float> chunk, const VadStreamState& state,
                                                  const VadSegmentationConfig& segmentation,
                                                  std::optional<int> timeResolution) const {
    segmentation.validate();
    const VadResult chunkResult = processChunk(chunk, state.modelState);
    const float speechThreshold = segmentation.effectiveSpeechThreshold(config_.defaultThreshold),
                silenceThreshold = segmentation.effectiveNegativeThreshold(speechThreshold);
    const auto padding = std::int64_t(segmentation.speechPadding * sampleRate);
    const auto minSilence = std::int64_t(segmentation.minSilenceDuration * sampleRate);

    VadStreamResult result{state, {}, chunkResult.probability};
    VadStreamState& next = result.state;
    next.modelState = chunkResult.outputState;
    next.processedSamples += std::ssize(chunk);
    const auto report = [&](VadStreamEvent::Kind kind, std::int64_t sample) {
        VadStreamEvent event{kind, std::max<std::int64_t>(0, sample), {}};
        if (timeResolution) { // the number of decimal places
            const double scale = std::pow(10, *timeResolution);
            event.time = std::round(double(event.sampleIndex) / sampleRate * scale) / scale;
        }
        result.event = event;
    };
    const bool wasSpeaking = state.triggered;
    if (chunkResult.probability >= speechThreshold) {
        next.tempEndSample.reset();
        if (!wasSpeaking) report(VadStreamEvent::Kind::speechStart, state.processedSamples - padding);
        next.triggered = true;
    } else if (wasSpeaking && chunkResult.probability < silenceThreshold) {
        // The speech ends when `minSilence` has passed since the end of the first silent chunk.
        if (!next.tempEndSample) next.tempEndSample = next.processedSamples;
        if (next.processedSamples - *next.tempEndSample >= minSilence) {
            const std::int64_t silenceStart = *next.tempEndSample - std::ssize(chunk);
            report(VadStreamEvent::Kind::speechEnd, silenceStart + padding);
            next.triggered = false;
            next.tempEndSample.reset();
        }
    }
    return result;
}

} // namespace vantor
