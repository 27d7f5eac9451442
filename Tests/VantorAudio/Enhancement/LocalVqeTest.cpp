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

constexpr std::int64_t chunkLength = 256, delay = 256; ///< samples

/// Subtracts what the loudspeakers played from the microphone's sound. The output lags by `delay` samples,
/// which wait in the network's state, the "tail".
struct SubtractingNetwork {
    std::atomic<int> calls = 0;
    std::atomic<int> failingCall = -1;

    platform::MLModel model(std::int64_t samples) {
        return scripted::model(
            {{"mic", {{1, samples}}}, {"ref", {{1, samples}}}, {"in_tail", {{delay}}}},
            [this, samples](const scripted::Given& input) -> scripted::Answer {
                if (calls++ == failingCall)
                    throw platform::MLModelError(platform::MLModelError::Reason::invalidInput, "broken");
                std::vector<float> sound = input.at("in_tail").toFloats();
                const auto mic = input.at("mic").toFloats(), played = input.at("ref").toFloats();
                for (std::size_t i = 0; i < mic.size(); ++i) sound.push_back(mic[i] - played[i]);
                const std::vector<float> tail(sound.end() - delay, sound.end());
                sound.resize(std::size_t(samples));
                return {{"enhanced", Array::ofFloats({1, samples}, sound)},
                        {"out_tail", Array::ofFloats({delay}, tail)}};
            },
            {{"enhanced", {{1, samples}}}, {"out_tail", {{delay}}}});
    }
};

constexpr float step = 1.0f / 128; ///< a power of two, so that calculations are exact

/// Returns samples that are all different, so that a shift would be noticed.
std::vector<float> ramp(std::size_t count) {
    std::vector<float> samples(count);
    for (std::size_t i = 0; i < count; ++i) samples[i] = float(i + 1) * step;
    return samples;
}

TEST(LocalVqeTest, OutputIsAlignedWithTheInput) {
    SubtractingNetwork network;
    for (const auto chunk : {LocalVqeChunk::realtime16ms, LocalVqeChunk::batch256ms}) {
        const std::int64_t samples = chunk == LocalVqeChunk::realtime16ms ? chunkLength : 4096;
        const LocalVqeManager enhancer({.chunk = chunk}, network.model(samples));
        for (const std::size_t count : {0, 1, 255, 1000, 5000})
            EXPECT_EQ(enhancer.process(ramp(count)), ramp(count)) << samples << " " << count;
        const std::vector<float> played{0, step, 2 * step}; // one step less than each sample of the ramp
        EXPECT_EQ(enhancer.process(ramp(3), played), std::vector<float>(3, step));
    }
}

TEST(LocalVqeTest, AStreamReturnsTheRestAtItsEnd) {
    SubtractingNetwork network;
    LocalVqeStream stream(network.model(chunkLength), chunkLength);
    const std::vector<float> sound = ramp(1000), silence(1000);
    constexpr std::int64_t wholeChunks = 1000 / chunkLength * chunkLength, ready = wholeChunks - delay;
    EXPECT_THAT(stream.enhance(sound, silence), SizeIs(ready));
    EXPECT_THAT(stream.flush(), SizeIs(1000 - ready));
    EXPECT_THAT(stream.flush(), IsEmpty());
}

TEST(LocalVqeTest, RejectsUnfitLengths) {
    SubtractingNetwork network;
    LocalVqeStream stream(network.model(chunkLength), chunkLength);
    EXPECT_THROW(stream.enhance(ramp(1000), {}), LocalVqeError);
    EXPECT_THROW(LocalVqeStream(network.model(2 * chunkLength), chunkLength), LocalVqeError);
}

TEST(LocalVqeTest, SamplesThatAreNotFiniteCountAsSilence) {
    SubtractingNetwork network;
    const LocalVqeManager enhancer({.chunk = LocalVqeChunk::realtime16ms}, network.model(chunkLength));
    std::vector<float> mic = ramp(1000), played(1000), expected = mic;
    mic[3] = NAN;
    expected[3] = 0;
    played[700] = INFINITY;
    EXPECT_EQ(enhancer.process(mic, played), expected);
}

TEST(LocalVqeTest, AFailureEndsOnlyTheCurrentClip) {
    SubtractingNetwork network;
    LocalVqeStream stream(network.model(chunkLength), chunkLength);
    const std::vector<float> sound = ramp(2 * chunkLength), silence(2 * chunkLength);
    stream.enhance(sound, silence);
    network.failingCall = network.calls + 1; // the next call but one, for the second chunk
    EXPECT_THROW(stream.enhance(sound, silence), LocalVqeError);
    EXPECT_THAT(stream.enhance(sound, silence), SizeIs(2 * chunkLength - delay))
        << "a new clip, whose output lags behind again";

    // A call that is cancelled before its turn changes nothing.
    platform::Task<> task([&] {
        platform::Cancellation::current().cancel();
        stream.flush();
    });
    EXPECT_THROW(task.value(), platform::CancellationError);
    EXPECT_THAT(stream.flush(), SizeIs(delay));
}

} // namespace
