// The model runtime on networks of the true sizes of the public Whisper models, with random weights.
//
//   encoder.SIZE.share      arithmetic rate of the encoder, as a share of that of a plain matrix product
//   decoder.SIZE.multiple   time for one token, as a multiple of the time to read the decoder's weights once
//   encoder.SIZE.memory     the most memory that loading and predicting took, as a multiple of the weight
//   file decoder.SIZE.memory
//
// ".one" behind a name: with one core instead of all.

#include "Benchmarks/Benchmark.h"
#include "Benchmarks/WhisperNetworks.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Files.h"
#include "Platform/System/Host.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <dnnl.h>
#include <filesystem>
#include <fmt/format.h>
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

using namespace whisper;

double encoderOperations(const Size& size) {
    const double width = size.width;
    const double layer = 2 * frames * width * width * 12 + 4.0 * frames * frames * width;
    return 2 * 3 * (80 * width * melFrames + width * width * frames) + size.layers * layer;
}

/// Seconds of the quickest run of each work, one after the other in every round: what else the machine does
/// only ever adds to them, and to all alike.
template<std::size_t N>
std::array<double, N> quickest(int rounds, const std::array<std::function<void()>, N>& works) {
    std::array<double, N> best;
    best.fill(1e9);
    for (int round = 0; round < rounds; ++round)
        for (std::size_t i = 0; i < N; ++i) {
            const auto start = std::chrono::steady_clock::now();
            works[i]();
            const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
            best[i] = std::min(best[i], taken.count());
        }
    return best;
}

/// A plain product of two square matrices.
class PlainProduct {
public:
    static constexpr std::int64_t side = 2048;
    static constexpr double operations = 2.0 * side * side * side;

    /// With the runtime's way to share out the work, and with oneDNN's.
    void shared() {
        platform::network::multiply(side, side, side, {a_.data(), side, false}, {b_.data(), side, false},
                                    c_.data(), side);
    }
    void own() {
        dnnl_sgemm('N', 'N', side, side, side, 1, a_.data(), side, b_.data(), side, 0, c_.data(), side);
    }

private:
    std::vector<float> a_ = std::vector<float>(side * side, 0.5f),
                       b_ = std::vector<float>(side * side, 0.25f), c_ = std::vector<float>(side * side);
};

/// Reads memory once, with as many cores as are in use.
void readAll(const std::vector<std::uint64_t>& memory) {
    std::atomic<std::uint64_t> all = 0;
    platform::network::parallelFor(static_cast<std::int64_t>(memory.size()), 1,
                                   [&](std::int64_t first, std::int64_t last) {
                                       std::uint64_t sums[8] = {};
                                       for (; first + 8 <= last; first += 8)
                                           for (int i = 0; i < 8; ++i)
                                               sums[i] += memory[static_cast<std::size_t>(first + i)];
                                       for (const std::uint64_t sum : sums) all += sum;
                                   });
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
    const auto before = static_cast<double>(platform::host::memoryInUse());
    const MLModel model(folder);
    const MLMultiArray mel = noise({1, 80, 1, melFrames});
    const MLDictionaryFeatureProvider input({{"melspectrogram_features", mel}});
    const auto predict = [&] { model.prediction(input); };
    predict();
    if (suffix.empty())
        report(fmt::format("encoder.{}.memory", size.name),
               (static_cast<double>(platform::host::peakMemoryInUse()) - before) /
                   static_cast<double>(std::filesystem::file_size(folder / "weights" / "weight.bin")));
    PlainProduct product;
    const auto [prediction, shared, own] =
        quickest<3>(suffix.empty() ? 12 : 4, {predict, [&] { product.shared(); }, [&] { product.own(); }});
    report(fmt::format("encoder.{}.share{}", size.name, suffix),
           encoderOperations(size) / prediction / (product.operations / std::min(shared, own)));
}

void measureDecoder(const std::filesystem::path& folder, const Size& size, const std::string& suffix) {
    const auto before = static_cast<double>(platform::host::memoryInUse());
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
    const auto predict = [&] {
        token.set(0, ++step * 7);
        place.set(0, step);
        here.fill(0);
        here.set(step, 1);
        model.prediction(input);
    };
    predict();
    const auto weights = std::filesystem::file_size(folder / "weights" / "weight.bin");
    if (suffix.empty())
        report(fmt::format("decoder.{}.memory", size.name),
               (static_cast<double>(platform::host::peakMemoryInUse()) - before) /
                   static_cast<double>(weights));
    const std::vector<std::uint64_t> memory(weights / 8, 1);
    const auto [prediction, reading] = quickest<2>(40, {predict, [&] { readAll(memory); }});
    report(fmt::format("decoder.{}.multiple{}", size.name, suffix), prediction / reading);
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
    const platform::TemporaryFolder folder("lavena-benchmarks");
    for (const Size& size : sizes) {
        const auto encoder = folder / "AudioEncoder.mlmodelc", decoder = folder / "TextDecoder.mlmodelc";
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
