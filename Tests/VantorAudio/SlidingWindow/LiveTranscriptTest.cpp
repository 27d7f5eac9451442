#include "VantorAudio/SlidingWindow/LiveTranscript.h"

#include <gtest/gtest.h>

using namespace vantor;

namespace {

RescoringResult replacement(const std::string& from, const std::string& to, bool made = true) {
    return {.originalWord = from, .replacementWord = to, .shouldReplace = made};
}

} // namespace

TEST(LiveTranscript, RetractsTextThatTheNextWindowRepeats) {
    struct Case {
        LiveTranscript shown;
        std::string dropped;
        LiveTranscript::Rendering last;
        std::string confirmed, unconfirmed;
    };
    const LiveTranscript::Rendering asHeard;
    for (const Case& c : {Case{{"so", "we like it"}, "it", asHeard, "so", "we like"},
                          {{"so", "it"}, "it", asHeard, "so", ""},
                          {{"so it", ""}, "it", asHeard, "so", ""},
                          {{"so we like", "it"}, "like it", asHeard, "so we", ""},
                          {{"so", "rabbit"}, "it", asHeard, "so", "rabbit"}, // a part of a word
                          {{"", "we like CUDA"}, "cuda", {{}, {replacement("cuda", "CUDA")}}, "", "we like"},
                          {{"", "we like CUDA"}, "coo", {"CUDA", {}}, "", "we like"},
                          {{"", "今日は晴れ", ""}, "晴れ", asHeard, "", "今日は"}}) {
        LiveTranscript transcript = c.shown;
        transcript.retract(c.dropped, c.last);
        EXPECT_EQ(transcript.confirmed, c.confirmed) << c.dropped;
        EXPECT_EQ(transcript.unconfirmed, c.unconfirmed) << c.dropped;
    }
}

TEST(LiveTranscript, JoinsWordsSplitBetweenWindows) {
    struct Case {
        const char *previous, *text, *raw, *previousRaw;
        MidWordJoin join;
    };
    for (const Case& c : {Case{"we talked about transcri",
                               "ption, then left",
                               "ption, then left",
                               "transcri",
                               {"we talked about transcription,", "then left"}},
                          // The vocabulary has completed the word already.
                          {"visit Kraków", "wie, then", "wie, then", "krako", {"visit Kraków,", "then"}},
                          {"visit Kraków", "Wien then", "wie then", "krako", {"visit Kraków", "Wien then"}},
                          {"yes", "  . And", ". And", "no", {"yes.", "And"}},
                          {"yes", "", "", "yes", {"yes", ""}}})
        EXPECT_EQ(joiningMidWordStart(c.previous, c.text, c.raw, c.previousRaw), c.join) << c.previous;
}

TEST(LiveTranscript, AppliesTheVocabularysSpelling) {
    const std::vector cuda{replacement("cuda", "CUDA")};
    EXPECT_EQ(renderingReplacements("cuda or cuda,  daily", cuda), "CUDA or cuda, daily");
    EXPECT_EQ(renderingReplacements("cuda or cuda daily", cuda), "cuda or CUDA daily");
    EXPECT_EQ(renderingReplacements("new jork city", std::vector{replacement("new jork", "New York")}),
              "New York city");
    EXPECT_EQ(renderingReplacements("a  b", std::vector{replacement("a", "x", false)}), "a b");
    EXPECT_EQ(renderedLastWord("hello world.", "hello Wörld.", std::vector{replacement("World", "Wörld")}),
              "Wörld");
    EXPECT_EQ(renderedLastWord("hello world.", "hello world.", {}), "world.");
    EXPECT_EQ(renderedLastWord(" ", "", {}), std::nullopt);
}
