#include "Platform/Tasks/Task.h"
#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Enhancement/LocalVqeManager.h"

#include <gmock/gmock.h>

#include <atomic>

using namespace vantor;
using scripted::Array;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

/// Subtracts the reference from the microphone's sound. Its output lags by 256 samples, which are its state.
struct SubtractingNetwork {
    std::atomic<int> calls = 0;
    std::atomic<int> failingCall = -1;

    platform::MLModel model(std::int64_t samples) {
        return scripted::model(
            {{"mic", {{1, samples}}}, {"ref", {{1, samples}}}, {"in_tail", {{256}}}},
            [this, samples](const scripted::Given& input) -> scripted::Answer {
                if (calls++ == failingCall)
                    throw platform::MLModelError(platform::MLModelError::Reason::invalidInput, "broken");
                std::vector<float> sound = input.at("in_tail").toFloats();
                const auto mic = input.at("mic").toFloats(), played = input.at("ref").toFloats();
                for (std::size_t i = 0; i < mic.size(); ++i) sound.push_back(mic[i] - played[i]);
                const std::vector<float> tail(sound.end() - 256, sound.end());
                sound.resize(std::size_t(samples));
                return {{"enhanced", Array::ofFloats({1, samples}, sound)},
                        {"out_tail", Array::ofFloats({256}, tail)}};
            },
            {{"enhanced", {{1, samples}}}, {"out_tail", {{256}}}});
    }
};

constexpr float step = 1.0f / 128;

std::vector<float> ramp(std::size_t count) {
    std::vector<float> samples(count);
    for (std::size_t i = 0; i < count; ++i) samples[i] = float(i + 1) * step;
    return samples;
}

TEST(LocalVqeTest, OutputIsAlignedWithTheInput) {
    SubtractingNetwork network;
    for (const auto chunk : {LocalVqeChunk::realtime16ms, LocalVqeChunk::batch256ms}) {
        const std::int64_t samples = chunk == LocalVqeChunk::realtime16ms ? 256 : 4096;
        const LocalVqeManager enhancer({.chunk = chunk}, network.model(samples));
        for (const std::size_t count : {0, 1, 255, 1000, 5000})
            EXPECT_EQ(enhancer.process(ramp(count)), ramp(count)) << samples << " " << count;
        EXPECT_EQ(enhancer.process(ramp(3), std::vector<float>{0, step, 2 * step}),
                  std::vector<float>(3, step));
    }
    LocalVqeStream stream(network.model(256), 256);
    const std::vector<float> sound = ramp(1000), silence(1000);
    EXPECT_THAT(stream.enhance(sound, silence), SizeIs(512));
    EXPECT_THAT(stream.flush(), SizeIs(488));
    EXPECT_THAT(stream.flush(), IsEmpty());
    EXPECT_THROW(stream.enhance(sound, {}), LocalVqeError);

    std::vector<float> mic = sound, played = silence, expected = sound;
    mic[3] = NAN;
    played[700] = INFINITY;
    expected[3] = 0;
    EXPECT_EQ(
        LocalVqeManager({.chunk = LocalVqeChunk::realtime16ms}, network.model(256)).process(mic, played),
        expected);
    EXPECT_THROW(LocalVqeStream(network.model(512), 256), LocalVqeError);
}

TEST(LocalVqeTest, AFailureEndsOnlyTheCurrentClip) {
    SubtractingNetwork network;
    LocalVqeStream stream(network.model(256), 256);
    const std::vector<float> sound = ramp(512), silence(512);
    stream.enhance(sound, silence);
    network.failingCall = network.calls + 1;
    EXPECT_THROW(stream.enhance(sound, silence), LocalVqeError);
    EXPECT_THAT(stream.enhance(sound, silence), SizeIs(256));

    // A call that is cancelled before its turn changes nothing.
    platform::Task<> task([&] {
        platform::Cancellation::current().cancel();
        stream.flush();
    });
    EXPECT_THROW(task.value(), platform::CancellationError);
    EXPECT_THAT(stream.flush(), SizeIs(256));
}

} // namespace
