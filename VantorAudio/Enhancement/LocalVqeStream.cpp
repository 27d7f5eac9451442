#include "VantorAudio/Enhancement/LocalVqeStream.h"

#include "Platform/Audio/SampleConverter.h"
#include "Platform/Models/ArrayConstraint.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Enhancement/LocalVqeManager.h"

#include <fmt/format.h>

#include <algorithm>

namespace vantor {

namespace {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

/// Creates an array for the microphone's samples. Throws if the model's inputs have another length.
MLMultiArray makeInput(const platform::MLModel& model, std::int64_t samplesPerCall) {
    const auto& inputs = model.modelDescription().inputDescriptionsByName;
    const auto *mic = platform::arrayConstraint(inputs, "mic"),
               *reference = platform::arrayConstraint(inputs, "ref");
    if (!mic || !reference) throw LocalVqeError::modelLoadingFailed("model lacks 'mic'/'ref' inputs");
    MLMultiArray array(mic->shape, MLMultiArrayDataType::float32);
    if (array.count() != samplesPerCall || reference->shape != mic->shape)
        throw LocalVqeError::modelLoadingFailed(
            fmt::format("model consumes {} samples per call, expected {}", array.count(), samplesPerCall));
    return array;
}

} // namespace

LocalVqeError LocalVqeError::modelLoadingFailed(const std::string& reason) {
    return {Case::modelLoadingFailed, "Failed to load LocalVQE model: " + reason};
}
LocalVqeError LocalVqeError::lengthMismatch(std::size_t mic, std::size_t reference) {
    return {Case::lengthMismatch,
            fmt::format("LocalVQE mic ({}) and reference ({}) sample counts differ", mic, reference)};
}
LocalVqeError LocalVqeError::modelProcessingFailed(const std::string& reason) {
    return {Case::modelProcessingFailed, "LocalVQE processing failed: " + reason};
}

LocalVqeStream::LocalVqeStream(platform::MLModel model, std::int64_t samplesPerCall)
    : model_(std::move(model)),
      samplesPerCall_(samplesPerCall),
      micInput_(makeInput(model_, samplesPerCall)),
      referenceInput_(micInput_.copy()),
      leadingSamplesToDrop_(LocalVqeManager::outputDelaySamples) {
    // A state "x" is the input "in_x" and the output "out_x".
    constexpr std::string_view prefix = "in_";
    const platform::MLModelDescription& description = model_.modelDescription();
    for (const auto& [input, feature] : description.inputDescriptionsByName) {
        if (!input.starts_with(prefix) || !feature.multiArrayConstraint) continue;
        const std::string name = input.substr(prefix.size());
        if (!description.outputDescriptionsByName.contains("out_" + name))
            throw LocalVqeError::modelLoadingFailed("state '" + name + "' has no matching output");
        stateShapes_.emplace(name, feature.multiArrayConstraint->shape);
    }
    if (stateShapes_.empty())
        throw LocalVqeError::modelLoadingFailed("model exposes no in_*/out_* state tensors");
}

/// Runs an operation when it is its turn. If the operation fails, discards the clip. If it is cancelled while
/// it waits for its turn, the clip stays unchanged.
template<class Operation>
std::vector<float> LocalVqeStream::exclusively(const Operation& operation) {
    const platform::OperationGate::Turn turn(gate_);
    try {
        return operation();
    } catch (...) {
        clearClip();
        throw;
    }
}

std::vector<float> LocalVqeStream::enhance(std::span<const float> mic, std::span<const float> reference) {
    if (mic.size() != reference.size()) throw LocalVqeError::lengthMismatch(mic.size(), reference.size());
    return exclusively([&] {
        pendingMic_.insert(pendingMic_.end(), mic.begin(), mic.end());
        pendingReference_.insert(pendingReference_.end(), reference.begin(), reference.end());
        platform::replaceInvalidSamples(pendingMic_);
        platform::replaceInvalidSamples(pendingReference_);
        samplesIn_ += std::ssize(mic);
        return enhancePending();
    });
}

std::vector<float> LocalVqeStream::flush() {
    return exclusively([&]() -> std::vector<float> {
        const std::int64_t remaining = samplesIn_ - samplesOut_;
        std::vector<float> rest;
        if (remaining > 0) {
            // The model returns the last samples only when more sound follows. So this adds silence, up to a
            // multiple of `samplesPerCall_`.
            const std::int64_t samplesNeeded = std::ssize(pendingMic_) + LocalVqeManager::outputDelaySamples;
            const std::int64_t calls = (samplesNeeded + samplesPerCall_ - 1) / samplesPerCall_;
            pendingMic_.resize(std::size_t(calls * samplesPerCall_));
            pendingReference_.resize(pendingMic_.size());
            rest = enhancePending();
            rest.resize(std::size_t(remaining));
        }
        clearClip();
        return rest;
    });
}

void LocalVqeStream::reset() {
    const platform::OperationGate::Turn turn(gate_);
    clearClip();
}

/// Enhances the pending samples, always `samplesPerCall_` at once. Fewer samples stay pending.
std::vector<float> LocalVqeStream::enhancePending() {
    std::vector<float> enhanced;
    std::int64_t sent = 0;
    for (; std::ssize(pendingMic_) - sent >= samplesPerCall_; sent += samplesPerCall_)
        runCall(pendingMic_.data() + sent, pendingReference_.data() + sent, enhanced);
    pendingMic_.erase(pendingMic_.begin(), pendingMic_.begin() + sent);
    pendingReference_.erase(pendingReference_.begin(), pendingReference_.begin() + sent);
    return withoutDelay(std::move(enhanced));
}

void LocalVqeStream::runCall(const float* mic, const float* reference, std::vector<float>& enhanced) {
    platform::checkCancellation();
    std::copy_n(mic, samplesPerCall_, micInput_.data<float>());
    std::copy_n(reference, samplesPerCall_, referenceInput_.data<float>());
    std::map<std::string, platform::MLFeatureValue> inputs{{"mic", micInput_}, {"ref", referenceInput_}};
    for (const auto& [name, shape] : stateShapes_) {
        const auto state = states_.find(name);
        inputs.emplace("in_" + name, state != states_.end()
                                         ? state->second
                                         : MLMultiArray(shape, MLMultiArrayDataType::float32));
    }
    platform::MLModel::Features outputs;
    try {
        outputs = model_.prediction(platform::MLDictionaryFeatureProvider(std::move(inputs)));
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const platform::Error& error) {
        platform::checkCancellation(); // if the task was cancelled, reports that instead
        throw LocalVqeError::modelProcessingFailed(error.what());
    }
    platform::checkCancellation();
    for (const auto& [name, shape] : stateShapes_) {
        auto state = outputs->multiArray("out_" + name);
        if (!state) throw LocalVqeError::modelProcessingFailed("missing state output '" + name + "'");
        states_.insert_or_assign(name, *std::move(state));
    }
    const auto clean = outputs->multiArray("enhanced");
    if (!clean) throw LocalVqeError::modelProcessingFailed("missing 'enhanced' output");
    if (clean->count() < samplesPerCall_)
        throw LocalVqeError::modelProcessingFailed(
            fmt::format("'enhanced' has {} samples, expected {}", clean->count(), samplesPerCall_));
    const std::vector<float> samples = clean->toFloats();
    enhanced.insert(enhanced.end(), samples.begin(), samples.begin() + samplesPerCall_);
}

/// Removes the first samples of a clip from the model's output, and returns the rest. Because of the model's
/// delay, these first samples aren't part of the sound.
std::vector<float> LocalVqeStream::withoutDelay(std::vector<float> enhanced) {
    const std::int64_t dropped = std::min(leadingSamplesToDrop_, std::ssize(enhanced));
    enhanced.erase(enhanced.begin(), enhanced.begin() + dropped);
    leadingSamplesToDrop_ -= dropped;
    samplesOut_ += std::ssize(enhanced);
    return enhanced;
}

/// Forgets the current clip, the sound since the last `flush` or `reset`.
void LocalVqeStream::clearClip() {
    states_.clear();
    pendingMic_.clear();
    pendingReference_.clear();
    samplesIn_ = samplesOut_ = 0;
    leadingSamplesToDrop_ = LocalVqeManager::outputDelaySamples;
}

} // namespace vantor
