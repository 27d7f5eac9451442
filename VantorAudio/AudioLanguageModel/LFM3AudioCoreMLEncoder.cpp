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
        for (const std::string name : stateNames) {
            const auto zero = zeroState_.emplace(name, tensor(arrays, name)).first;
            if (zero->second.shape() != tensor(arrays, name).shape())
                throw LFM3AudioError::invalidModel("AudioEncoder functions differ in tensor " + name);
        }
        functions_.emplace(tokensPerCall,
                           Function{model,
                                    arrays,
                                    LFM3AudioInputs(arrays),
                                    {LFM3AudioArrays::outputBackings(model.modelDescription())}});
    }
    resetState();
}

void LFM3AudioCoreMLEncoder::run(const std::vector<LFM3AudioEncoderCall>& calls, int tokensPerCall,
                                 std::vector<Float16>& rows) {
    const auto found = functions_.find(tokensPerCall);
    if (found == functions_.end())
        throw LFM3AudioError::modelNotFound(fmt::format("AudioEncoder function n{}", tokensPerCall));
    Function& function = found->second;
    const auto& outputs = function.options.outputBackings;
    for (const LFM3AudioEncoderCall& call : calls) {
        platform::checkCancellation();
        copy(call.mel, tensor(function.arrays, "mel"));
        copy(call.m1, tensor(function.arrays, "m1"));
        copy(call.m2, tensor(function.arrays, "m2"));
        copy(call.mask, tensor(function.arrays, "mask"));
        for (const auto& [name, array] : state_) function.inputs.set(name, array);
        const std::int64_t values = call.outputRows * LFM3AudioConfig::hiddenSize;
        LFM3AudioArrays::requireCapacity(outputs, "emb", values);

        function.model.prediction(function.inputs, function.options);
        // From now on, the state is in the output arrays. Each call reads it there and replaces it.
        for (auto& [name, array] : state_) array = tensor(outputs, name + "_out");
        const auto* const first = tensor(outputs, "emb").data<Float16>();
        rows.insert(rows.end(), first, first + values);
    }
}

std::vector<Float16> LFM3AudioCoreMLEncoder::encode(const LFM3AudioMelBuffer& mel) {
    const std::int64_t needed =
        (mel.frames + LFM3AudioEncoderPlanner::framesPerRow - 1) / LFM3AudioEncoderPlanner::framesPerRow;
    // Uses the smallest function that can encode everything in one call. If there is none, uses the largest
    // one.
    int tokensPerCall = liveTokensPerCall;
    for (const auto& [size, function] : functions_) {
        if (size == liveTokensPerCall) continue;
        tokensPerCall = size;
        if (size >= needed) break;
    }
    resetState();
    std::vector<Float16> rows;
    rows.reserve(std::size_t(needed * LFM3AudioConfig::hiddenSize));
    run(LFM3AudioEncoderPlanner(tokensPerCall).push(mel, true), tokensPerCall, rows);
    return rows;
}

} // namespace vantor
