#include "VantorAudio/VoiceActivity/VadManager.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"
#include "Tests/VantorAudio/ScriptedModel.h"
#include "VantorAudio/Foundation/AudioConverter.h"
#include "VantorAudio/ModelHub/ModelHub.h"
#include "VantorAudio/ModelHub/ModelNames.h"

#include <gmock/gmock.h>

#include <cmath>

using namespace vantor;
using platform::Path;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

VadSegment samples(std::int64_t start, std::int64_t end) {
    return {double(start) / 16000, double(end) / 16000};
}

/// Returns speech in all windows of 256 ms except these.
std::vector<float> speechExcept(int windows, std::vector<int> silent) {
    std::vector<float> probabilities(std::size_t(windows), 0.9f);
    for (const int window : silent) probabilities[std::size_t(window)] = 0.1f;
    return probabilities;
}

/// Returns a detector whose answer is the loudness of what it hears, times `factor`.
VadManager loudness(float factor = 1) {
    return {
        {},
        scripted::model(
            {{"audio_input", {{1, 4160}}}, {"hidden_state", {{1, 128}}}, {"cell_state", {{1, 128}}}},
            [=](const scripted::Given& input) -> scripted::Answer {
                const float last = float(input.at("audio_input")[4159]) * factor;
                return {{"vad_output", scripted::Array::ofFloats({1, 1}, {last})},
                        {"new_hidden_state", input.at("hidden_state")},
                        {"new_cell_state", input.at("cell_state")}};
            },
            {{"vad_output", {{1, 1}}}, {"new_hidden_state", {{1, 128}}}, {"new_cell_state", {{1, 128}}}})};
}

TEST(VadManagerTest, FindsSpeechInRecordings) {
    const platform::TemporaryFolder folder;
    const Path models = folder / "Models";
    platform::files::createFolder(models);
    platform::files::copy(test::resources() / "vad-mini/silero-vad", models / "silero-vad");
    const VadManager detector({}, folder.path());

    const Path recordings = test::resources() / "vad-mini/recordings";
    const auto expected = platform::Json::parse(platform::files::read(recordings / "expected.json"));
    for (const auto& [name, recording] : *expected.object()) {
        const std::vector<float> sound = AudioConverter().resampleAudioFile(recordings / name);
        const std::vector<VadResult> results = detector.process(sound);
        const auto& probabilities = *recording.find("probabilities")->array();
        ASSERT_EQ(results.size(), probabilities.size()) << name;
        for (std::size_t i = 0; i < results.size(); ++i)
            EXPECT_NEAR(results[i].probability, *probabilities[i].number(), 1e-4) << name << " " << i;

        const auto& segments = *recording.find("segments")->array();
        const auto found = detector.segmentSpeech(results, std::ssize(sound));
        ASSERT_EQ(found.size(), segments.size()) << name;
        for (std::size_t i = 0; i < found.size(); ++i) {
            EXPECT_NEAR(found[i].startTime, *(*segments[i].array())[0].number(), 0.001) << name;
            EXPECT_NEAR(found[i].endTime, *(*segments[i].array())[1].number(), 0.001) << name;
        }

        std::vector<float> broken = sound;
        broken[100] = NAN;
        EXPECT_NEAR(detector.process(broken).back().probability, results.back().probability, 0.01) << name;
    }
}

TEST(VadManagerTest, SplitsSpeechAtPauses) {
    const struct {
        std::vector<float> probabilities;
        std::int64_t length;
        std::vector<VadSegment> expected;
    } cases[] = {
        {speechExcept(60, {20, 21}), 245'760, {samples(0, 83'520), samples(88'512, 245'760)}},
        {speechExcept(60, {}), 245'760, {samples(0, 218'688), samples(219'584, 245'760)}},
        {speechExcept(11, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}), 45'000, {samples(39'360, 45'000)}},
        {speechExcept(6, {1, 2, 3, 4, 5}), 24'576, {samples(0, 5'696)}},
        {speechExcept(6, {0, 1, 2, 3, 4, 5}), 24'576, {}},
        {speechExcept(6, {}), 0, {}},
    };
    for (const auto& [probabilities, length, expected] : cases)
        EXPECT_EQ(VadSegmentation::segments(probabilities, length, 0.85f, {}), expected)
            << probabilities.size();
    EXPECT_FLOAT_EQ(VadSegmentationConfig{.negativeThreshold = 0.4f}.speechThreshold(0.85f), 0.55f);
    EXPECT_THROW(VadSegmentation::segments(cases[0].probabilities, 1, 0.85f, {.speechPadding = -1}),
                 VadError);
}

TEST(VadManagerTest, ReportsLiveWhenSpeechStartsAndEnds) {
    const VadManager detector = loudness();
    VadStreamState state;
    std::vector<std::pair<int, VadStreamEvent>> events;
    for (int chunk = 0; chunk < 12; ++chunk) {
        const std::vector<float> sound(4096, chunk < 5 ? 0.9f : 0.1f);
        const VadStreamResult result = detector.processStreamingChunk(sound, state, {}, 2);
        state = result.state;
        if (result.event) events.emplace_back(chunk, *result.event);
    }
    using Kind = VadStreamEvent::Kind;
    EXPECT_THAT(events, ElementsAre(std::pair(0, VadStreamEvent{Kind::speechStart, 0, 0.0}),
                                    std::pair(8, VadStreamEvent{Kind::speechEnd, 22'080, 1.38})));
    // A short chunk is padded with its last sample, but only its own length counts.
    EXPECT_FLOAT_EQ(detector.processStreamingChunk(std::vector<float>(100, 0.5f), state).probability, 0.5f);
    EXPECT_THAT(detector.process(std::vector<float>()), IsEmpty());
}

TEST(VadManagerTest, ReportsMissingNetworkOutput) {
    const VadManager detector({}, {{}, [](const platform::MLFeatureProvider&, const auto*, const auto&) {
                                       return scripted::features({});
                                   }});
    EXPECT_THAT(
        [&] { detector.processChunk({}); },
        testing::ThrowsMessage<VadError>("Model processing failed: Model processing failed: No VAD output"));
    EXPECT_THROW(loudness(NAN).processChunk({}), VadError);
}

} // namespace
