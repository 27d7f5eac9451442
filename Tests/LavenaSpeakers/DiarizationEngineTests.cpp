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

std::shared_ptr<const SpeakerAudioSnapshot> seconds(int length) {
    SpeakerAudioBuffer buffer(length);
    buffer.append(std::vector<float>(std::size_t(length) * SpeakerAudioBuffer::sampleRate), 0);
    return buffer.snapshot();
}

TEST(DiarizationEngineTests, RunsPassesOneAtATimeDespiteFailures) {
    Stream<int> begun;
    Stream<bool> mayContinue;
    std::atomic<int> running = 0;
    DiarizationEngine engine([&](const auto& audio, auto&) {
        const int length = int(audio->duration());
        EXPECT_EQ(++running, 1);
        begun.push(length);
        mayContinue.next();
        --running;
        if (length == 1) throw platform::Error("first");
        return std::vector<SpeakerTurn>{{0, audio->duration(), 1}};
    });
    using Pass = Task<std::vector<SpeakerTurn>>;
    std::vector<Pass> passes;
    for (int length = 1; length <= 3; ++length) {
        passes.push_back(Pass([&engine, length] {
            DiarizationEngine::Cache cache;
            return engine.diarize(seconds(length), cache);
        }));
        if (length == 1) {
            EXPECT_EQ(begun.next(), 1); // the others queue behind it
        }
    }
    passes[1].cancel(); // a cancelled caller still gets its turns
    for (int pass = 0; pass < 3; ++pass) mayContinue.push(true);
    EXPECT_THROW(passes[0].value(), platform::Error);
    EXPECT_THAT(passes[1].value(), ElementsAre(SpeakerTurn{0, 2, 1}));
    EXPECT_THAT(passes[2].value(), ElementsAre(SpeakerTurn{0, 3, 1}));
}

TEST(DiarizationEngineTests, CancelsPassesWithTheTaskThatCreatedIt) {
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
        engine->diarize(seconds(1), cache);
    });
    begun.next();
    program.cancel();
    EXPECT_THROW(meeting.value(), platform::CancellationError);
}

} // namespace
