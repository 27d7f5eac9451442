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

MLMultiArray require(const platform::MLFeatureProvider& output, const char* name, const char* failure) {
    if (auto array = output.multiArray(name); array && array->count() > 0) return *std::move(array);
    if (failure) throw ASRError::processingFailed(failure);
    throw RnntDecoderError(name);
}

/// The prediction network may return several steps. Returns the one that the joint network gets.
MLMultiArray singleStep(const MLMultiArray& output, std::int64_t hiddenSize, bool first) {
    const auto& shape = output.shape();
    if (shape.size() != 3 || shape[1] != hiddenSize || shape[2] < 2) return output;
    MLMultiArray step({1, hiddenSize, 1}, MLMultiArrayDataType::float32);
    const EncoderFrameView steps(output, shape[2], hiddenSize);
    steps.copyFrame(first ? 0 : shape[2] - 1, step.data<float>());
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
                                    const platform::MLModel& encoder, const std::string& frames) {
    using Shape = MLMultiArray::Shape;
    const Names& names = settings.names;
    const auto shapeOf = [](const platform::MLModel& model, const std::string& output) {
        const auto* const array =
            platform::arrayConstraint(model.modelDescription().outputDescriptionsByName, output);
        return array ? array->shape : Shape();
    };
    Shape frame = shapeOf(encoder, frames), step = shapeOf(networks.decoder, names.decoderOutput);
    if (frame.size() == 3) frame[2] = 1;
    if (step.size() == 3 && step[1] == settings.hiddenSize) step[2] = 1; // as `singleStep` does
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
    requireIfKnown(networks.joint, files.joint, names.decoderStep, step);
    requireIfKnown(networks.joint, files.joint, names.encoderStep, frame);
    if (!networks.fused) return;
    requireStateInputs(*networks.fused, files.fused);
    requireIfKnown(*networks.fused, files.fused, names.encoderStep, frame);
}

RnntDecoder::State RnntDecoder::initialState() const {
    const MLMultiArray::Shape shape{settings_.layers, 1, settings_.hiddenSize};
    return {settings_.blankId, MLMultiArray(shape, MLMultiArrayDataType::float32),
            MLMultiArray(shape, MLMultiArrayDataType::float32)};
}

RnntDecoder::Result RnntDecoder::decode(const MLMultiArray& encoded, std::int64_t first, std::int64_t end,
                                        const State& from) const {
    Result result{{}, from};
    if (encoded.shape().size() == 3) end = std::min(end, encoded.shape()[2]);
    if (first >= end) return result;
    const std::int64_t width = encoded.shape().size() == 3 ? encoded.shape()[1] : 0;
    const EncoderFrameView frames(encoded, end, width);
    const Names& names = settings_.names;
    const Failures& failures = settings_.failures;
    State& state = result.state;

    const MLMultiArray frame({1, width, 1}, MLMultiArrayDataType::float32);
    const MLMultiArray token({1, 1}, MLMultiArrayDataType::int32);
    const MLMultiArray tokenLength = MLMultiArray::ofInts({1}, {1});
    // The prediction network's output for the last token; the same for every frame.
    std::optional<MLMultiArray> prediction;
    std::optional<State> next; // the state to continue with if the joint network finds a token

    const auto runNetworks = [&] {
        const Features decoderInputs{{names.token, token},
                                     {names.tokenLength, tokenLength},
                                     {"h_in", state.hidden},
                                     {"c_in", state.cell}};
        const auto advance = [&](const platform::MLFeatureProvider& output, const char* failure) {
            next = State{0, require(output, "h_out", failure), require(output, "c_out", failure)};
        };
        token.data<std::int32_t>()[0] = state.lastToken;
        if (networks_.fused) {
            Features input = decoderInputs;
            input.emplace(names.encoderStep, frame);
            auto output = networks_.fused->prediction(platform::MLDictionaryFeatureProvider(input));
            require(*output, names.jointOutput, failures.fused);
            advance(*output, failures.fused);
            return output;
        }
        if (!prediction) {
            const auto output =
                networks_.decoder.prediction(platform::MLDictionaryFeatureProvider(decoderInputs));
            const MLMultiArray predicted = require(*output, names.decoderOutput, failures.decoder);
            advance(*output, failures.decoder);
            prediction = singleStep(predicted, settings_.hiddenSize, names.usesFirstDecoderStep);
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
            state = *std::exchange(next, std::nullopt);
            state.lastToken = tokenId;
            prediction.reset();
        }
    }
    return result;
}

} // namespace vantor
