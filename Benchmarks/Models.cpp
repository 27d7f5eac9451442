// The model runtime on networks of the true sizes of the public Whisper models, with random weights.
//
//   encoder.SIZE.share      arithmetic rate of the encoder, as a share of that of a plain matrix product
//   decoder.SIZE.multiple   time for one token, as a multiple of the time to read the decoder's weights once
//   encoder.SIZE.memory     greatest memory of the whole process, as a multiple of the weight file
//   decoder.SIZE.memory
//
// ".one" behind a name: with one core instead of all.

#include "Benchmarks/Benchmark.h"
#include "Benchmarks/FolderWriter.h"
#include "Platform/Models/Gemm.h"
#include "Platform/Models/MLModel.h"
#include "Platform/Models/Parallel.h"

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <dnnl.h>
#include <filesystem>
#include <fmt/format.h>
#include <fstream>
#include <functional>
#include <omp.h>
#include <stdexcept>
#include <string>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

using platform::MLDictionaryFeatureProvider;
using platform::MLModel;
using platform::MLMultiArray;
using platform::MLMultiArrayDataType;

namespace {

struct Size {
    const char* name;
    int width, heads, layers;
};
constexpr Size sizes[] = {{"tiny", 384, 6, 4}, {"base", 512, 8, 6}, {"small", 768, 12, 12}};
constexpr int melFrames = 3000, frames = 1500, positions = 224, vocabulary = 51865;

/// The layers that encoder and decoder share, on values of the shape [1, channels, 1, columns].
class Layers {
public:
    Layers(FolderWriter& writer, const Size& size) : writer_(writer), size_(size) {}

    std::string dense(const std::string& x, int from, int to, int columns, bool hasBias = true) {
        const std::string weight = writer_.weight({to, from, 1, 1}, 1 / std::sqrt(float(from)));
        const std::string bias = hasBias ? "bias = " + writer_.weight({to}, 0.1f) + ", " : "";
        return writer_.add(
            {1, to, 1, columns},
            fmt::format("conv({}dilations = tensor<int32, [2]>([1, 1]), groups = int32(1), pad = "
                        "tensor<int32, [4]>([0, 0, 0, 0]), pad_type = string(\"valid\"), "
                        "strides = tensor<int32, [2]>([1, 1]), weight = {}, x = {})",
                        bias, weight, x));
    }

    std::string norm(const std::string& x, int columns) {
        const int width = size_.width;
        const auto mean =
            writer_.add({1, 1, 1, columns},
                        "reduce_mean(axes = tensor<int32, [1]>([1]), keep_dims = bool(true), x = " + x + ")");
        const auto centered = binary("sub", x, mean, width, columns);
        const auto square = binary("mul", centered, centered, width, columns);
        const auto variance = writer_.add(
            {1, 1, 1, columns},
            "reduce_mean(axes = tensor<int32, [1]>([1]), keep_dims = bool(true), x = " + square + ")");
        const auto scale =
            writer_.add({1, 1, 1, columns}, "rsqrt(epsilon = fp32(0x1.4f8b58p-17), x = " + variance + ")");
        const auto unit = binary("mul", centered, scale, width, columns);
        const auto scaled = binary("mul", unit, writer_.weight({1, width, 1, 1}, 1), width, columns);
        return binary("add", scaled, writer_.weight({1, width, 1, 1}, 0.1f), width, columns);
    }

    /// Queries of `columns` places over keys and values of `length` places. `weights` receives the softmax.
    std::string attend(const std::string& query, const std::string& key, const std::string& value,
                       int columns, int length, const std::string& mask = "") {
        const int heads = size_.heads, depth = size_.width / heads;
        const auto scaled =
            writer_.add({1, size_.width, 1, columns}, fmt::format("mul(x = {}, y = fp32(0x1p-3))", query));
        const auto split = [&](const std::string& x, int places) {
            return writer_.add({1, heads, depth, places},
                               fmt::format("reshape(shape = tensor<int32, [4]>([1, {}, {}, {}]), x = {})",
                                           heads, depth, places, x));
        };
        const auto q = split(scaled, columns), k = split(key, length);
        auto scores = writer_.add(
            {1, heads, columns, length},
            fmt::format("matmul(transpose_x = bool(true), transpose_y = bool(false), x = {}, y = {})", q, k));
        if (!mask.empty())
            scores =
                writer_.add({1, heads, columns, length}, fmt::format("add(x = {}, y = {})", scores, mask));
        const auto weights = writer_.add({1, heads, columns, length},
                                         fmt::format("softmax(axis = int32(-1), x = {})", scores));
        const auto v = split(value, length);
        const auto mixed = writer_.add(
            {1, heads, depth, columns},
            fmt::format("matmul(transpose_x = bool(false), transpose_y = bool(true), x = {}, y = {})", v,
                        weights));
        const auto joined =
            writer_.add({1, size_.width, 1, columns},
                        fmt::format("reshape(shape = tensor<int32, [4]>([1, {}, 1, {}]), x = {})",
                                    size_.width, columns, mixed));
        return dense(joined, size_.width, size_.width, columns);
    }

    std::string feedForward(const std::string& x, int columns) {
        const int width = size_.width;
        const auto up = dense(norm(x, columns), width, 4 * width, columns);
        const auto gelu = writer_.add({1, 4 * width, 1, columns},
                                      fmt::format("gelu(mode = string(\"EXACT\"), x = {})", up));
        return binary("add", x, dense(gelu, 4 * width, width, columns), width, columns);
    }

    std::string binary(const char* operation, const std::string& x, const std::string& y, int channels,
                       int columns) {
        return writer_.add({1, channels, 1, columns}, fmt::format("{}(x = {}, y = {})", operation, x, y));
    }

private:
    FolderWriter& writer_;
    const Size& size_;
};

void writeEncoder(const std::filesystem::path& folder, const Size& size) {
    FolderWriter writer(folder);
    Layers layers(writer, size);
    const int width = size.width;
    std::string x = "mel";
    for (const int stride : {1, 2}) {
        const int from = stride == 1 ? 80 : width, columns = melFrames / stride;
        const auto weight = writer.weight({width, from, 1, 3}, 0.05f), bias = writer.weight({width}, 0.1f);
        x = writer.add(
            {1, width, 1, columns},
            fmt::format("conv(bias = {}, dilations = tensor<int32, [2]>([1, 1]), groups = int32(1), pad = "
                        "tensor<int32, [4]>([0, 0, 1, 1]), pad_type = string(\"custom\"), "
                        "strides = tensor<int32, [2]>([1, {}]), weight = {}, x = {})",
                        bias, stride, weight, x));
        x = writer.add({1, width, 1, columns}, fmt::format("gelu(mode = string(\"EXACT\"), x = {})", x));
    }
    x = layers.binary("add", x, writer.weight({1, width, 1, frames}, 0.1f), width, frames);
    for (int layer = 0; layer < size.layers; ++layer) {
        const auto norm = layers.norm(x, frames);
        const auto query = layers.dense(norm, width, width, frames),
                   key = layers.dense(norm, width, width, frames, false),
                   value = layers.dense(norm, width, width, frames);
        x = layers.binary("add", x, layers.attend(query, key, value, frames, frames), width, frames);
        x = layers.feedForward(x, frames);
    }
    writer.finish(writer.type({1, 80, 1, melFrames}) + " mel", layers.norm(x, frames));
}

double encoderOperations(const Size& size) {
    const double width = size.width;
    const double layer = 2 * frames * width * width * 12 + 4.0 * frames * frames * width;
    return 2 * 3 * (80 * width * melFrames + width * width * frames) + size.layers * layer;
}

void writeDecoder(const std::filesystem::path& folder, const Size& size) {
    FolderWriter writer(folder);
    Layers layers(writer, size);
    const int width = size.width, cached = width * size.layers;
    const auto table = writer.weight({vocabulary, width}, 0.1f),
               places = writer.weight({positions, width}, 0.1f);
    const auto row = [&](const std::string& from, const std::string& index) {
        return writer.add({1, width}, fmt::format("gather(axis = int32(0), batch_dims = int32(0), indices = "
                                                  "{}, validate_indices = bool(false), x = {})",
                                                  index, from));
    };
    const auto token = row(table, "input_ids"), place = row(places, "cache_length");
    auto x = writer.add({1, width}, fmt::format("add(x = {}, y = {})", token, place));
    x = writer.add({1, width, 1, 1},
                   fmt::format("reshape(shape = tensor<int32, [4]>([1, {}, 1, 1]), x = {})", width, x));
    const auto here = writer.add({1, 1, 1, positions},
                                 "expand_dims(axes = tensor<int32, [2]>([1, 2]), x = kv_cache_update_mask)");
    const auto elsewhere =
        writer.add({1, 1, 1, positions}, fmt::format("sub(x = fp32(0x1p+0), y = {})", here));
    const auto mask = writer.add(
        {1, 1, 1, positions}, "expand_dims(axes = tensor<int32, [2]>([1, 2]), x = decoder_key_padding_mask)");
    for (const char* cache : {"key", "value"}) {
        std::string results;
        for (int layer = 0; layer < size.layers; ++layer)
            results += fmt::format("{}{} old_{}{}", layer ? ", " : "", writer.type({1, width, 1, positions}),
                                   cache, layer);
        writer.line(fmt::format(
            "{} = split(axis = int32(1), num_splits = int32({}), x = {}_cache)[name = string(\"{}s\")];",
            results, size.layers, cache, cache));
    }
    std::vector<std::string> keys, values;
    for (int layer = 0; layer < size.layers; ++layer) {
        const auto norm = layers.norm(x, 1);
        const auto placed = [&](const std::string& cache, const std::string& column) {
            const auto kept = layers.binary("mul", cache, elsewhere, width, positions);
            return layers.binary("add", kept, layers.binary("mul", column, here, width, positions), width,
                                 positions);
        };
        keys.push_back(layers.dense(norm, width, width, 1, false));
        values.push_back(layers.dense(norm, width, width, 1));
        const auto allKeys = placed(fmt::format("old_key{}", layer), keys.back()),
                   allValues = placed(fmt::format("old_value{}", layer), values.back());
        const auto query = layers.dense(norm, width, width, 1);
        x = layers.binary("add", x, layers.attend(query, allKeys, allValues, 1, positions, mask), width, 1);
        const auto crossNorm = layers.norm(x, 1);
        const auto crossKeys = layers.dense("encoder_output_embeds", width, width, frames, false),
                   crossValues = layers.dense("encoder_output_embeds", width, width, frames);
        const auto crossQuery = layers.dense(crossNorm, width, width, 1);
        x = layers.binary("add", x, layers.attend(crossQuery, crossKeys, crossValues, 1, frames), width, 1);
        x = layers.feedForward(x, 1);
    }
    const auto last =
        writer.add({1, width}, fmt::format("reshape(shape = tensor<int32, [2]>([1, {}]), x = {})", width,
                                           layers.norm(x, 1)));
    const auto logits = writer.add({1, vocabulary}, fmt::format("linear(weight = {}, x = {})", table, last));
    const auto newKeys = writer.add(
        {1, cached, 1, 1}, fmt::format("concat(axis = int32(1), interleave = bool(false), values = ({}))",
                                       fmt::join(keys, ", ")));
    const auto newValues = writer.add(
        {1, cached, 1, 1}, fmt::format("concat(axis = int32(1), interleave = bool(false), values = ({}))",
                                       fmt::join(values, ", ")));
    writer.finish(
        fmt::format(
            "tensor<int32, [1]> input_ids, tensor<int32, [1]> cache_length, {0} key_cache, {0} value_cache, "
            "{1} kv_cache_update_mask, {2} encoder_output_embeds, {1} decoder_key_padding_mask",
            writer.type({1, cached, 1, positions}), writer.type({1, positions}),
            writer.type({1, width, 1, frames})),
        logits + ", " + newKeys + ", " + newValues);
}

/// Seconds of the quickest of several runs: what else the machine does only ever adds to it.
double quickest(int runs, const std::function<void()>& run) {
    double best = 1e9;
    for (int i = 0; i < runs; ++i) {
        const auto start = std::chrono::steady_clock::now();
        run();
        best =
            std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

/// Operations a second of a plain product of square matrices: oneDNN's own sharing out or the runtime's,
/// whichever is quicker on the machine as busy as it is.
double plainRate() {
    constexpr std::int64_t side = 2048;
    const std::vector<float> a(side * side, 0.5f), b(side * side, 0.25f);
    std::vector<float> c(side * side);
    const double shared = quickest(10, [&] {
        platform::network::multiply(side, side, side, {a.data(), side, false}, {b.data(), side, false},
                                    c.data(), side);
    });
    const double own = quickest(10, [&] {
        dnnl_sgemm('N', 'N', side, side, side, 1, a.data(), side, b.data(), side, 0, c.data(), side);
    });
    return 2.0 * side * side * side / std::min(shared, own);
}

/// Seconds to read so many bytes once from memory, with as many cores as are in use.
double readingTime(std::size_t bytes) {
    const std::vector<std::uint64_t> memory(bytes / 8, 1);
    volatile std::uint64_t keep = 0;
    return quickest(10, [&] {
        std::uint64_t sum = 0;
#pragma omp parallel for reduction(+ : sum)
        for (std::size_t i = 0; i < memory.size(); ++i) sum += memory[i];
        keep = sum;
    });
}

double greatestMemory() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmHWM:")) return std::strtod(line.c_str() + 6, nullptr) * 1024;
    throw std::runtime_error("this system doesn't tell how much memory a process used");
}

MLMultiArray noise(const MLMultiArray::Shape& shape) {
    const MLMultiArray array(shape, MLMultiArrayDataType::float32);
    std::uint32_t random = 1;
    for (std::int64_t i = 0; i < array.count(); ++i) {
        random = random * 1664525 + 1013904223;
        array.data<float>()[i] = static_cast<float>(random >> 8) / (1 << 24) - 0.5f;
    }
    return array;
}

void measureEncoder(const std::filesystem::path& folder, const Size& size, const std::string& suffix) {
    const MLModel model(folder);
    const MLMultiArray mel = noise({1, 80, 1, melFrames});
    const MLDictionaryFeatureProvider input({{"mel", mel}});
    const double seconds = quickest(suffix.empty() ? 8 : 3, [&] { model.prediction(input); });
    if (suffix.empty())
        report(fmt::format("encoder.{}.memory", size.name),
               greatestMemory() /
                   static_cast<double>(std::filesystem::file_size(folder / "weights" / "weight.bin")));
    report(fmt::format("encoder.{}.share{}", size.name, suffix),
           encoderOperations(size) / seconds / plainRate());
}

void measureDecoder(const std::filesystem::path& folder, const Size& size, const std::string& suffix) {
    const MLModel model(folder);
    const std::int64_t cached = size.width * size.layers;
    const auto token = MLMultiArray::ofInts({1}, {0}), place = MLMultiArray::ofInts({1}, {0});
    const MLMultiArray keys = noise({1, cached, 1, positions}), values = noise({1, cached, 1, positions}),
                       here({1, positions}, MLMultiArrayDataType::float32),
                       padding({1, positions}, MLMultiArrayDataType::float32);
    const MLDictionaryFeatureProvider input({{"input_ids", token},
                                             {"cache_length", place},
                                             {"key_cache", keys},
                                             {"value_cache", values},
                                             {"kv_cache_update_mask", here},
                                             {"encoder_output_embeds", noise({1, size.width, 1, frames})},
                                             {"decoder_key_padding_mask", padding}});
    int step = 0;
    const double seconds = quickest(60, [&] {
        token.set(0, ++step * 7);
        place.set(0, step);
        here.fill(0);
        here.set(step, 1);
        model.prediction(input);
    });
    const auto weights = std::filesystem::file_size(folder / "weights" / "weight.bin");
    if (suffix.empty())
        report(fmt::format("decoder.{}.memory", size.name), greatestMemory() / static_cast<double>(weights));
    report(fmt::format("decoder.{}.multiple{}", size.name, suffix), seconds / readingTime(weights));
}

/// Runs a measurement in a process of its own: memory and threads begin anew.
void apart(const std::function<void()>& measure) {
    const pid_t child = fork();
    if (child < 0) throw std::runtime_error("can't start a process");
    if (child == 0) {
        try {
            measure();
            _exit(0);
        } catch (const std::exception& error) {
            fmt::print(stderr, "{}\n", error.what());
            _exit(1);
        }
    }
    int status = 0;
    waitpid(child, &status, 0);
    if (status != 0) throw std::runtime_error("a measurement failed");
}

void measureModels() {
    std::string pattern = std::filesystem::temp_directory_path() / "lavena-benchmarks-XXXXXX";
    if (!mkdtemp(pattern.data())) throw std::runtime_error("can't make a temporary folder");
    const struct Folder {
        std::filesystem::path path;
        ~Folder() { std::filesystem::remove_all(path); }
    } folder{pattern};

    for (const Size& size : sizes) {
        const auto encoder = folder.path / "AudioEncoder.mlmodelc",
                   decoder = folder.path / "TextDecoder.mlmodelc";
        writeEncoder(encoder, size);
        writeDecoder(decoder, size);
        for (const bool onOne : {false, true}) {
            const std::string suffix = onOne ? ".one" : "";
            const auto measured = [&](auto measure, const std::filesystem::path& model) {
                apart([&] {
                    if (onOne) {
                        omp_set_num_threads(1);
                        platform::network::useCores(1);
                    }
                    measure(model, size, suffix);
                });
            };
            measured(measureEncoder, encoder);
            measured(measureDecoder, decoder);
        }
    }
}

const BenchmarkGroup group("models", measureModels);

} // namespace
