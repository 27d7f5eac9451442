// The greedy loop of a transducer, with networks of the same sizes as in the European model and random
// weights: a prediction network with two LSTM layers of 640, and a joint network that chooses among 8193
// tokens. Emits one token per three frames, as in speech.
//
//   loop.share   share of the decoding time that is spent outside the networks

#include "Benchmarks/Benchmark.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Networks/FolderWriter.h"
#include "VantorAudio/Transducer/TdtDecoderV3.h"

#include <cmath>

using platform::MLModel;
using platform::MLMultiArray;
using platform::clocks::steadySeconds;

namespace {

constexpr int width = 640, encoderWidth = 1024, tokens = 8193, durations = 5, frames = 188;

std::string linear(FolderWriter& writer, const std::string& x, int from, int to) {
    return writer.add({1, to},
                      fmt::format("linear(bias = {}, weight = {}, x = {})", writer.weight({to}, 0.1f),
                                  writer.weight({to, from}, 1 / std::sqrt(float(from))), x));
}

std::string reshaped(FolderWriter& writer, const std::string& x, const std::vector<int>& shape) {
    return writer.add(shape, fmt::format("reshape(shape = tensor<int32, [{}]>([{}]), x = {})", shape.size(),
                                         fmt::join(shape, ", "), x));
}

void writeDecoder(const platform::Path& folder) {
    FolderWriter writer(folder);
    const std::string table = writer.weight({tokens, width}, 1);
    writer.line("tensor<int32, [1]> token = reshape(shape = tensor<int32, [1]>([1]), x = targets)[name = "
                "string(\"token\")];");
    std::string x =
        writer.add({1, width}, fmt::format("gather(axis = int32(0), batch_dims = int32(0), indices = "
                                           "token, validate_indices = bool(false), x = {})",
                                           table));
    x = reshaped(writer, x, {1, 1, width});
    std::vector<std::string> hidden, cell;
    for (int layer = 0; layer < 2; ++layer) {
        const auto before = [&](const char* state) {
            return writer.add({1, width},
                              fmt::format("slice_by_index(begin = tensor<int32, [3]>([{0}, 0, 0]), end = "
                                          "tensor<int32, [3]>([{1}, 1, {2}]), squeeze_mask = tensor<bool, "
                                          "[3]>([true, false, false]), x = {3})",
                                          layer, layer + 1, width, state));
        };
        const std::string h = before("h_in"), c = before("c_in"), bias = writer.weight({4 * width}, 0.1f);
        const auto weight = [&] { return writer.weight({4 * width, width}, 1 / std::sqrt(float(width))); };
        const std::string own = weight(), given = weight(), name = fmt::format("lstm{}", layer);
        writer.line(fmt::format(
            "tensor<fp32, [1, 1, {0}]> {1}_0, tensor<fp32, [1, {0}]> {1}_1, tensor<fp32, [1, {0}]> {1}_2 = "
            "lstm(activation = string(\"tanh\"), bias = {2}, cell_activation = string(\"tanh\"), direction = "
            "string(\"forward\"), initial_c = {3}, initial_h = {4}, output_sequence = bool(true), "
            "recurrent_activation = string(\"sigmoid\"), weight_hh = {5}, weight_ih = {6}, x = {7})[name = "
            "string(\"{1}\")];",
            width, name, bias, c, h, own, given, x));
        x = name + "_0";
        hidden.push_back(name + "_1");
        cell.push_back(name + "_2");
    }
    writer.line(
        fmt::format("tensor<fp32, [1, {0}, 1]> decoder = reshape(shape = tensor<int32, [3]>([1, {0}, 1]), "
                    "x = {1})[name = string(\"decoder\")];",
                    width, x));
    for (const auto& [name, layers] : {std::pair("h_out", hidden), {"c_out", cell}})
        writer.line(fmt::format("tensor<fp32, [2, 1, {}]> {} = stack(axis = int32(0), values = ({}))[name = "
                                "string(\"{}\")];",
                                width, name, fmt::join(layers, ", "), name));
    writer.finish(
        fmt::format("tensor<int32, [1, 1]> targets, tensor<int32, [1]> target_length, tensor<fp32, [2, "
                    "1, {0}]> h_in, tensor<fp32, [2, 1, {0}]> c_in",
                    width),
        "decoder, h_out, c_out");
}

void writeJoint(const platform::Path& folder) {
    FolderWriter writer(folder);
    const std::string sound = linear(writer, reshaped(writer, "encoder_step", {1, encoderWidth}),
                                     encoderWidth, width),
                      text = linear(writer, reshaped(writer, "decoder_step", {1, width}), width, width);
    const std::string sum = writer.add({1, width}, fmt::format("add(x = {}, y = {})", sound, text));
    const std::string joint = writer.add({1, width}, fmt::format("relu(x = {})", sum));
    const auto best = [&](const char* name, const std::string& scores) {
        writer.line(fmt::format("tensor<int32, [1, 1, 1]> {0} = reduce_argmax(axis = int32(2), keep_dims = "
                                "bool(true), x = {1})[name = string(\"{0}\")];",
                                name, scores));
    };
    const std::string scores = reshaped(writer, linear(writer, joint, width, tokens), {1, 1, tokens});
    best("token_id", scores);
    best("duration", reshaped(writer, linear(writer, joint, width, durations), {1, 1, durations}));
    const std::string probabilities =
        writer.add({1, 1, tokens}, fmt::format("softmax(axis = int32(-1), x = {})", scores));
    writer.line(fmt::format("tensor<fp32, [1, 1, 1]> token_prob = reduce_max(axes = tensor<int32, [1]>([2]), "
                            "keep_dims = bool(true), x = {})[name = string(\"token_prob\")];",
                            probabilities));
    writer.finish(fmt::format("tensor<fp32, [1, {}, 1]> encoder_step, tensor<fp32, [1, {}, 1]> decoder_step",
                              encoderWidth, width),
                  "token_id, token_prob, duration");
}

/// Measures the time spent in the networks. Random weights recognise nothing, so the answers are made up.
struct Networks {
    double seconds = 0;
    int steps = 0;

    MLModel decoder(const MLModel& network) {
        return {network.modelDescription(),
                [this, network](const auto& input, const auto*, const auto& options) {
                    const double start = steadySeconds();
                    auto output = network.prediction(input, options);
                    seconds += steadySeconds() - start;
                    return output;
                }};
    }
    MLModel joint(const MLModel& network) {
        return {network.modelDescription(),
                [this, network](const auto& input, const auto*, const auto& options) {
                    const double start = steadySeconds();
                    const auto output = network.prediction(input, options);
                    const bool isToken = ++steps % 2;
                    output->multiArray("token_id")->set(0, isToken ? 5 : tokens - 1);
                    output->multiArray("duration")->set(0, isToken ? 1 : 2);
                    seconds += steadySeconds() - start;
                    return output;
                }};
    }
};

void measureTransducer() {
    const platform::TemporaryFolder folder("lavena-benchmarks");
    writeDecoder(folder / "Decoder.mlmodelc");
    writeJoint(folder / "Joint.mlmodelc");
    Networks networks;
    const vantor::TdtDecoderV3 loop({}, networks.decoder(MLModel(folder / "Decoder.mlmodelc")),
                                    networks.joint(MLModel(folder / "Joint.mlmodelc")));
    const vantor::TdtDecoderV3::EncodedWindow window{
        MLMultiArray({1, encoderWidth, frames}, platform::MLMultiArrayDataType::float32), frames, frames};
    const auto decode = [&](int windows) {
        for (int i = 0; i < windows; ++i) {
            vantor::TdtDecoderState state(2);
            loop.decodeWithTimings(window, {}, state, nullptr, {});
        }
    };
    decode(2);
    networks.seconds = 0;
    const double start = steadySeconds();
    decode(20);
    report("loop.share", 1 - networks.seconds / (steadySeconds() - start));
}

const BenchmarkGroup group("transducer", measureTransducer);

} // namespace
