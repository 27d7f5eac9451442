#include "LavenaCore/Calls/EchoSuppressor.h"
#include "LavenaCore/Calls/SpeechSegmenter.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

namespace {

TranscribedUtterance me(double start, double end, std::string text) {
    return {Speaker::me, start, end, std::move(text), {}};
}
TranscribedUtterance others(double start, double end, std::string text) {
    return {Speaker::others, start, end, std::move(text), {}};
}

TEST(EchoSuppressorTests, ContainmentCountsFoldedWords) {
    const struct {
        const char *text, *other;
        double share;
    } cases[] = {
        {"we need the report by Friday", "so we need the full report by friday please", 1},
        {"one two three four five", "three, two: one!", 0.6},
        {"tak tak tak nie", "Tak.", 0.75}, // a repeated word counts each time
        {"Dziękuję bardzo", "dziekuje BARDZO", 1},
        {"okay", "Okay.", 1},
        {"okay", "ok", 0},
        {"okay then", "okay", 0}, // in a text of only two words, a single common one proves nothing
        {"…", "…", 0},
    };
    for (const auto& [text, other, share] : cases)
        EXPECT_DOUBLE_EQ(EchoSuppressor::containment(text, other), share) << text << " in " << other;
}

TEST(EchoSuppressorTests, DropsAnEchoWhicheverSideIsRecognisedFirst) {
    const auto echo = me(10, 12, "we need the report by Friday");
    const auto original = others(9.8, 12.1, "so we need the full report by friday please");

    EchoSuppressor echoFirst;
    EXPECT_THAT(echoFirst.submit(echo, /*now=*/13), IsEmpty());
    EXPECT_THAT(echoFirst.submit(original, 14), ElementsAre(original));
    EXPECT_EQ(echoFirst.suppressedCount(), 1);
    EXPECT_THAT(echoFirst.release(16), IsEmpty());

    EchoSuppressor originalFirst;
    originalFirst.submit(original, 13);
    EXPECT_THAT(originalFirst.submit(echo, 20), IsEmpty());
    EXPECT_EQ(originalFirst.suppressedCount(), 1);
    EXPECT_THAT(originalFirst.flush(), IsEmpty());
}

TEST(EchoSuppressorTests, KeepsWhatIsSaidBetweenTheOthersSentences) {
    // The user may repeat up to 40 % of the words of this long speech by chance. More count as an echo.
    const char* const speech =
        "We look at the budget first. Then Anna, who sits far away, says yes, but not before "
        "Tuesday. Marek has the list.";
    const struct {
        const char* othersSaid;
        const char* heard; ///< by the microphone
        std::vector<std::string> kept;
    } cases[] = {
        {"See you on Friday.", "See you on Friday. Can you come on Monday?", {"Can you come on Monday?"}},
        {"Three o'clock. Is that fine?", "When? Three o'clock. That's fine? It is.", {"When?", "It is."}},
        {"Never again.", "Never again. Never again.", {"Never again."}},
        {"We meet on Friday at nine. Is that fine for you?",
         "We meet on Friday at nine. Sorry, I can't.",
         {"Sorry, I can't."}},
        {"Dr. Smith isn't here yet.", "Dr. Smith isn't hear yet. No?", {"No?"}},
        {"Thank you all. See you on the 3. May.", "Sank you all. See you on the 3. May.", {}},
        {"你好。明天几点开会？", "你好。明天几点开灰？我是安娜。", {"我是安娜。"}}, // one character misheard
        {"Yes, your picture is frozen.", "Yes. I can hear you.", {"Yes. I can hear you."}},
        {speech, "Yes. Tuesday?", {"Yes. Tuesday?"}},
        {speech, "We look at the budget first. Marek has the list.", {}},
        {speech, "We look at the budget first. I can't.", {"We look at the budget first. I can't."}},
    };
    for (const auto& [othersSaid, heard, kept] : cases)
        for (const bool isEchoFirst : {true, false}) {
            EchoSuppressor suppressor;
            const auto original = others(1, 5, othersSaid), echo = me(1, 6, heard);
            suppressor.submit(isEchoFirst ? echo : original, /*now=*/6);
            suppressor.submit(isEchoFirst ? original : echo, 6);
            std::vector<std::string> texts;
            for (const auto& part : suppressor.flush()) texts.push_back(part.text);
            EXPECT_EQ(texts, kept) << heard;
            EXPECT_EQ(suppressor.suppressedCount(), kept.empty() ? 1 : 0) << heard;
        }

    // If the echo is in the middle, two parts are left.
    EchoSuppressor suppressor;
    suppressor.submit(me(0, 8.7, "See you on Friday. When? I can come at nine."), 9);
    suppressor.submit(others(2.5, 5, "When?"), 9);
    const auto parts = suppressor.flush();
    ASSERT_EQ(parts.size(), 2u);
    EXPECT_NEAR(parts[0].end, 3.5, 0.5);
    EXPECT_NEAR(parts[1].start, 4.5, 0.5);
    const double silenceAtEnd = SpeechSegmenter::Config().silenceToClose;
    EXPECT_NEAR(parts[1].end, 8.7 - silenceAtEnd, 0.1);

    // With headphones, the microphone doesn't hear the question, and "right" isn't its echo.
    suppressor = {};
    const auto answer = me(12.3, 15, "Right. I'll tell Anna.");
    TranscribedUtterance question = others(9.8, 12.7, "We meet on Friday, right?");
    question.words = {{" We meet on Friday,", 10, 11.6}, {" right?", 11.6, 12}};
    suppressor.submit(question, /*now=*/13);
    suppressor.submit(answer, 15);
    EXPECT_THAT(suppressor.flush(), ElementsAre(answer));

    // A language without blanks between words
    suppressor = {};
    question = others(1, 4.1, "你好。你是谁？");
    question.words = {
        {"你", 1.2, 1.4}, {"好。", 1.4, 1.7}, {"你", 2.2, 2.5}, {"是", 2.5, 2.8}, {"谁？", 2.8, 3.4}};
    suppressor.submit(question, 4);
    suppressor.submit(me(1.1, 4.2, question.text), 4);
    EXPECT_EQ(suppressor.suppressedCount(), 1);

    // In a noisy room, the segmenter finds no pauses. So a single utterance has two echoes and the user's own
    // words.
    suppressor.submit(
        {Speaker::others, 10.8, 13.2, "用Word。", {{"用", 11, 11.3}, {"W", 11.3, 11.5}, {"ord。", 11.5, 12}}},
        /*now=*/14);
    suppressor.submit(
        {Speaker::others, 20.8, 23, "PDF也好。", {{"PDF", 21, 21.6}, {"也", 21.6, 21.8}, {"好。", 21.8, 22}}},
        /*now=*/23);
    TranscribedUtterance heard = me(10.9, 30, "用Word。PDF也好。我是安娜。");
    heard.words = {{"用", 11.1, 11.4}, {"W", 11.4, 11.6},    {"ord。", 11.6, 12.1}, {"PDF", 21.1, 21.7},
                   {"也", 21.7, 21.9}, {"好。", 21.9, 22.1}, {"我", 26, 26.2},      {"是", 26.2, 26.4},
                   {"安", 26.4, 26.6}, {"娜。", 26.6, 27}};
    suppressor.submit(heard, /*now=*/30);
    const auto kept = suppressor.flush();
    ASSERT_THAT(kept, SizeIs(1));
    EXPECT_EQ(kept[0].text, "我是安娜。");
    EXPECT_EQ(kept[0].start, 26);

    // The same room, with nothing but two echoes in the utterance
    suppressor = {};
    suppressor.submit({Speaker::others, 0.8, 2.7, "Until Friday.", {{" Until Friday.", 1, 2}}}, 3);
    suppressor.submit({Speaker::others, 12.8, 14.7, "Bring the list.", {{" Bring the list.", 13, 14}}}, 15);
    heard = me(0.9, 21, "Until Friday. Bring the list.");
    heard.words = {{" Until Friday.", 1.1, 2.1}, {" Bring", 12.6, 13.4}, {" the list.", 13.4, 14.1}};
    suppressor.submit(heard, 21);
    EXPECT_EQ(suppressor.suppressedCount(), 1);

    // The same room again: an answer stays, even if it repeats words of the question.
    suppressor.submit({Speaker::others, 30, 32, "Is the report ready?", {{" Is the report ready?", 30, 31}}},
                      32);
    heard = me(30.1, 50, "Is the report ready? The report is ready.");
    heard.words = {{" Is the report ready?", 30.1, 31.1}}; // the last words may have no times
    suppressor.submit(heard, 50);
    heard = me(30.1, 50, "Yes, the report is ready.");
    heard.words = {{" Yes,", 31.1, 31.4}, {" the report is ready.", 31.4, 32.4}};
    suppressor.submit(heard, 50);
    std::vector<std::string> texts;
    for (const auto& part : suppressor.flush()) texts.push_back(part.text);
    EXPECT_THAT(texts, ElementsAre("The report is ready.", "Yes, the report is ready."));
}

TEST(EchoSuppressorTests, HoldsTheUsersWordsUntilFourSecondsAfterTheirEnd) {
    EchoSuppressor suppressor;
    const auto first = me(10, 12, "we need the report by Friday"), second = me(13, 14, "or on Monday");
    suppressor.submit(first, /*now=*/12.5);
    suppressor.submit(second, 14.5);
    EXPECT_THAT(suppressor.release(15.9), IsEmpty());
    const auto unrelated = others(14, 15, "let me see");
    EXPECT_THAT(suppressor.submit(unrelated, 16), ElementsAre(unrelated, first));
    EXPECT_THAT(suppressor.flush(), ElementsAre(second));
    // Recognised late, so there is nothing left to wait for.
    EXPECT_THAT(suppressor.submit(first, 16), ElementsAre(first));
}

TEST(EchoSuppressorTests, OnlyTheSameTimeProvesAnEcho) {
    const auto mine = me(10, 12, "let me check the numbers");
    // If the times of the words aren't known, the utterances may be up to 3 s apart.
    const double latestStart = mine.end + EchoSuppressor().window;
    for (const auto& [start, suppressed] : {std::pair(latestStart, 1), {latestStart + 0.01, 0}}) {
        EchoSuppressor suppressor;
        suppressor.submit(mine, /*now=*/12);
        suppressor.submit(others(start, start + 3, mine.text), /*now=*/15.5); // at 16, `mine` is released
        EXPECT_EQ(suppressor.suppressedCount(), suppressed) << start;
    }
    // Of a long utterance only the words spoken at that time count, if their times are known. Words from 7.4
    // to 9.4 are too early: `mine` begins at 10, and an echo is at most 0.5 s late.
    constexpr double unknown = 0;
    for (const auto& [wordsAt, suppressed] : {std::pair(11.0, 1), {7.4, 0}, {20.0, 0}, {unknown, 1}}) {
        EchoSuppressor suppressor;
        auto speech = others(5, 30, "now let me check the numbers of May");
        if (wordsAt != unknown)
            speech.words = {
                {" now", 5, 6}, {" let me check the numbers", wordsAt, wordsAt + 2}, {" of May", 29, 30}};
        suppressor.submit(speech, /*now=*/31);
        suppressor.submit(mine, 32);
        EXPECT_EQ(suppressor.suppressedCount(), suppressed) << wordsAt;
    }
    // Speech without pauses has to be cut somewhere, perhaps in the middle of the echo.
    EchoSuppressor suppressor;
    auto before = others(0, 11, "now let me"), after = others(11, 30, "check the numbers");
    before.words = {{" now", 9.5, 10}, {" let", 10, 10.5}, {" me", 10.5, 11}};
    after.words = {{" check", 11, 11.4}, {" the", 11.4, 11.5}, {" numbers", 11.5, 12}};
    suppressor.submit(before, /*now=*/12);
    suppressor.submit(mine, 13);
    suppressor.submit(after, 31);
    EXPECT_EQ(suppressor.suppressedCount(), 1);

    suppressor = {};
    suppressor.submit(others(10, 12, mine.text), 12);
    suppressor.release(132.1);
    EXPECT_THAT(suppressor.submit(mine, 132.1), ElementsAre(mine)) << "forgotten after two minutes";
}

} // namespace
