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

constexpr std::int64_t chunkLength = 4096; ///< samples
constexpr std::int64_t padding = 1600;     ///< samples added before and after speech
/// The network gets the last 64 samples of the previous chunk, followed by the chunk.
constexpr std::int64_t inputLength = 64 + chunkLength;

/// Returns probabilities of speech: high in all chunks except these.
std::vector<float> speechExcept(int chunks, std::vector<int> silentChunks) {
    std::vector<float> probabilities(std::size_t(chunks), 0.9f);
    for (const int silent : silentChunks) probabilities[std::size_t(silent)] = 0.1f;
    return probabilities;
}

/// Returns a detector that reports this probability of speech or, by default, the chunk's last sample.
VadManager scriptedDetector(std::optional<float> fixedProbability = {}) {
    return {
        {},
        scripted::model(
            {{"audio_input", {{1, inputLength}}}, {"hidden_state", {{1, 128}}}, {"cell_state", {{1, 128}}}},
            [=](const scripted::Given& input) -> scripted::Answer {
                const float lastSample = float(input.at("audio_input")[inputLength - 1]);
                const float probability = fixedProbability.value_or(lastSample);
                return {{"vad_output", scripted::Array::ofFloats({1, 1}, {probability})},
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
            const auto& times = *segments[i].array();
            EXPECT_NEAR(found[i].startTime, *times[0].number(), 0.001) << name;
            EXPECT_NEAR(found[i].endTime, *times[1].number(), 0.001) << name;
        }

        // A broken sample at the beginning hardly matters at the end.
        std::vector<float> broken = sound;
        broken[100] = NAN;
        EXPECT_NEAR(detector.process(broken).back().probability, results.back().probability, 0.01) << name;
    }
}

TEST(VadManagerTest, SplitsSpeechAtPauses) {
    constexpr int maxChunks = (14 * 16000 - 2 * padding) / chunkLength; // in 14 s, with padding on both sides
    const struct {
        std::vector<float> probabilities;
        std::int64_t length;
        std::vector<std::pair<int, int>> speech; // the first chunk, and the one after the last
    } cases[] = {
        // Speech of more than 14 s is split, even at a short pause. Without a pause, one chunk is left out.
        {speechExcept(60, {20, 21}), 60 * chunkLength, {{0, 20}, {22, 60}}},
        {speechExcept(60, {}), 60 * chunkLength, {{0, maxChunks}, {maxChunks + 1, 60}}},
        // The recording ends within the last chunk.
        {speechExcept(3, {0, 1}), 2 * chunkLength + 3000, {{2, 3}}},
        {speechExcept(6, {1, 2, 3, 4, 5}), 6 * chunkLength, {{0, 1}}},
        {speechExcept(6, {0, 1, 2, 3, 4, 5}), 6 * chunkLength, {}},
        {speechExcept(6, {}), 0, {}},
    };
    constexpr float threshold = 0.85f;
    for (const auto& [probabilities, length, speech] : cases) {
        std::vector<VadSegment> expected;
        for (const auto& [first, end] : speech)
            expected.push_back({double(std::max<std::int64_t>(first * chunkLength - padding, 0)) / 16000,
                                double(std::min(end * chunkLength + padding, length)) / 16000});
        EXPECT_EQ(VadSegmentation::segments(probabilities, length, threshold, {}), expected)
            << probabilities.size();
    }
    EXPECT_THROW(VadSegmentation::segments(cases[0].probabilities, 1, threshold, {.speechPadding = -1}),
                 VadError);
}

TEST(VadManagerTest, ASilenceThresholdMovesTheSpeechThreshold) {
    const VadSegmentationConfig config{.negativeThreshold = 0.4f, .negativeThresholdOffset = 0.15f};
    EXPECT_FLOAT_EQ(config.effectiveSpeechThreshold(/*detectorThreshold=*/0.85f), 0.4f + 0.15f);
}

TEST(VadManagerTest, ReportsLiveWhenSpeechStartsAndEnds) {
    const VadManager detector = scriptedDetector();
    VadStreamState state;
    std::vector<std::pair<int, VadStreamEvent>> events; // with the number of the chunk
    constexpr int decimalPlaces = 2;                    // of the events' times
    for (int i = 0; i < 12; ++i) {
        const std::vector<float> sound(chunkLength, i < 5 ? 0.9f : 0.1f);
        const VadStreamResult result = detector.processStreamingChunk(sound, state, {}, decimalPlaces);
        state = result.state;
        if (result.event) events.emplace_back(i, *result.event);
    }
    // The end is reported once 0.75 s have passed since the first silent chunk: three chunks later.
    using Kind = VadStreamEvent::Kind;
    constexpr std::int64_t end = 5 * chunkLength + padding;
    EXPECT_THAT(events, ElementsAre(std::pair(0, VadStreamEvent{Kind::speechStart, 0, /*time=*/0.0}),
                                    std::pair(5 + 3, VadStreamEvent{Kind::speechEnd, end, /*time=*/1.38})));
}

TEST(VadManagerTest, PadsAShortChunkWithItsLastSample) {
    const VadManager detector = scriptedDetector();
    const std::vector<float> shortChunk(100, 0.5f);
    EXPECT_FLOAT_EQ(detector.processStreamingChunk(shortChunk, {}).probability, 0.5f);
    EXPECT_THAT(detector.process(std::vector<float>()), IsEmpty());
}

TEST(VadManagerTest, ReportsMissingNetworkOutput) {
    const VadManager detector({}, {{}, [](const platform::MLFeatureProvider&, const auto*, const auto&) {
                                       return scripted::features({});
                                   }});
    // The message begins with that of the outer error, followed by its cause, an error of the same kind.
    EXPECT_THAT(
        [&] { detector.processChunk({}); },
        testing::ThrowsMessage<VadError>("Model processing failed: Model processing failed: No VAD output"));
    EXPECT_THROW(scriptedDetector(/*fixedProbability=*/NAN).processChunk({}), VadError);
}

} // namespace
