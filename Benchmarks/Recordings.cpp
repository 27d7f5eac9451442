// An hour of sound, processed by the transducer in windows, with networks that take 20 ms per window and
// recognise nothing.
//
//   windows.busy   share of the four workers' time that is spent in the networks
//   windows.held   windows of sound in memory at the same time, per worker

#include "Benchmarks/Benchmark.h"
#include "Platform/System/Date.h"
#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Foundation/AudioSampleSource.h"
#include "VantorAudio/Transducer/AsrManager.h"
#include "VantorAudio/Transducer/ChunkProcessor.h"

#include <algorithm>
#include <atomic>

using platform::MLMultiArray;
using platform::clocks::steadySeconds;

namespace {

/// Each read is one window.
struct Noise : vantor::AudioSampleSource {
    mutable std::atomic<int> held = 0;
    mutable int maxHeld = 0;

    std::int64_t sampleCount() const override { return 3600LL * 16000; }
    void copySamples(std::span<float> destination, std::int64_t) const override {
        maxHeld = std::max(maxHeld, ++held);
        std::ranges::fill(destination, 0.1f);
    }
};

void measureRecordings() {
    constexpr int workers = 4;
    const auto sound = std::make_shared<Noise>();
    std::atomic<double> busySeconds = 0;
    const auto features = [](std::map<std::string, platform::MLFeatureValue> values) {
        return std::make_shared<platform::MLDictionaryFeatureProvider>(std::move(values));
    };
    const platform::MLModel preprocessor({}, [&](const auto&, const auto*, const auto&) {
        const double start = steadySeconds();
        platform::sleepSeconds(0.02);
        busySeconds += steadySeconds() - start;
        return features({});
    });
    const platform::MLModel encoder({}, [&](const auto&, const auto*, const auto&) {
        --sound->held;
        return features({{"encoder", MLMultiArray({1, 1024, 1}, platform::MLMultiArrayDataType::float32)},
                         {"encoder_length", MLMultiArray::ofInts({1}, {0})}});
    });
    const vantor::AsrManager recognizer({.parallelChunkConcurrency = workers},
                                        {.encoder = encoder,
                                         .preprocessor = preprocessor,
                                         .decoder = encoder, // never called, like the joint network
                                         .joint = encoder,
                                         .version = vantor::AsrModelVersion::v2});
    const double start = steadySeconds();
    vantor::ChunkProcessor{sound, sound->sampleCount()}.process(recognizer, start, {}, {});
    report("windows.busy", busySeconds / (steadySeconds() - start) / workers);
    report("windows.held", double(sound->maxHeld) / workers);
}

const BenchmarkGroup group("recordings", measureRecordings);

} // namespace
