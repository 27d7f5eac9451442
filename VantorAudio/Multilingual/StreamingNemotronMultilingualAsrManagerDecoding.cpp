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
constexpr std::int64_t projectionWidth = 640; // what `jointNoEncProjBatched` expects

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

/// Prepares a contiguous array of that shape for the next step. Reuses that of the last step if it fits.
std::span<float> reuse(std::optional<MLMultiArray>& array, const MLMultiArray::Shape& shape) {
    if (!array || array->shape() != shape) array.emplace(shape, platform::MLMultiArrayDataType::float32);
    return {array->data<float>(), std::size_t(array->count())};
}

MLMultiArray require(const platform::MLFeatureProvider& output, const char* name, const char* failure) {
    auto array = output.multiArray(name);
    if (!array || array->count() < 1) throw ASRError::processingFailed(failure);
    return *std::move(array);
}

/// Returns the first step of the prediction network's output, which is all that the joint network gets.
MLMultiArray firstStep(const MLMultiArray& output, const char* failure) {
    if (output.shape().size() != 3) throw ASRError::processingFailed(failure);
    std::optional<MLMultiArray> step;
    copyValues(output, 0, output.strides()[1], reuse(step, {1, output.shape()[1], 1}));
    return *std::move(step);
}

} // namespace

void Manager::decode(const EncoderOutput& output, Decoder& state) {
    usesFreshTokenInputs_ = platform::environment::get("VANTORAUDIO_DISABLE_TOKEN_PREALLOC").has_value();
    if (networks_.contains(jointNoEncProjBatched) && networks_.contains(decoder) && output.encoderProj &&
        output.encoderProj->shape()[2] == projectionWidth &&
        !NemotronNetworkFiles::isSetToFalse("VANTORAUDIO_ENABLE_SMART_SPECULATIVE"))
        return decodeSpeculatively(output, state);
    for (std::int64_t frame = 0; frame < output.encoded.shape()[2]; ++frame)
        decodeFrame(output, frame, state, maxTokensPerFrame, false);
}

/// Looks for a token in several frames at once, as most frames have none. The first frame with a token is
/// then decoded step by step. The frames after it are checked again, because a new token can change what
/// follows.
void Manager::decodeSpeculatively(const EncoderOutput& output, Decoder& state) {
    const char* const decoderFailure = "Speculative decoder failed";
    const char* const jointFailure = "Speculative joint_noencproj_batched failed";
    const std::int64_t frames = output.encoded.shape()[2];
    const Array& projection = *output.encoderProj;
    const Array::Shape& strides = projection.strides();
    std::int64_t start = 0;
    while (start < frames) {
        const std::int64_t length = std::min(jointNoEncProjBatchedK_, frames - start);
        // The prediction network's output depends only on the last token, so one is enough for all these
        // frames.
        const auto predicted = predict(decoder, tokenInput(state, true));
        const Array prediction = require(*predicted, "decoder_out", decoderFailure);
        const Array hidden = require(*predicted, "h_out", decoderFailure);
        const Array cell = require(*predicted, "c_out", decoderFailure);

        const std::span<float> window =
            reuse(projectionWindow_, {1, jointNoEncProjBatchedK_, projectionWidth});
        std::ranges::fill(window, 0.f);
        for (std::int64_t i = 0; i < length; ++i)
            copyValues(projection, (start + i) * strides[1], strides[2],
                       window.subspan(std::size_t(i * projectionWidth), projectionWidth));
        const auto joined =
            predict(jointNoEncProjBatched, {{"encoder_proj", *projectionWindow_},
                                            {"decoder", firstStep(prediction, decoderFailure)}});
        const Array logits = require(*joined, "logits", jointFailure);
        if (logits.shape().size() < 3 || logits.shape()[1] < length)
            throw ASRError::processingFailed(jointFailure);

        scores_.resize(std::size_t(logits.shape().back()));
        const auto blank = int(config_.blankIdx);
        int token = blank;
        std::int64_t tokenFrame = start;
        for (; tokenFrame < start + length; ++tokenFrame) {
            const std::int64_t row = (tokenFrame - start) * logits.strides()[1];
            if (logits.dataType() == platform::MLMultiArrayDataType::float32 &&
                logits.strides().back() == 1) {
                token = selectToken({logits.data<float>() + row, scores_.size()});
            } else {
                copyValues(logits, row, logits.strides().back(), scores_);
                token = selectToken(scores_);
            }
            if (token != blank) break;
        }
        ++specWindowsTotal_;
        ++(token == blank ? specWindowsAllBlank_ : specWindowsHitNonBlank_);
        start = tokenFrame;
        if (token == blank) continue;
        emit(token, tokenFrame);
        state = {token, hidden, cell};
        decodeFrame(output, tokenFrame, state, maxTokensPerFrame - 1, true);
        ++start;
    }
}

/// Decodes one token after another until the frame has no more. `isDrain` means that the frame's first token
/// has already been found.
void Manager::decodeFrame(const EncoderOutput& output, std::int64_t frame, Decoder& state, int maxTokens,
                          bool isDrain) {
    const Array& encoded = output.encoded;
    copyValues(encoded, frame * encoded.strides()[2], encoded.strides()[1],
               reuse(encoderStep_, {1, encoded.shape()[1], 1}));
    const bool hasProjection = output.encoderProj && networks_.contains(decoderJointNoEncProj);
    if (hasProjection)
        copyValues(*output.encoderProj, frame * output.encoderProj->strides()[1],
                   output.encoderProj->strides()[2],
                   reuse(encoderProjStep_, {1, 1, output.encoderProj->shape()[2]}));
    for (int i = 0; i < maxTokens; ++i) {
        Choice choice = step(state, hasProjection, isDrain);
        if (choice.token == config_.blankIdx) return;
        emit(choice.token, frame);
        state = {choice.token, std::move(choice.hidden), std::move(choice.cell)};
    }
}

Manager::Features Manager::tokenInput(const Decoder& state, bool isDrain) const {
    const bool isFresh = usesFreshTokenInputs_ && !isDrain;
    const Array token = isFresh ? Array({1, 1}, platform::MLMultiArrayDataType::int32) : tokenInput_;
    token.data<std::int32_t>()[0] = state.lastToken;
    return {{"token", token},
            {"token_length", isFresh ? Array::ofInts({1}, {1}) : tokenLength_},
            {"h_in", state.hidden},
            {"c_in", state.cell}};
}

/// Finds the next token in the frame in `encoderStep_`, using the fastest network that can.
Manager::Choice Manager::step(const Decoder& state, bool hasProjection, bool isDrain) {
    const auto fused = [&](NemotronNetwork network, const char* frameName, const Array& frame,
                           const char* failure) {
        Features input = tokenInput(state, isDrain);
        input.emplace(frameName, frame);
        const auto output = predict(network, std::move(input));
        const bool returnsToken = network == decoderJointArgmax;
        const Array choice = require(*output, returnsToken ? "token_id" : "logits", failure);
        const Array hidden = require(*output, "h_out", failure), cell = require(*output, "c_out", failure);
        return Choice{returnsToken ? choice.toInts()[0] : selectToken(choice), hidden, cell};
    };
    if (hasProjection)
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
    const auto predicted = predict(decoder, tokenInput(state, isDrain), isDrain);
    const Array prediction = firstStep(require(*predicted, "decoder_out", decoderFailure), decoderFailure);
    const Array hidden = require(*predicted, "h_out", decoderFailure);
    const Array cell = require(*predicted, "c_out", decoderFailure);
    const auto joined = predict(joint, {{"encoder", *encoderStep_}, {"decoder", prediction}}, isDrain);
    return {selectToken(require(*joined, "logits", isDrain ? "Drain joint failed" : "Joint failed")), hidden,
            cell};
}

int Manager::selectToken(const Array& logits) {
    if (logits.dataType() == platform::MLMultiArrayDataType::float32 && logits.isContiguous())
        return selectToken(std::span<const float>(logits.data<float>(), std::size_t(logits.count())));
    return selectToken(std::span<const float>(logits.toFloats()));
}

void Manager::emit(int token, std::int64_t frame) {
    if (vocabularyBias_) vocabularyBias_->observe(token);
    std::lock_guard lock(mutex_);
    (rescued_ ? rescued_->ids : accumulatedTokenIds_).push_back(token);
    if (tokenizer_->isTag(token)) {
        if (!firstDetectedLanguage_) firstDetectedLanguage_ = tokenizer_->language(token);
        return;
    }
    const std::string* piece = tokenizer_->rawToken(token);
    const double start = double(stream_.frameBase + frame) * ASRConstants::secondsPerEncoderFrame;
    (rescued_ ? rescued_->timings : accumulatedTokenTimings_)
        .push_back({piece ? *piece : "", token, start, start + ASRConstants::secondsPerEncoderFrame, 1});
}

} // namespace vantor
