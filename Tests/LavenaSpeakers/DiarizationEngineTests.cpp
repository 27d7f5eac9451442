#include "LavenaSpeakers/DiarizationEngine.h"

#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "Platform/Tasks/Stream.h"

#include <gmock/gmock.h>

#include <atomic>

using namespace lavena;
using platform::Stream;
using platform::Task;
using testing::ElementsAre;

namespace {

std::shared_ptr<const SpeakerAudioSnapshot> silence(int seconds) {
    SpeakerAudioBuffer buffer(seconds);
    buffer.append(std::vector<float>(std::size_t(seconds) * SpeakerAudioBuffer::sampleRate), 0);
    return buffer.snapshot();
}

TEST(DiarizationEngineTests, RunsPassesOneAtATimeDespiteFailures) {
    Stream<int> begun;
    Stream<bool> mayContinue;
    std::atomic<int> running = 0;
    DiarizationEngine engine([&](const auto& audio, auto&) {
        const int seconds = int(audio->duration()); // tells which pass this is
        EXPECT_EQ(++running, 1);
        begun.push(seconds);
        mayContinue.next();
        --running;
        if (seconds == 1) throw platform::Error("first");
        return std::vector<SpeakerTurn>{{0, audio->duration(), 1}};
    });
    using Pass = Task<std::vector<SpeakerTurn>>;
    std::vector<Pass> passes;
    for (int seconds = 1; seconds <= 3; ++seconds) {
        passes.push_back(Pass([&engine, seconds] {
            DiarizationEngine::Cache cache;
            return engine.diarize(silence(seconds), cache);
        }));
        if (seconds == 1) {
            EXPECT_EQ(begun.next(), 1); // the other passes have to wait for the first one
        }
    }
    passes[1].cancel(); // a cancelled caller still gets the result
    for (int pass = 0; pass < 3; ++pass) mayContinue.push(true);
    EXPECT_THROW(passes[0].value(), platform::Error);
    EXPECT_THAT(passes[1].value(), ElementsAre(SpeakerTurn{0, 2, 1}));
    EXPECT_THAT(passes[2].value(), ElementsAre(SpeakerTurn{0, 3, 1}));
}

TEST(DiarizationEngineTests, PassesAreCancelledTogetherWithTheEnginesCreator) {
    const platform::Cancellation program;
    std::unique_ptr<DiarizationEngine> engine;
    Stream<bool> begun;
    {
        const platform::CancellationScope scope(program);
        engine = std::make_unique<DiarizationEngine>([&](const auto&, auto&) -> std::vector<SpeakerTurn> {
            begun.push(true);
            platform::sleepSeconds(600);
            return {};
        });
    }
    const Task<> meeting([&] {
        DiarizationEngine::Cache cache;
        engine->diarize(silence(1), cache);
    });
    begun.next();
    program.cancel();
    EXPECT_THROW(meeting.value(), platform::CancellationError);
}

} // namespace
