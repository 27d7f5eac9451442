#include "VantorAudio/AudioLanguageModel/LFM3AudioCoreMLEncoder.h"

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioConfig.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"

#include <fmt/format.h>

namespace vantor {

using LFM3AudioArrays::tensor;
using platform::Float16;
using platform::MLMultiArray;

namespace {

constexpr std::array stateNames{"conv", "k", "v"}; ///< inputs that contain the state

void copy(const std::vector<float>& values, const MLMultiArray& into) {
    if (std::ssize(values) != into.count())
        throw LFM3AudioError::processingFailed(
            fmt::format("encoder input size {} != {}", values.size(), into.count()));
    platform::convert(values.data(), into.data<Float16>(), values.size());
}

} // namespace

LFM3AudioCoreMLEncoder::LFM3AudioCoreMLEncoder(const std::map<int, platform::MLModel>& models) {
    if (models.empty()) throw LFM3AudioError::modelNotFound("AudioEncoder functions");
    for (const auto& [tokensPerCall, model] : models) {
        const auto arrays = LFM3AudioArrays::zeroInputs(model.modelDescription());
        // All variants use the state arrays of the first one.
        for (const std::string name : stateNames) {
            const MLMultiArray& array = tensor(arrays, name);
            zeroState_.emplace(name, array); // does nothing if there is one
            if (zeroState_.at(name).shape() != array.shape())
                throw LFM3AudioError::invalidModel("AudioEncoder functions differ in the shape of " + name);
        }
        variants_.emplace(tokensPerCall,
                          Variant{model,
                                  arrays,
                                  LFM3AudioInputs(arrays),
                                  {LFM3AudioArrays::outputBackings(model.modelDescription())}});
    }
    resetState();
}

void LFM3AudioCoreMLEncoder::run(const std::vector<LFM3AudioEncoderCall>& calls, int tokensPerCall,
                                 std::vector<Float16>& rows) {
    const auto found = variants_.find(tokensPerCall);
    if (found == variants_.end())
        throw LFM3AudioError::modelNotFound(fmt::format("AudioEncoder function n{}", tokensPerCall));
    Variant& variant = found->second;
    const auto& outputs = variant.options.outputBackings;
    for (const LFM3AudioEncoderCall& call : calls) {
        platform::checkCancellation();
        copy(call.mel, tensor(variant.arrays, "mel"));
        // The first two masks tell audio from padding, and the last one says which tokens to consider.
        copy(call.m1, tensor(variant.arrays, "m1"));
        copy(call.m2, tensor(variant.arrays, "m2"));
        copy(call.mask, tensor(variant.arrays, "mask"));
        for (const auto& [name, array] : state_) variant.inputs.set(name, array);
        const std::int64_t values = call.outputRows * LFM3AudioConfig::hiddenSize;
        LFM3AudioArrays::requireCapacity(outputs, "emb", values);

        variant.model.prediction(variant.inputs, variant.options);
        // The output arrays with the new state become inputs of the next call, so that nothing is copied.
        // That call may write to the same arrays, because a prediction writes its outputs last.
        for (auto& [name, array] : state_) array = tensor(outputs, name + "_out");
        const auto* const first = tensor(outputs, "emb").data<Float16>();
        rows.insert(rows.end(), first, first + values);
    }
}

std::vector<Float16> LFM3AudioCoreMLEncoder::encode(const LFM3AudioMelBuffer& mel) {
    constexpr std::int64_t framesPerToken = LFM3AudioEncoderPlanner::framesPerToken;
    const std::int64_t tokens = (mel.frames + framesPerToken - 1) / framesPerToken;
    // Uses the smallest variant that can encode everything in one call, or else the largest one. The variant
    // for live audio is only used if there is no other.
    int tokensPerCall = liveTokensPerCall;
    for (const auto& [size, variant] : variants_) {
        if (size == liveTokensPerCall) continue;
        tokensPerCall = size;
        if (size >= tokens) break;
    }
    resetState();
    std::vector<Float16> rows;
    rows.reserve(std::size_t(tokens * LFM3AudioConfig::hiddenSize));
    const auto calls = LFM3AudioEncoderPlanner(tokensPerCall).push(mel, /*isFinal=*/true);
    run(calls, tokensPerCall, rows);
    return rows;
}

} // namespace vantor
