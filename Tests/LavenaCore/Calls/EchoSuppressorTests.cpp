#include "LavenaCore/Calls/EchoSuppressor.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;
using testing::IsEmpty;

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
        {"tak tak tak nie", "Tak.", 0.75},
        {"Dziękuję bardzo", "dziekuje BARDZO", 1},
        {"okay", "Okay.", 1},
        {"okay", "ok", 0},
        {"okay then", "okay", 0},
        {"…", "…", 0},
    };
    for (const auto& [text, other, share] : cases)
        EXPECT_DOUBLE_EQ(EchoSuppressor::containment(text, other), share) << text << " in " << other;
}

TEST(EchoSuppressorTests, DropsAnEchoWhicheverSideIsRecognisedFirst) {
    const auto echo = me(10, 12, "we need the report by Friday");
    const auto original = others(9.8, 12.1, "so we need the full report by friday please");

    EchoSuppressor echoFirst;
    EXPECT_THAT(echoFirst.submit(echo, 13), IsEmpty());
    EXPECT_THAT(echoFirst.submit(original, 14), ElementsAre(original));
    EXPECT_EQ(echoFirst.suppressedCount(), 1);
    EXPECT_THAT(echoFirst.release(16), IsEmpty());

    EchoSuppressor originalFirst;
    originalFirst.submit(original, 13);
    EXPECT_THAT(originalFirst.submit(echo, 20), IsEmpty());
    EXPECT_EQ(originalFirst.suppressedCount(), 1);
    EXPECT_THAT(originalFirst.flush(), IsEmpty());
}

TEST(EchoSuppressorTests, KeepsAnAnswerThatFollowsTheEchoAtOnce) {
    const auto question = others(1, 3, "See you on Friday.");
    const auto heard = me(1, 5, "See you on Friday. Can you come on Monday?");
    for (const bool isEchoFirst : {true, false}) {
        EchoSuppressor suppressor;
        suppressor.submit(isEchoFirst ? heard : question, 5);
        suppressor.submit(isEchoFirst ? question : heard, 5);
        const auto answers = suppressor.flush();
        ASSERT_EQ(answers.size(), 1u);
        EXPECT_EQ(answers[0].text, "Can you come on Monday?");
        EXPECT_NEAR(answers[0].start, 3, 0.5);
    }
    EchoSuppressor suppressor;
    suppressor.submit(others(1, 3, "Yes, I think we can do that."), 4);
    const auto answer = me(3.5, 7, "I think so. But we need two more days.");
    suppressor.submit(answer, 8);
    EXPECT_THAT(suppressor.flush(), ElementsAre(answer)) << "said after the others, not with them";
}

TEST(EchoSuppressorTests, HoldsTheUsersWordsForFourSeconds) {
    EchoSuppressor suppressor;
    const auto first = me(10, 12, "we need the report by Friday"), second = me(13, 14, "or on Monday");
    suppressor.submit(first, 12.5);
    suppressor.submit(second, 14.5);
    EXPECT_THAT(suppressor.release(15.9), IsEmpty());
    const auto unrelated = others(14, 15, "let me see");
    EXPECT_THAT(suppressor.submit(unrelated, 16), ElementsAre(unrelated, first));
    EXPECT_THAT(suppressor.flush(), ElementsAre(second));
    // Recognised late: there is nothing left to wait for.
    EXPECT_THAT(suppressor.submit(first, 16), ElementsAre(first));
}

TEST(EchoSuppressorTests, OnlyTheSameTimeProvesAnEcho) {
    const auto mine = me(10, 12, "let me check the numbers");
    for (const auto& [start, suppressed] : {std::pair(15.0, 1), {15.01, 0}}) {
        EchoSuppressor suppressor;
        suppressor.submit(mine, 12);
        suppressor.submit(others(start, start + 3, mine.text), 15.5);
        EXPECT_EQ(suppressor.suppressedCount(), suppressed) << start;
    }
    // Of a long utterance only the words of that time count, where they have times.
    for (const auto& [wordsAt, suppressed] : {std::pair(11.0, 1), {20.0, 0}, {0.0, 1}}) {
        EchoSuppressor suppressor;
        auto speech = others(5, 30, "now let me check the numbers of May");
        if (wordsAt > 0)
            speech.words = {
                {" now", 5, 6}, {" let me check the numbers", wordsAt, wordsAt + 2}, {" of May", 29, 30}};
        suppressor.submit(speech, 31);
        suppressor.submit(mine, 32);
        EXPECT_EQ(suppressor.suppressedCount(), suppressed) << wordsAt;
    }
    // Those who talk without a pause are cut somewhere, maybe here.
    EchoSuppressor suppressor;
    auto before = others(0, 11, "now let me"), after = others(11, 30, "check the numbers");
    before.words = {{" now", 9.5, 10}, {" let", 10, 10.5}, {" me", 10.5, 11}};
    after.words = {{" check", 11, 11.4}, {" the", 11.4, 11.5}, {" numbers", 11.5, 12}};
    suppressor.submit(before, 12);
    suppressor.submit(mine, 13);
    suppressor.submit(after, 31);
    EXPECT_EQ(suppressor.suppressedCount(), 1);

    suppressor = {};
    suppressor.submit(others(10, 12, mine.text), 12);
    suppressor.release(132.1);
    EXPECT_THAT(suppressor.submit(mine, 132.1), ElementsAre(mine)) << "forgotten after two minutes";
}

} // namespace
