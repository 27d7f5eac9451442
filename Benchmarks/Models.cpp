// The model runtime on networks of the true sizes of the public Whisper models, with random weights.
//
//   encoder.SIZE.share      arithmetic rate of the encoder, as a share of that of a plain matrix product
//   decoder.SIZE.multiple   time for one token, as a multiple of the time to read the decoder's weights once
//   encoder.SIZE.memory     greatest memory of the whole process, as a multiple of the weight file
//   decoder.SIZE.memory
//
// ".one" behind a name: with one core instead of all.

#include "Benchmarks/Benchmark.h"
#include "Benchmarks/WhisperNetworks.h"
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

using namespace whisper;

double encoderOperations(const Size& size) {
    const double width = size.width;
    const double layer = 2 * frames * width * width * 12 + 4.0 * frames * frames * width;
    return 2 * 3 * (80 * width * melFrames + width * width * frames) + size.layers * layer;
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
    const MLDictionaryFeatureProvider input({{"melspectrogram_features", mel}});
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
