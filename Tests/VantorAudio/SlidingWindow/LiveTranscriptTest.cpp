#include "VantorAudio/SlidingWindow/LiveTranscript.h"

#include <gtest/gtest.h>

using namespace vantor;

namespace {

RescoringResult replacement(const std::string& from, const std::string& to, bool isAccepted = true) {
    return {.originalWord = from, .replacementWord = to, .shouldReplace = isAccepted};
}

} // namespace

TEST(LiveTranscript, RetractsTextThatTheNextWindowRepeats) {
    struct Case {
        LiveTranscript shown; ///< the confirmed text and the rest
        std::string repeated;
        std::string confirmed, unconfirmed; ///< what remains
    };
    for (const Case& c : {Case{{"so", "we like it"}, "it", "so", "we like"},
                          {{"so", "it"}, "it", "so", ""},
                          {{"so it", ""}, "it", "so", ""},
                          {{"so we like", "it"}, "like it", "so we", ""},
                          {{"so", "rabbit"}, "it", "so", "rabbit"}, // only a part of a word
                          {{"", "今日は晴れ", /*separator=*/""}, "晴れ", "", "今日は"}}) {
        LiveTranscript transcript = c.shown;
        transcript.retract(c.repeated, /*corrections=*/{});
        EXPECT_EQ(transcript.confirmed, c.confirmed) << c.repeated;
        EXPECT_EQ(transcript.unconfirmed, c.unconfirmed) << c.repeated;
    }
}

TEST(LiveTranscript, RetractsWordsThatTheVocabularyHasCorrected) {
    // The window has heard "cuda" or "coo" at its end, but "CUDA" is shown.
    const LiveTranscript::Corrections knownReplacement{.replacements = {replacement("cuda", "CUDA")}},
        knownLastWord{.lastWord = "CUDA"};
    for (const auto& [heard, corrections] : {std::pair("cuda", knownReplacement), {"coo", knownLastWord}}) {
        LiveTranscript transcript{.confirmed = "", .unconfirmed = "we like CUDA"};
        transcript.retract(heard, corrections);
        EXPECT_EQ(transcript.confirmed, "");
        EXPECT_EQ(transcript.unconfirmed, "we like");
    }
}

TEST(LiveTranscript, JoinsWordsSplitBetweenWindows) {
    EXPECT_EQ(joiningMidWordStart("our tran", "scription, then", /*rawWindowText=*/"scription, then",
                                  /*previousRawWord=*/"tran"),
              (MidWordJoin{"our transcription,", "then"}));
    EXPECT_EQ(joiningMidWordStart("yes", "", /*rawWindowText=*/"", /*previousRawWord=*/"yes"),
              (MidWordJoin{"yes", ""}));
}

TEST(LiveTranscript, OnlyAddsPunctuationToACorrectedWord) {
    // The windows have heard "krako" and "wie,". From the first part, the vocabulary has made the whole word.
    EXPECT_EQ(joiningMidWordStart("visit Kraków", "wie, then", /*rawWindowText=*/"wie, then",
                                  /*previousRawWord=*/"krako"),
              (MidWordJoin{"visit Kraków,", "then"}));
    EXPECT_EQ(joiningMidWordStart("yes", "  . And", /*rawWindowText=*/". And", /*previousRawWord=*/"no"),
              (MidWordJoin{"yes.", "And"}));
    // Here, it has also made a word of the second part.
    EXPECT_EQ(joiningMidWordStart("visit Kraków", "Wien then", /*rawWindowText=*/"wie then",
                                  /*previousRawWord=*/"krako"),
              (MidWordJoin{"visit Kraków", "Wien then"}));
}

TEST(LiveTranscript, AppliesTheVocabularysSpelling) {
    const std::vector cuda{replacement("cuda", "CUDA")};
    // A replacement is made only in the last place with its word. "cuda," with a comma is another word.
    EXPECT_EQ(renderingReplacements("cuda or cuda daily", cuda), "cuda or CUDA daily");
    EXPECT_EQ(renderingReplacements("cuda or cuda,  daily", cuda), "CUDA or cuda, daily");
    EXPECT_EQ(renderingReplacements("new jork city", std::vector{replacement("new jork", "New York")}),
              "New York city");
    EXPECT_EQ(renderingReplacements("a  b", std::vector{replacement("a", "x", /*isAccepted=*/false)}), "a b");
}

TEST(LiveTranscript, FindsTheLastWordAsItIsShown) {
    const std::vector corrected{replacement("World", "Wörld")};
    EXPECT_EQ(renderedLastWord("hello world.", "hello Wörld.", corrected), "Wörld")
        << "the full stop doesn't belong to the replacement";
    EXPECT_EQ(renderedLastWord("hello world.", "hello world.", /*replacements=*/{}), "world.");
    EXPECT_EQ(renderedLastWord(" ", "", /*replacements=*/{}), std::nullopt);
}
