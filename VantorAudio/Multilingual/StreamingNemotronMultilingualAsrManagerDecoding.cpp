#include "VantorAudio/Multilingual/StreamingNemotronMultilingualAsrManager.h"

#include "Platform/System/Environment.h"
#include "VantorAudio/Recognition/ASRConstants.h"
#include "VantorAudio/Recognition/ASRError.h"

#include <algorithm>
#include <utility>

namespace vantor {

using Manager = StreamingNemotronMultilingualAsrManager;
using platform::MLMultiArray;
using enum NemotronNetwork;

namespace {

constexpr int maxTokensPerFrame = 10;

/// Copies values of any type as floats. They begin at `offset` and are `stride` apart.
void copyValues(const MLMultiArray& source, std::int64_t offset, std::int64_t stride, std::span<float> to) {
    const auto copy = [&](const auto* from) {
        for (float& value : to) {
            value = float(from[offset]);
            offset += stride;
        }
    };
    using enum platform::MLMultiArrayDataType;
    switch (source.dataType()) {
    case float16:
        return copy(source.data<platform::Float16>());
    case float32:
        return copy(source.data<float>());
    case float64:
        return copy(source.data<double>());
    case int8:
        return copy(source.data<std::int8_t>());
    case int32:
        return copy(source.data<std::int32_t>());
    }
}

/// Returns the scores of all tokens for one frame, without copying them.
MLMultiArray scoresOfFrame(const MLMultiArray& logits, std::int64_t frame) {
    auto* const first = static_cast<std::byte*>(logits.dataPointer()) +
                        std::size_t(frame * logits.strides()[1]) * platform::elementSize(logits.dataType());
    return {{logits.memory(), first}, {logits.shape().back()}, logits.dataType(), {logits.strides().back()}};
}

/// Returns the values of a contiguous array of that shape, to be filled. Reuses `array` if it has this shape.
std::span<float> reuseOrAllocate(std::optional<MLMultiArray>& array, const MLMultiArray::Shape& shape) {
    if (!array || array->shape() != shape) array.emplace(shape, platform::MLMultiArrayDataType::float32);
    return {array->data<float>(), std::size_t(array->count())};
}

MLMultiArray requiredOutput(const platform::MLFeatureProvider& output, const char* name,
                            const char* failure) {
    auto array = output.multiArray(name);
    if (!array || array->count() < 1) throw ASRError::processingFailed(failure);
    return *std::move(array);
}

/// Returns the first step of the prediction network's output, which is all that the joint network gets.
MLMultiArray firstStep(const MLMultiArray& output, const char* failure) {
    if (output.shape().size() != 3) throw ASRError::processingFailed(failure);
    const std::int64_t width = output.shape()[1];
    const MLMultiArray step({1, width, 1}, platform::MLMultiArrayDataType::float32);
    copyValues(output, 0, output.strides()[1], {step.data<float>(), std::size_t(width)});
    return step;
}

} // namespace

void Manager::decode(const EncoderOutput& output, DecoderState& state) {
    const bool hasNetworks = networks_.contains(jointNoEncProjBatched) && networks_.contains(decoder);
    const bool hasProjectedFrames =
        output.encoderProj && output.encoderProj->shape()[2] == NemotronNetworkFiles::projectionWidth;
    const bool isSpeculative =
        hasNetworks && hasProjectedFrames && !isVariableFalse("VANTORAUDIO_ENABLE_SMART_SPECULATIVE");
    allocatesTokenInputs_ =
        !isSpeculative && platform::environment::get("VANTORAUDIO_DISABLE_TOKEN_PREALLOC").has_value();
    if (isSpeculative) return decodeSpeculatively(output, state);
    for (std::int64_t frame = 0; frame < output.encoded.shape()[2]; ++frame)
        decodeFrame(output, frame, state, FrameTokens::all);
}

/// Looks for a token in several frames at once, as most frames have none. The first frame with a token is
/// then decoded token by token. The frames after it are checked again, because a new token can change what
/// follows.
void Manager::decodeSpeculatively(const EncoderOutput& output, DecoderState& state) {
    constexpr std::int64_t width = NemotronNetworkFiles::projectionWidth;
    const char* const decoderFailure = "Speculative decoder failed";
    const char* const jointFailure = "Speculative joint_noencproj_batched failed";
    const std::int64_t frames = output.encoded.shape()[2];
    const Array& projection = *output.encoderProj;
    const Array::Shape& strides = projection.strides();
    const auto blank = int(config_.blankIdx);
    std::int64_t frame = 0;
    while (frame < frames) {
        const std::int64_t length = std::min(framesPerBatch_, frames - frame);
        // The prediction network only gets earlier tokens. So one prediction serves all frames up to the next
        // token.
        const auto predicted = predict(decoder, tokenInput(state));
        const Array prediction = requiredOutput(*predicted, "decoder_out", decoderFailure);
        const Array hidden = requiredOutput(*predicted, "h_out", decoderFailure);
        const Array cell = requiredOutput(*predicted, "c_out", decoderFailure);

        const std::span<float> window = reuseOrAllocate(projectionWindow_, {1, framesPerBatch_, width});
        std::ranges::fill(window, 0.f);
        for (std::int64_t i = 0; i < length; ++i)
            copyValues(projection, (frame + i) * strides[1], strides[2],
                       window.subspan(std::size_t(i * width), width));
        const auto joined =
            predict(jointNoEncProjBatched, {{"encoder_proj", *projectionWindow_},
                                            {"decoder", firstStep(prediction, decoderFailure)}});
        const Array logits = requiredOutput(*joined, "logits", jointFailure);
        if (logits.shape().size() < 3 || logits.shape()[1] < length)
            throw ASRError::processingFailed(jointFailure);

        int token = blank;
        for (std::int64_t i = 0; i < length && token == blank; ++i) {
            token = selectToken(scoresOfFrame(logits, i));
            if (token == blank) ++frame;
        }
        ++specWindowsTotal_;
        if (token == blank) {
            ++specWindowsAllBlank_;
            continue;
        }
        ++specWindowsHitNonBlank_;
        emit(token, frame);
        state = {token, hidden, cell};
        decodeFrame(output, frame, state, FrameTokens::allButFirst);
        ++frame;
    }
}

/// Decodes one token after another until the frame has no more.
void Manager::decodeFrame(const EncoderOutput& output, std::int64_t frame, DecoderState& state,
                          FrameTokens wanted) {
    const Array& encoded = output.encoded;
    copyValues(encoded, frame * encoded.strides()[2], encoded.strides()[1],
               reuseOrAllocate(encoderStep_, {1, encoded.shape()[1], 1}));
    // "NoEncProj" networks don't project the frame, because the encoder has already done so.
    const bool usesProjectedFrame = output.encoderProj && networks_.contains(decoderJointNoEncProj);
    if (usesProjectedFrame)
        copyValues(*output.encoderProj, frame * output.encoderProj->strides()[1],
                   output.encoderProj->strides()[2],
                   reuseOrAllocate(encoderProjStep_, {1, 1, output.encoderProj->shape()[2]}));
    const int tokensFound = wanted == FrameTokens::allButFirst ? 1 : 0;
    for (int i = tokensFound; i < maxTokensPerFrame; ++i) {
        DecoderState next = step(state, usesProjectedFrame, wanted);
        if (next.lastToken == config_.blankIdx) return;
        emit(next.lastToken, frame);
        state = std::move(next);
    }
}

Manager::Features Manager::tokenInput(const DecoderState& state) const {
    const Array token =
        allocatesTokenInputs_ ? Array({1, 1}, platform::MLMultiArrayDataType::int32) : tokenInput_;
    token.data<std::int32_t>()[0] = state.lastToken;
    return {{"token", token},
            {"token_length", allocatesTokenInputs_ ? Array::ofInts({1}, {1}) : tokenLength_},
            {"h_in", state.hidden},
            {"c_in", state.cell}};
}

/// Finds the next token in the frame in `encoderStep_` or `encoderProjStep_`, using the fastest network that
/// can. Returns the blank if the frame has no more tokens.
Manager::DecoderState Manager::step(const DecoderState& state, bool usesProjectedFrame, FrameTokens wanted) {
    // Error messages call it a "drain" if the frame's first token is already known. B1, B2 and B3 are fused
    // networks, see NemotronNetwork.
    const bool isDrain = wanted == FrameTokens::allButFirst;
    const auto fused = [&](NemotronNetwork network, const char* frameName, const Array& frame,
                           const char* failure) {
        Features input = tokenInput(state);
        input.emplace(frameName, frame);
        const auto output = predict(network, std::move(input));
        const bool returnsToken = network == decoderJointArgmax;
        const Array choice = requiredOutput(*output, returnsToken ? "token_id" : "logits", failure);
        const Array hidden = requiredOutput(*output, "h_out", failure);
        const Array cell = requiredOutput(*output, "c_out", failure);
        return DecoderState{returnsToken ? choice.toInts()[0] : selectToken(choice), hidden, cell};
    };
    if (usesProjectedFrame)
        return fused(decoderJointNoEncProj, "encoder_proj", *encoderProjStep_,
                     isDrain ? "Drain B3+B1 failed" : "B3+B1 fused decoder_joint_noencproj failed");
    if (networks_.contains(decoderJointArgmax) && !vocabularyBiasPrefersLogits())
        return fused(decoderJointArgmax, "encoder", *encoderStep_,
                     isDrain ? "Drain B2 failed" : "Triple-fused decoder_joint_argmax failed");
    if (networks_.contains(decoderJoint))
        return fused(decoderJoint, "encoder", *encoderStep_,
                     isDrain ? "Drain B1 failed" : "Fused decoder_joint failed");
    if (!networks_.contains(decoder) || !networks_.contains(joint))
        throw ASRError::processingFailed(
            "No decode path: need a fused decoder_joint (B1/B3/B2) or bare decoder+joint");

    const char* const decoderFailure = isDrain ? "Drain decoder failed" : "Decoder failed";
    const char* const jointFailure = isDrain ? "Drain joint failed" : "Joint failed";
    const auto predicted = predict(decoder, tokenInput(state), /*allocatesOutputs=*/isDrain);
    const Array prediction =
        firstStep(requiredOutput(*predicted, "decoder_out", decoderFailure), decoderFailure);
    const Array hidden = requiredOutput(*predicted, "h_out", decoderFailure);
    const Array cell = requiredOutput(*predicted, "c_out", decoderFailure);
    const auto joined =
        predict(joint, {{"encoder", *encoderStep_}, {"decoder", prediction}}, /*allocatesOutputs=*/isDrain);
    return {selectToken(requiredOutput(*joined, "logits", jointFailure)), hidden, cell};
}

int Manager::selectToken(const Array& logits) {
    if (logits.dataType() == platform::MLMultiArrayDataType::float32 && logits.isContiguous())
        return selectToken(std::span<const float>(logits.data<float>(), std::size_t(logits.count())));
    return selectToken(std::span<const float>(logits.toFloats()));
}

/// Adds a token to the text. While speech is decoded again (a "rescue"), the token goes to `rescuedTokens_`.
void Manager::emit(int token, std::int64_t frame) {
    if (vocabularyBias_) vocabularyBias_->observe(token);
    std::lock_guard lock(mutex_);
    (rescuedTokens_ ? rescuedTokens_->ids : accumulatedTokenIds_).push_back(token);
    if (tokenizer_->isTag(token)) {
        if (!firstDetectedLanguage_) firstDetectedLanguage_ = tokenizer_->language(token);
        return;
    }
    const std::string* piece = tokenizer_->rawToken(token);
    const double start = double(stream_.frameBase + frame) * ASRConstants::secondsPerEncoderFrame;
    const double end = start + ASRConstants::secondsPerEncoderFrame;
    constexpr float confidence = 1; // no probabilities are computed
    (rescuedTokens_ ? rescuedTokens_->timings : accumulatedTokenTimings_)
        .push_back({piece ? *piece : "", token, start, end, confidence});
}

} // namespace vantor
