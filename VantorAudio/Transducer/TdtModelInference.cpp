#include "VantorAudio/Transducer/TdtModelInference.h"

#include "Platform/Models/ArrayConstraint.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace vantor {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

/// The number of values in an output of the prediction network.
constexpr std::int64_t width = ASRConstants::decoderHiddenSize;

[[noreturn]] void fail(const std::string& message) { throw ASRError::processingFailed(message); }

/// Returns one of the joint network's outputs, a single number.
template<class T>
T single(const platform::MLFeatureProvider& output, const char* name) {
    const auto array = output.multiArray(name);
    if (!array) fail(fmt::format("Joint decision output missing {}", name));
    if (array->count() != 1) fail("Joint decision returned unexpected tensor shapes");
    return *array->template data<T>();
}

/// Returns the array's elements, valid as long as the output; empty if there is no such array.
template<class T>
std::span<const T> list(const platform::MLFeatureProvider& output, const char* name,
                        MLMultiArrayDataType type, const char* typeName) {
    const auto array = output.multiArray(name);
    if (!array) return {};
    if (array->dataType() != type)
        fail(fmt::format("Expected {} for {}, got {}", typeName, name, int(array->dataType())));
    return {array->template data<T>(), std::size_t(array->count())};
}

/// Allocates arrays for the joint network's outputs, in the shapes that it declares.
platform::MLPredictionOptions makePredictionOptions(const platform::MLModel& joint) {
    platform::MLPredictionOptions options;
    const auto& outputs = joint.modelDescription().outputDescriptionsByName;
    for (const char* name : {"token_id", "token_prob", "duration"}) {
        const auto* const output = platform::arrayConstraint(outputs, name);
        if (output && !output->shape.empty())
            options.outputBackings.emplace(name, MLMultiArray(output->shape, output->dataType));
    }
    return options;
}

} // namespace

TdtModelInference::TdtModelInference(const platform::MLModel& decoder, const platform::MLModel& joint,
                                     int encoderHiddenSize, const TdtDecoderState& state)
    : decoder_(decoder),
      joint_(joint),
      token_({1, 1}, MLMultiArrayDataType::int32),
      encoderStep_({1, encoderHiddenSize, 1}, MLMultiArrayDataType::float32),
      decoderStep_({1, width, 1}, MLMultiArrayDataType::float32),
      decoderInput_({{"targets", token_},
                     {"target_length", MLMultiArray::ofInts({1}, {1})},
                     {"h_in", state.hiddenState},
                     {"c_in", state.cellState}}),
      jointInput_({{"encoder_step", encoderStep_}, {"decoder_step", decoderStep_}}),
      // The prediction network's new state replaces the old one.
      decoderOptions_{{{"h_out", state.hiddenState}, {"c_out", state.cellState}}},
      jointOptions_(makePredictionOptions(joint)) {}

void TdtModelInference::runDecoder(int token) {
    *token_.data<std::int32_t>() = token;
    const auto projection = decoder_.prediction(decoderInput_, decoderOptions_)->multiArray("decoder");
    if (!projection) fail("Invalid decoder output");
    normalizeDecoderProjection(*projection); // despite the name, only copies to `decoderStep_`
}

/// Despite the name, only checks the values' layout and copies them to `decoderStep_`.
void TdtModelInference::normalizeDecoderProjection(const MLMultiArray& projection) {
    const auto& shape = projection.shape();
    if (shape.size() != 3) fail(fmt::format("Invalid decoder projection rank: {}", shape));
    if (shape[0] != 1) fail(fmt::format("Unsupported decoder batch dimension: {}", shape[0]));
    if (projection.dataType() != MLMultiArrayDataType::float32)
        fail(fmt::format("Unsupported decoder projection type: {}", int(projection.dataType())));
    if (shape[1] != width && shape[2] != width)
        fail(fmt::format("Decoder projection hidden size mismatch: {}", shape));
    if (projection.count() != width) fail(fmt::format("Decoder projection time axis must be 1: {}", shape));
    const float* from = projection.data<float>();
    float* const to = decoderStep_.data<float>();
    const std::int64_t stride = projection.strides()[shape[2] == width ? 2 : 1];
    for (std::int64_t i = 0; i < width; ++i) to[i] = from[i * stride];
}

TdtJointDecision TdtModelInference::runJoint(const EncoderFrameView& encoderFrames, std::int64_t frame,
                                             bool needsTopK) {
    encoderFrames.copyFrame(frame, encoderStep_.data<float>(), encoderStep_.strides()[1]);
    jointOutput_ = joint_.prediction(jointInput_, jointOptions_);
    TdtJointDecision decision{.tokenId = single<int>(*jointOutput_, "token_id"),
                              .probability = single<float>(*jointOutput_, "token_prob"),
                              .durationBin = single<int>(*jointOutput_, "duration")};
    if (!needsTopK) return decision;
    decision.topKIds = list<int>(*jointOutput_, "top_k_ids", MLMultiArrayDataType::int32, "Int32");
    decision.topKLogits =
        list<float>(*jointOutput_, "top_k_logits", MLMultiArrayDataType::float32, "Float32");
    if (decision.topKIds.empty() != decision.topKLogits.empty())
        fail("Joint decision top-K outputs must be present as a pair (top_k_ids + top_k_logits)");
    if (decision.topKIds.size() != decision.topKLogits.size())
        fail(fmt::format("Joint decision top-K length mismatch: {} vs {}", decision.topKIds.size(),
                         decision.topKLogits.size()));
    return decision;
}

} // namespace vantor
