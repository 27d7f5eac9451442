#include "LavenaCore/Assistant/ChatSession.h"
#include "LavenaCore/Assistant/QuickAction.h"

#include <gmock/gmock.h>

using namespace lavena;

namespace {

JSONValue textBlock(const char* text) { return JSONValue::object({{"type", "text"}, {"text", text}}); }

/// Returns the texts of a message's blocks.
std::vector<std::string> textsOf(const JSONValue& message) {
    std::vector<std::string> texts;
    for (const JSONValue& block : *message.find("content")->arrayValue())
        texts.push_back(*block.findText("text"));
    return texts;
}

const std::vector<Segment> segments{
    // id, meeting, start, end
    {6, 1, 12, 20, Speaker::others, "Dzień dobry"},
    {5, 1, 10, 40, Speaker::me, "Halo"},
    {7, 2, 11, 50, Speaker::me, "another meeting"},
};
const std::string chunk = "<transkrypcja od=\"00:00:10\" do=\"00:00:40\">\n"
                          "[00:00:10] Ja: Halo\n"
                          "[00:00:12] Rozmówcy: Dzień dobry\n"
                          "</transkrypcja>";

TEST(ChatSessionTests, SendsUtterancesUntilAQuestionIsAnswered) {
    ChatSession session(1);
    const auto sent = session.beginTurn("Co słychać?", segments, /*meetingElapsedSeconds=*/65.9);
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(*sent[0].findText("role"), "user");
    EXPECT_THAT(textsOf(sent[0]), testing::ElementsAre(chunk, "Czas spotkania: 00:01:05\n\nCo słychać?"));

    session.rollback();
    EXPECT_TRUE(session.messages().empty());
    EXPECT_EQ(session.lastSentSegmentId(), 0);
    EXPECT_EQ(textsOf(session.beginTurn("Jeszcze raz", segments, 70)[0])[0], chunk);
    EXPECT_EQ(session.lastSentSegmentId(), 6);
    // The service would refuse a conversation that contains an empty text, so only "Dobrze." is kept.
    EXPECT_TRUE(session.commit({textBlock("\n"), textBlock("Dobrze."), textBlock("")}));

    const auto next = session.beginTurn("A teraz?", segments, 3725.9);
    ASSERT_EQ(next.size(), 3u);
    EXPECT_EQ(next[1], JSONValue::object(
                           {{"role", "assistant"}, {"content", JSONValue::array({textBlock("Dobrze.")})}}));
    EXPECT_THAT(textsOf(next[2]), testing::ElementsAre("Czas spotkania: 01:02:05\n\nA teraz?"));
}

TEST(ChatSessionTests, AnswerWithoutTextRollsBackTheTurn) {
    const auto thinking = JSONValue::object({{"type", "thinking"}, {"thinking", "Hm"}});
    for (const JSONValue::Array& content : {JSONValue::Array(), {textBlock(" \n")}, {thinking}}) {
        ChatSession session(1);
        session.beginTurn("?", segments, /*meetingElapsedSeconds=*/0);
        EXPECT_FALSE(session.commit(content));
        EXPECT_FALSE(session.hasPendingTurn());
        EXPECT_TRUE(session.messages().empty());
        EXPECT_EQ(session.lastSentSegmentId(), 0);
    }
}

TEST(ChatSessionTests, RolesAlternateWhateverTheCallerDoes) {
    ChatSession session(1);
    session.rollback();
    EXPECT_FALSE(session.commit({textBlock("answer to nothing")}));
    session.beginTurn("never ended", segments, /*meetingElapsedSeconds=*/0);
    EXPECT_EQ(session.beginTurn("?", segments, 0).size(), 1u);
    EXPECT_EQ(session.lastSentSegmentId(), 6);
}

TEST(QuickActionTests, HaveNamesAndPrompts) {
    EXPECT_EQ(quickActionWithRawValue("suggestReply"), QuickAction::suggestReply);
    EXPECT_EQ(quickActionWithRawValue("SuggestReply"), std::nullopt);
    EXPECT_THAT(std::string(prompt(QuickAction::suggestReply, Language::english)),
                testing::StartsWith("Suggest 2–3 "));
    EXPECT_THAT(std::string(prompt(QuickAction::summarizeRecent, Language::polish)),
                testing::StartsWith("Podsumuj "));
}

} // namespace
