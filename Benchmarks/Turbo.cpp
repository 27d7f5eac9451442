// Networks of the same sizes as in the default speech model, with random weights in 4-bit and 8-bit tables,
// run as the recogniser runs them.
//
//   turbo.encoder.gain      speed-up of a window, compared with single precision
//   turbo.decoder.multiple  time for a token, divided by the time to read the weights once in 8 bits
//   turbo.memory            peak memory of all networks together, divided by the size of their files
//   turbo.load              seconds to load them if the files are in the system's cache
//   turbo.crowded           slowdown of a window while another program uses half of the cores
//   turbo.outliers          slowdown of a window if the largest weights are stored separately

#include "Benchmarks/Benchmark.h"
#include "Benchmarks/Measuring.h"
#include "Platform/Models/MLModel.h"
#include "Platform/System/Files.h"
#include "Platform/System/Host.h"
#include "Tests/Support/Networks/WhisperNetworks.h"

#include <csignal>
#include <cstdint>
#include <filesystem>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

using platform::MLDictionaryFeatureProvider;
using platform::MLModel;
using platform::MLModelConfiguration;

namespace {

using namespace whisper;

constexpr MLModelConfiguration eightBit{.minQuantizedMatrixWidth =
                                            MLModelConfiguration::recommendedQuantizedMatrixWidth};

MLDictionaryFeatureProvider window() {
    return MLDictionaryFeatureProvider({{"melspectrogram_features", noise({1, turbo.bands, 1, melFrames})}});
}

void measureEncoder(const std::filesystem::path& folder) {
    const MLModel single(folder / "AudioEncoder.mlmodelc"), now(folder / "AudioEncoder.mlmodelc", eightBit);
    const auto input = window();
    const auto [before, after] =
        fastestSeconds<2>(5, {[&] { single.prediction(input); }, [&] { now.prediction(input); }});
    report("turbo.encoder.gain", before / after);
}

/// Keeps half of the cores busy, unless it's paused.
class OtherProgram {
public:
    OtherProgram() {
        for (int i = 0; i < platform::host::cores() / 2; ++i) {
            const pid_t child = fork();
            if (child == 0)
                for (;;) {
                }
            if (child > 0) children_.push_back(child);
        }
        pause();
    }
    ~OtherProgram() {
        for (const pid_t child : children_) {
            kill(child, SIGKILL);
            waitpid(child, nullptr, 0);
        }
    }
    void pause() const { signalAll(SIGSTOP); }
    void resume() const { signalAll(SIGCONT); }

private:
    void signalAll(int signal) const {
        for (const pid_t child : children_) kill(child, signal);
    }
    std::vector<pid_t> children_;
};

void measureCrowded(const std::filesystem::path& folder) {
    const OtherProgram otherProgram; // forks, so it comes before any threads
    const MLModel model(folder / "AudioEncoder.mlmodelc", eightBit);
    const auto input = window();
    model.prediction(input);
    const auto [alone, crowded] = fastestSeconds<2>(6, {[&] { model.prediction(input); },
                                                        [&] {
                                                            otherProgram.resume();
                                                            model.prediction(input);
                                                            otherProgram.pause();
                                                        }});
    report("turbo.crowded", crowded / alone);
}

/// A few layers will do: they are all alike.
void measureOutliers(const std::filesystem::path& folder) {
    Size size = turbo;
    size.encoderLayers = 4;
    writeEncoder(folder / "Together.mlmodelc", size);
    size.hasOutliers = true;
    writeEncoder(folder / "Apart.mlmodelc", size);
    const MLModel together(folder / "Together.mlmodelc", eightBit),
        separate(folder / "Apart.mlmodelc", eightBit);
    const auto input = window();
    const auto [without, with] =
        fastestSeconds<2>(6, {[&] { together.prediction(input); }, [&] { separate.prediction(input); }});
    report("turbo.outliers", with / without);
}

void measureDecoder(const std::filesystem::path& folder) {
    Decoding decoding(MLModel(folder / "TextDecoder.mlmodelc", eightBit), turbo);
    decoding.next();
    const std::size_t width = turbo.width,
                      weights = width * (turbo.vocabulary + 16 * width * turbo.decoderLayers);
    const std::vector<std::uint64_t> memory(weights / 8, 1);
    const auto [token, reading] = fastestSeconds<2>(60, {[&] { decoding.next(); }, [&] { readAll(memory); }});
    report("turbo.decoder.multiple", token / reading);
}

double sizeOf(const std::filesystem::path& folder) {
    double size = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.is_regular_file()) size += static_cast<double>(entry.file_size());
    return size;
}

void measureLoading(const std::filesystem::path& folder) {
    const auto before = static_cast<double>(platform::host::residentMemory());
    const auto start = std::chrono::steady_clock::now();
    const MLModel mel(folder / "MelSpectrogram.mlmodelc"),
        encoder(folder / "AudioEncoder.mlmodelc", eightBit),
        decoder(folder / "TextDecoder.mlmodelc", eightBit);
    const std::chrono::duration<double> taken = std::chrono::steady_clock::now() - start;
    mel.prediction(MLDictionaryFeatureProvider({{"audio", noise({samples})}}));
    encoder.prediction(window());
    Decoding(decoder, turbo).next();
    report("turbo.memory",
           (static_cast<double>(platform::host::peakResidentMemory()) - before) / sizeOf(folder));
    report("turbo.load", taken.count());
}

void measureTurbo() {
    const platform::TemporaryFolder folder("lavena-benchmarks");
    writeMelSpectrogram(folder / "MelSpectrogram.mlmodelc", turbo.bands);
    writeEncoder(folder / "AudioEncoder.mlmodelc", turbo);
    writeDecoder(folder / "TextDecoder.mlmodelc", turbo);
    for (const auto measure :
         {measureLoading, measureDecoder, measureEncoder, measureCrowded, measureOutliers})
        inSeparateProcess([&] { measure(folder.path()); });
}

const BenchmarkGroup group("turbo", measureTurbo);

} // namespace
