#include "LavenaSpeakers/SpeakerDiarizer.h"

#include "LavenaAudio/AudioFileReader.h"
#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "Platform/System/Files.h"
#include "Tests/Support/Resources.h"

#include <gtest/gtest.h>

#include <set>
#include <sstream>

using namespace lavena;

namespace {

const platform::Path voices = test::resources() / "voices-mini";

std::vector<SpeakerTurn> readTurns(const platform::Path& file) {
    std::istringstream text(platform::files::read(file));
    std::vector<LabelledSegment> segments;
    for (LabelledSegment segment; text >> segment.start >> segment.end >> segment.label;)
        segments.push_back(segment);
    constexpr double mergeGap = 0.05; // as in SpeakerDiarizer
    return SpeakerTurns::numbered(segments, mergeGap);
}

std::size_t speakers(const std::vector<SpeakerTurn>& turns) {
    std::set<int> numbers;
    for (const SpeakerTurn& turn : turns) numbers.insert(turn.speaker);
    return numbers.size();
}

/// A meeting of three people, with the small networks.
TEST(SlowSpeakerDiarizerTests, FindsTheSameTurnsWhetherOrNotTheMeetingIsOver) {
    const std::vector<float> samples = AudioFileReader::samples(voices / "meetings" / "meeting2.flac");
    SpeakerDiarizer diarizer({}, {}, voices);
    diarizer.prepare();

    // In two passes, as the meeting grows.
    SpeakerAudioBuffer buffer(60);
    const std::size_t middle = samples.size() / 2;
    std::shared_ptr<const vantor::PreparedDiarization> cache;
    buffer.append(std::span(samples).first(middle), 0);
    EXPECT_FALSE(diarizer.diarize(buffer.snapshot(), &cache).empty());
    buffer.append(std::span(samples).subspan(middle), std::int64_t(middle));

    const auto expected = readTurns(voices / "meetings" / "meeting2-found.txt");
    for (const auto& found : {diarizer.diarize(samples), diarizer.diarize(buffer.snapshot(), &cache)}) {
        ASSERT_EQ(found.size(), expected.size());
        for (std::size_t i = 0; i < found.size(); ++i) {
            constexpr double frameSeconds = 10.0 / 589; // the network divides ten seconds into 589 frames
            EXPECT_NEAR(found[i].start, expected[i].start, 2 * frameSeconds);
            EXPECT_NEAR(found[i].end, expected[i].end, 2 * frameSeconds);
            EXPECT_EQ(found[i].speaker, expected[i].speaker);
        }
    }

    SpeakerDiarizer two(2, {}, voices);
    two.prepare();
    EXPECT_EQ(speakers(two.diarize(samples)), 2u);
    SpeakerDiarizer lenient({}, 2.0, voices); // takes everybody for the same speaker
    lenient.prepare();
    EXPECT_EQ(speakers(lenient.diarize(samples)), 1u);
}

TEST(SpeakerDiarizerTests, FindsNoTurnsInSilence) {
    SpeakerDiarizer diarizer({}, {}, voices);
    diarizer.prepare();
    for (const std::size_t samples : {0, 64'000})
        EXPECT_TRUE(diarizer.diarize(std::vector<float>(samples)).empty());
}

} // namespace
