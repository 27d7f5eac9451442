#include "VantorAudio/Recognition/RnntDecoder.h"

#include "Platform/Models/ArrayConstraint.h"
#include "VantorAudio/Recognition/ASRError.h"
#include "VantorAudio/Recognition/EncoderFrameView.h"
#include "VantorAudio/Recognition/ModelInputs.h"

#include <algorithm>
#include <map>
#include <utility>

namespace vantor {

using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

using Features = std::map<std::string, platform::MLFeatureValue>;

/// Returns an output of a network. If it is missing, throws an ASRError with this message or, if the message
/// is null, RnntDecoderError.
MLMultiArray require(const platform::MLFeatureProvider& output, const char* name, const char* errorMessage) {
    if (auto array = output.multiArray(name); array && array->count() > 0) return *std::move(array);
    if (errorMessage) throw ASRError::processingFailed(errorMessage);
    throw RnntDecoderError(name);
}

/// The prediction network may return several steps, but the joint network gets only one. Returns the first or
/// the last one.
MLMultiArray singleStep(const MLMultiArray& output, std::int64_t hiddenSize, bool usesFirst) {
    const auto& shape = output.shape();
    if (shape.size() != 3 || shape[1] != hiddenSize || shape[2] < 2) return output;
    MLMultiArray step({1, hiddenSize, 1}, MLMultiArrayDataType::float32);
    const EncoderFrameView steps(output, shape[2], hiddenSize); // steps are arranged like an encoder's frames
    steps.copyFrame(usesFirst ? 0 : shape[2] - 1, step.data<float>());
    return step;
}

/// Returns the token with the highest score. Among equally good ones, the lowest id wins.
int bestToken(const MLMultiArray& scores) {
    const auto best = [](const float* first, std::int64_t count) {
        return int(std::max_element(first, first + count) - first);
    };
    if (scores.isContiguous() && scores.dataType() == MLMultiArrayDataType::float32)
        return best(scores.data<float>(), scores.count());
    return best(scores.toFloats().data(), scores.count());
}

} // namespace

void RnntDecoder::requireCompatible(const Networks& networks, const Settings& settings, const Files& files,
                                    const platform::MLModel& encoder, const std::string& encoderOutputName) {
    using Shape = MLMultiArray::Shape;
    const Names& names = settings.names;
    const auto shapeOf = [](const platform::MLModel& model, const std::string& output) {
        const auto* const array =
            platform::arrayConstraint(model.modelDescription().outputDescriptionsByName, output);
        return array ? array->shape : Shape();
    };
    // The joint network gets a single frame of the encoder and a single step of the prediction network.
    Shape frameShape = shapeOf(encoder, encoderOutputName);
    if (frameShape.size() == 3) frameShape[2] = 1;
    Shape stepShape = shapeOf(networks.decoder, names.decoderOutput);
    const bool hasSteps = stepShape.size() == 3 && stepShape[1] == settings.hiddenSize;
    if (hasSteps) stepShape[2] = 1; // `singleStep` chooses one of them
    const auto requireIfKnown = [](const platform::MLModel& model, const std::string& file,
                                   const std::string& input, const Shape& shape) {
        // Some networks don't declare the shape of an output.
        if (!shape.empty() && std::ranges::min(shape) > 0) requireInput(model, file, input, shape);
    };
    const auto requireStateInputs = [&](const platform::MLModel& model, const std::string& file) {
        requireInput(model, file, names.token, {1, 1});
        requireInput(model, file, "h_in", {settings.layers, 1, settings.hiddenSize});
    };
    requireStateInputs(networks.decoder, files.decoder);
    requireIfKnown(networks.joint, files.joint, names.decoderStep, stepShape);
    requireIfKnown(networks.joint, files.joint, names.encoderStep, frameShape);
    if (!networks.fused) return;
    requireStateInputs(*networks.fused, files.fused);
    requireIfKnown(*networks.fused, files.fused, names.encoderStep, frameShape);
}

RnntDecoder::State RnntDecoder::initialState() const {
    const MLMultiArray::Shape shape{settings_.layers, 1, settings_.hiddenSize};
    return {settings_.blankId, MLMultiArray(shape, MLMultiArrayDataType::float32),
            MLMultiArray(shape, MLMultiArrayDataType::float32)};
}

RnntDecoder::Result RnntDecoder::decode(const MLMultiArray& encoded, std::int64_t first, std::int64_t end,
                                        const State& from) const {
    Result result{{}, from};
    const auto& shape = encoded.shape();
    const bool isValid = shape.size() == 3; // otherwise, EncoderFrameView throws an error
    if (isValid) end = std::min(end, shape[2]);
    if (first >= end) return result;
    const std::int64_t width = isValid ? shape[1] : 0;
    const EncoderFrameView frames(encoded, end, width);
    const Names& names = settings_.names;
    const Failures& failures = settings_.failures;
    State& state = result.state;

    const MLMultiArray frame({1, width, 1}, MLMultiArrayDataType::float32);
    const MLMultiArray token({1, 1}, MLMultiArrayDataType::int32);
    const MLMultiArray tokenLength = MLMultiArray::ofInts({1}, {1});
    // The prediction network's output for the last token. All frames use it until there is another token.
    std::optional<MLMultiArray> prediction;
    // What the prediction network returns for `state`. It replaces `state` once the next token is found.
    State nextState = state;

    // Returns the joint network's output for `frame`. Runs the prediction network first if that is necessary.
    const auto runNetworks = [&] {
        token.data<std::int32_t>()[0] = state.lastToken;
        const Features decoderInputs{{names.token, token},
                                     {names.tokenLength, tokenLength},
                                     {"h_in", state.hidden},
                                     {"c_in", state.cell}};
        const auto readState = [&](const platform::MLFeatureProvider& output, const char* errorMessage) {
            nextState.hidden = require(output, "h_out", errorMessage);
            nextState.cell = require(output, "c_out", errorMessage);
        };
        if (networks_.fused) {
            Features input = decoderInputs;
            input.emplace(names.encoderStep, frame);
            auto output = networks_.fused->prediction(platform::MLDictionaryFeatureProvider(input));
            require(*output, names.jointOutput, failures.fused);
            readState(*output, failures.fused);
            return output;
        }
        if (!prediction) {
            const auto output =
                networks_.decoder.prediction(platform::MLDictionaryFeatureProvider(decoderInputs));
            const MLMultiArray steps = require(*output, names.decoderOutput, failures.decoder);
            readState(*output, failures.decoder);
            prediction = singleStep(steps, settings_.hiddenSize, names.usesFirstDecoderStep);
        }
        auto output = networks_.joint.prediction(platform::MLDictionaryFeatureProvider(
            {{names.encoderStep, frame}, {names.decoderStep, *prediction}}));
        require(*output, names.jointOutput, failures.joint);
        return output;
    };

    for (std::int64_t i = first; i < end; ++i) {
        frames.copyFrame(i, frame.data<float>());
        for (int symbol = 0; symbol < settings_.maxSymbolsPerFrame; ++symbol) {
            const auto output = runNetworks();
            const MLMultiArray jointOutput = *output->multiArray(names.jointOutput);
            const int tokenId = names.jointReturnsScores ? bestToken(jointOutput) : int(jointOutput[0]);
            if (tokenId == settings_.endOfUtteranceId) {
                result.endOfUtterance = true;
                return result;
            }
            if (tokenId == settings_.blankId) break;
            const auto probability = output->multiArray("token_prob");
            result.emissions.push_back({tokenId, i, probability ? float((*probability)[0]) : 0});
            nextState.lastToken = tokenId;
            state = nextState;
            prediction.reset();
        }
    }
    return result;
}

} // namespace vantor
