#include "LavenaCore/Speakers/MeetingSpeakers.h"

#include <gmock/gmock.h>

using namespace lavena;
using Piece = MeetingSpeakers::Piece;
using testing::ElementsAre;

namespace {

const std::vector<TimedWord> greeting{
    {" Hej", .1, .5}, {" ty", 1.8, 2.1}, {" tam", 2.1, 2.6}, {" potem", 4.2, 4.8}};
const Segment utterance{
    .id = 5, .meetingId = 1, .start = 0, .end = 5, .speaker = Speaker::others, .text = "Hej ty  tam potem"};

TEST(MeetingSpeakersTests, SplitsAnUtteranceBetweenSpeakers) {
    constexpr double coveredUntil = 4;
    const std::vector<SpeakerTurn> turns{{.start = 2, .end = 4, .speaker = 2},
                                         {.start = 0, .end = 2, .speaker = 1}};
    const MeetingSpeakers speakers(turns, coveredUntil, {{utterance.id, greeting}}, {});
    EXPECT_THAT(speakers.pieces(utterance),
                ElementsAre(Piece{0.1, 2.1, 1, "Hej ty"}, Piece{2.1, 2.6, 2, "tam"},
                            Piece{4.2, 4.8, std::nullopt, "potem"}));
    Segment mine = utterance;
    mine.speaker = Speaker::me;
    EXPECT_THAT(speakers.pieces(mine), ElementsAre(Piece{0, 5, std::nullopt, utterance.text}));
    const MeetingSpeakers unknown({}, coveredUntil, {{utterance.id, greeting}}, {});
    EXPECT_THAT(unknown.pieces(utterance), ElementsAre(Piece{0, 5, std::nullopt, utterance.text}));
}

TEST(MeetingSpeakersTests, DoesNotSplitUtterancesWithoutWordTimes) {
    constexpr double coveredUntil = 2.5; // after this, nobody knows who speaks, whatever the turns say
    const std::vector<SpeakerTurn> turns{{.start = 0, .end = 1, .speaker = 1},
                                         {.start = 1, .end = 9, .speaker = 2}};
    const MeetingSpeakers speakers(turns, coveredUntil, {{5, {{" Inny", 0, 1}}}}, {});
    for (const std::int64_t id : {5, 6}) { // segment 5 has the words of another text, and segment 6 has none
        Segment segment = utterance;
        segment.id = id;
        EXPECT_THAT(speakers.pieces(segment), ElementsAre(Piece{0, 5, 2, utterance.text}));
        segment.end = 1.5; // 1 s of speaker 1, 0.5 s of speaker 2
        EXPECT_THAT(speakers.pieces(segment), ElementsAre(Piece{0, 1.5, 1, utterance.text}));
        segment.start = coveredUntil;
        segment.end = 4;
        EXPECT_THAT(speakers.pieces(segment), ElementsAre(Piece{2.5, 4, std::nullopt, utterance.text}));
    }
}

TEST(MeetingSpeakersTests, WordsBetweenTurnsGoToTheNearest) {
    const auto speakersOf = [](std::vector<TimedWord> words) {
        Segment segment{1, 1, 0, 50, Speaker::others, ""};
        for (const TimedWord& word : words) segment.text += word.text;
        std::vector<std::pair<std::string, std::optional<int>>> result;
        const MeetingSpeakers speakers({{10, 12, 1}, {20, 22, 2}}, /*coveredUntil=*/40, {{1, words}}, {});
        for (const Piece& piece : speakers.pieces(segment)) result.emplace_back(piece.text, piece.speaker);
        return result;
    };
    using Found = std::pair<std::string, std::optional<int>>;
    EXPECT_THAT(speakersOf({{" a", 1, 2},
                            {" b", 11, 11},
                            {" c", 15, 16},
                            {" d", 19.6, 19.8},
                            {" e", 30, 31},
                            {" f", 40, 41}}),
                ElementsAre(Found{"a b c", 1}, Found{"d e", 2}, Found{"f", std::nullopt}));
    // Only blanks: the utterance stays whole.
    EXPECT_THAT(speakersOf({{" ", 11, 12}}), ElementsAre(Found{" ", std::nullopt}));
}

TEST(MeetingSpeakersTests, ConsidersOnlyTheLastSixteenTurns) {
    std::vector<SpeakerTurn> turns{{0, 100, 1}};
    for (int second = 1; second <= 16; ++second) turns.push_back({second + 0.0, second + 0.1, 2});
    const Segment segment{1, 1, 50, 51, Speaker::others, "x"};
    constexpr double coveredUntil = 100;
    EXPECT_EQ(MeetingSpeakers(turns, coveredUntil, {}, {}).pieces(segment).front().speaker, std::nullopt);
    EXPECT_EQ(SpeakerTurns::speaker(50, 51, turns), 1) << "this function considers all turns";
    turns.pop_back();
    EXPECT_EQ(MeetingSpeakers(turns, coveredUntil, {}, {}).pieces(segment).front().speaker, 1);
}

TEST(MeetingSpeakersTests, ListsRowsAndSummarisesSpeakers) {
    const MeetingSpeakers speakers({{0, 10, 2}, {10, 20, 1}}, /*coveredUntil=*/20, /*words=*/{{5, greeting}},
                                   /*names=*/{{9, "Nobody"}});
    const std::vector<Segment> segments{
        // id, meeting, start, end
        {7, 1, 6, 9, Speaker::others, "later"},
        {8, 1, 12, 11, Speaker::others, "backwards"},
        {6, 1, 2, 4, Speaker::others, "first"},
        {9, 1, 0, 4, Speaker::me, "mine"},
    };
    const auto rows = speakers.rows(segments);
    ASSERT_EQ(rows.size(), 4u);
    EXPECT_EQ(rows[0], (MeetingSpeakers::Row{{.segment = 7, .piece = 0}, segments[0], {6, 9, 2, "later"}}));
    const MeetingSpeakers::Summary expected{.speaker = 2, .pieces = 2, .seconds = 5, .first = "first"};
    EXPECT_THAT(speakers.summaries(segments), ElementsAre(expected))
        << "a segment that ends before it starts has no speaker";
}

} // namespace
