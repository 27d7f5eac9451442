#include "LavenaCore/Transcripts/TranscriptFormatter.h"

#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;

namespace {

const test::ScopedTimeZone warsaw("Europe/Warsaw");
const Meeting running{1, "T", {1741939507.9}}; // began on 2025-03-14 at 09:05:07.9 in Warsaw

TEST(TranscriptFormatterTests, FormatsTimestamps) {
    EXPECT_EQ(TranscriptFormatter::timestamp(3725.9), "01:02:05");
    EXPECT_EQ(TranscriptFormatter::timestamp(-4), "00:00:00");
    EXPECT_EQ(TranscriptFormatter::timestamp(360000), "100:00:00");
    EXPECT_EQ(TranscriptFormatter::timestamp(1e300), "00:00:00") << "too large to be converted";
}

TEST(TranscriptFormatterTests, LabelsEachPiece) {
    const Segment segment{42, 1, 69, 80, Speaker::others, "Tak. Nie *wiem*. Hm"};
    const std::vector<TimedWord> words{{" Tak.", 70, 71}, {" Nie *wiem*.", 75, 76}, {" Hm", 90, 91}};
    const std::vector<SpeakerTurn> turns{{.start = 70, .end = 72, .speaker = 2},
                                         {.start = 75, .end = 77, .speaker = 1}};
    constexpr double coveredUntil = 80; // so nobody knows who says "Hm"
    TranscriptFormatter formatter{Language::polish,
                                  {turns, coveredUntil, {{segment.id, words}}, {{1, "Anna"}}}};
    EXPECT_THAT(formatter.lines(segment),
                ElementsAre("[00:01:10] Rozmówca 2: Tak.", "[00:01:15] Anna: Nie *wiem*.",
                            "[00:01:30] Rozmówcy: Hm"));
    formatter.includeIds = true;
    EXPECT_EQ(formatter.text({{41, 1, 0, 1, Speaker::me, "Hej"}, segment}),
              "#41 [00:00:00] Ja: Hej\n#42 [00:01:10] Rozmówca 2: Tak.\n#42 [00:01:15] Anna: Nie *wiem*.\n"
              "#42 [00:01:30] Rozmówcy: Hm");
    EXPECT_EQ(formatter.text({}), "");
    EXPECT_EQ(TranscriptFormatter{Language::english}.label(Speaker::others, 3), "Speaker 3");
}

TEST(TranscriptFormatterTests, WritesTheTranscriptFile) {
    EXPECT_EQ(TranscriptFormatter{Language::polish}.markdown(running, {}),
              "# T\n\n- Start: 2025-03-14T09:05:07\n\n## Transkrypcja\n\n\n");

    Meeting ended = running;
    ended.endedAt = running.startedAt + 3600;
    // id, meeting, start, end
    const std::vector<Segment> segments{{1, 1, 1, 4, Speaker::others, "Hello"},
                                        {2, 1, 5, 6, Speaker::me, "Hi"}};
    const std::vector<SpeakerTurn> turns{{.start = 0, .end = 5, .speaker = 1}};
    constexpr double coveredUntil = 5;
    const TranscriptFormatter formatter{Language::english, {turns, coveredUntil, {}, {{1, "Ann"}}}};
    EXPECT_EQ(formatter.markdown(ended, segments),
              "# T\n\n- Start: 2025-03-14T09:05:07\n- End: 2025-03-14T10:05:07\n\n## Transcript\n\n"
              "- [00:00:01] Ann: Hello\n- [00:00:05] Me: Hi\n\n"
              "## Speakers\n\n"
              "Type a name after =, then save the file. The same name on two numbers merges them into one "
              "person.\n\n"
              "- Speaker 1 = Ann\n"
              "  utterances: 1 · about 3 s · first: \"Hello\"\n");
}

} // namespace
