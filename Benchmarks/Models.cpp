// The model runtime, with networks of the same sizes as public Whisper models and random weights.
//
//   encoder.SIZE.share      arithmetic rate of the encoder, as a share of that of a plain matrix product
//   decoder.SIZE.multiple   time for one token, as a multiple of the time to read the decoder's weights once
//   encoder.SIZE.memory     peak memory for loading and predicting, as a multiple of the weight file's size
//   decoder.SIZE.memory     the same
//
// ".one" at the end of a name: with one core instead of all.

#include "Benchmarks/Benchmark.h"
#include "Benchmarks/Measuring.h"
#include "Platform/Models/Kernels/Gemm.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Files.h"
#include "Platform/System/Host.h"
#include "Tests/Support/Networks/WhisperNetworks.h"

#include <algorithm>
#include <cstdint>
#include <dnnl.h>
#include <filesystem>
#include <fmt/format.h>
#include <omp.h>
#include <string>
#include <vector>

using platform::MLDictionaryFeatureProvider;
using platform::MLModel;
using platform::MLMultiArray;

namespace {

using namespace whisper;

double encoderOperations(const Size& size) {
    const double width = size.width;
    const double layer = 2 * size.frames * width * width * 12 + 4.0 * size.frames * size.frames * width;
    return 2 * 3 * (size.bands * width * melFrames + width * width * size.frames) +
           size.encoderLayers * layer;
}

/// A plain product of two square matrices.
class PlainProduct {
public:
    static constexpr std::int64_t side = 2048;
    static constexpr double operations = 2.0 * side * side * side;

    /// Distributes the work over the cores like the runtime. multiplyWithDnnl() leaves that to the library.
    void multiplyLikeRuntime() {
        platform::network::multiply(side, side, side, {a_.data(), side, false}, {b_.data(), side, false},
                                    c_.data(), side);
    }
    void multiplyWithDnnl() {
        dnnl_sgemm('N', 'N', side, side, side, 1, a_.data(), side, b_.data(), side, 0, c_.data(), side);
    }

private:
    std::vector<float> a_ = std::vector<float>(side * side, 0.5f),
                       b_ = std::vector<float>(side * side, 0.25f), c_ = std::vector<float>(side * side);
};

void measureEncoder(const std::filesystem::path& folder, const Size& size, const std::string& suffix) {
    const auto before = static_cast<double>(platform::host::residentMemory());
    const MLModel model(folder);
    const MLMultiArray mel = noise({1, size.bands, 1, melFrames});
    const MLDictionaryFeatureProvider input({{"melspectrogram_features", mel}});
    const auto predict = [&] { model.prediction(input); };
    predict();
    if (suffix.empty())
        report(fmt::format("encoder.{}.memory", size.name),
               (static_cast<double>(platform::host::peakResidentMemory()) - before) /
                   static_cast<double>(std::filesystem::file_size(folder / "weights" / "weight.bin")));
    PlainProduct product;
    const auto [prediction, shared, own] =
        fastestSeconds<3>(suffix.empty() ? 12 : 4, {predict, [&] { product.multiplyLikeRuntime(); },
                                                    [&] { product.multiplyWithDnnl(); }});
    report(fmt::format("encoder.{}.share{}", size.name, suffix),
           encoderOperations(size) / prediction / (product.operations / std::min(shared, own)));
}

void measureDecoder(const std::filesystem::path& folder, const Size& size, const std::string& suffix) {
    const auto before = static_cast<double>(platform::host::residentMemory());
    const MLModel model(folder);
    Decoding decoding(model, size);
    const auto predict = [&] { decoding.next(); };
    predict();
    const auto weights = std::filesystem::file_size(folder / "weights" / "weight.bin");
    if (suffix.empty())
        report(fmt::format("decoder.{}.memory", size.name),
               (static_cast<double>(platform::host::peakResidentMemory()) - before) /
                   static_cast<double>(weights));
    const std::vector<std::uint64_t> memory(weights / 8, 1);
    const auto [prediction, reading] = fastestSeconds<2>(40, {predict, [&] { readAll(memory); }});
    report(fmt::format("decoder.{}.multiple{}", size.name, suffix), prediction / reading);
}

void measureModels() {
    const platform::TemporaryFolder folder("lavena-benchmarks");
    for (const Size& size : sizes) {
        const auto encoder = folder / "AudioEncoder.mlmodelc", decoder = folder / "TextDecoder.mlmodelc";
        writeEncoder(encoder, size);
        writeDecoder(decoder, size);
        for (const bool onOneCore : {false, true}) {
            const std::string suffix = onOneCore ? ".one" : "";
            const auto runSeparately = [&](auto measure, const std::filesystem::path& model) {
                inSeparateProcess([&] {
                    if (onOneCore) {
                        omp_set_num_threads(1);
                        platform::network::useCores(1);
                    }
                    measure(model, size, suffix);
                });
            };
            runSeparately(measureEncoder, encoder);
            runSeparately(measureDecoder, decoder);
        }
    }
}

const BenchmarkGroup group("models", measureModels);

} // namespace
