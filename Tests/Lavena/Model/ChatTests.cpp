#include "Lavena/Texts/L.h"
#include "Tests/Lavena/Model/ScriptedAnswer.h"
#include "Tests/Lavena/Model/ScriptedApplication.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/Script.h"

using namespace lavena;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

using Role = ChatItem::Role;
using Line = std::pair<Role, std::string>;

class ChatTests : public ScriptedApplication {
protected:
    ChatTests() {
        services.claude.config.endpoint = server.url("/v1/messages");
        services.claude.maxRetries = 0;
        TranscriptStore store(services.databasePath);
        meeting = store.createMeeting("Plan", loop.start - 3600).id;
        store.append({meeting, 1, 2, Speaker::others, "We meet at the café.", {}});
        store.endMeeting(meeting, loop.start - 3000); // it took ten minutes
    }
    void startWithKey() {
        start();
        app->setAPIKey("  sk-ant-secret\n");
        settle();
        app->setSelection(SidebarItem{meeting});
    }
    std::vector<Line> lines() const {
        std::vector<Line> lines;
        for (const ChatItem& item : app->currentChat()->items) lines.emplace_back(item.role, item.text);
        return lines;
    }
    /// The program answers "At the café.", and leaves what it was asked in the file "input-of-codex".
    void installCodex() {
        const std::string input = (folder / "input-of-codex").string();
        const auto codex = test::program(folder / "codex", "cat > " + input + R"(
echo '{"type":"item.completed","item":{"type":"agent_message","text":"At the café."}}')");
        services.findProgram = [codex](ChatEngine engine) {
            return engine == ChatEngine::codex ? std::optional(codex) : std::nullopt;
        };
    }
    std::string lastRequest() const { return server.requests().back().body; }
    /// Sends "Half", and then nothing until the client hangs up.
    static test::HttpServer::Answer unfinishedAnswer() {
        const std::string whole = test::answerEvents({"Half", " of it"});
        return {.body = whole, .stallAfter = whole.find(" of it")};
    }

    test::HttpServer server;
    std::int64_t meeting = 0;
};

TEST_F(ChatTests, AsksTheAPI) {
    startWithKey();
    EXPECT_TRUE(app->assistantReady());
    server.on("/v1/messages", {.body = test::answerEvents({"At the ", "café."})});
    EXPECT_FALSE(app->ask(" \n")) << "a blank question";
    EXPECT_EQ(app->currentChat(), nullptr);
    EXPECT_TRUE(app->ask(" Where? \n"));
    EXPECT_FALSE(app->ask("And when?")) << "the first question isn't answered yet";
    settle();
    EXPECT_THAT(lines(), ElementsAre(Line(Role::user, "Where?"), Line(Role::assistant, "At the café.")));
    EXPECT_EQ(app->currentChat()->usage, L::usage(/*input=*/5, /*cached=*/7, /*output=*/3)); // in tokens
    EXPECT_EQ(server.requests().back().header("x-api-key"), "sk-ant-secret");
    // The assistant is always asked in Polish, whatever the user's language.
    const std::string others = "Rozmówcy", meetingTime = "Czas spotkania";
    EXPECT_THAT(lastRequest(), HasSubstr(others + ": We meet at the café."));
    EXPECT_THAT(lastRequest(), HasSubstr(meetingTime + ": 00:10:00"));

    EXPECT_TRUE(app->ask("And when?"));
    settle();
    const std::string request = lastRequest();
    EXPECT_EQ(request.find("We meet"), request.rfind("We meet")) << "each utterance is sent only once";
}

TEST_F(ChatTests, SendsTheWholeTranscriptAgainAfterAFailure) {
    startWithKey();
    const struct {
        test::HttpServer::Answer answer;
        Line line;
    } cases[] = {
        {{.status = 429}, {Role::notice, "Claude rate limit reached. Try again in a moment."}},
        {{.body = test::answerEvents({})}, {Role::notice, "Unexpected response from Claude. Try again."}},
        {{.body = test::answerEvents({"No"}, "refusal")}, {Role::assistant, L::refusal()}},
        {unfinishedAnswer(), {Role::notice, L::answerStopped()}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line.second);
        server.on("/v1/messages", each.answer);
        ASSERT_TRUE(app->ask("Where?"));
        if (each.answer.stallAfter) { // the user doesn't wait for the rest
            waitFor([&] {
                loop.advance(0.08); // until the next piece is shown
                return !lines().back().second.empty();
            });
            app->cancelAsk();
        }
        settle();
        EXPECT_EQ(lines().back(), each.line);
        EXPECT_THAT(lastRequest(), HasSubstr("We meet at the café."));
        EXPECT_FALSE(app->currentChat()->isAsking);
    }
}

TEST_F(ChatTests, WithoutAnEngineNothingIsAsked) {
    start();
    app->setSelection(SidebarItem{meeting});
    EXPECT_FALSE(app->assistantReady());
    EXPECT_FALSE(app->ask("Where?"));
    EXPECT_EQ(app->currentChat()->version, 1) << "only the notice was added";
    app->setLocalProgramsAllowed(true);
    app->setEngine(ChatEngine::codex);
    settle();
    EXPECT_FALSE(app->ask("Where?"));
    EXPECT_THAT(lines(), ElementsAre(Line(Role::notice, L::missingKey()),
                                     Line(Role::notice, L::engineMissing("codex"))));
}

TEST_F(ChatTests, AnswersWithANoticeIfTheKeyCannotBeRead) {
    startWithKey();
    keyring->remove({"Lavena", "anthropic-api-key"}); // as another program may do
    EXPECT_TRUE(app->ask("Where?"));
    settle();
    EXPECT_EQ(lines().back(), Line(Role::notice, L::missingKey()));
    keyring->failure.emplace(platform::DesktopError::Case::locked, "no");
    EXPECT_TRUE(app->ask("Where?"));
    settle();
    EXPECT_EQ(lines().back(), Line(Role::notice, "The keyring is locked. Unlock it and try again."));
}

TEST_F(ChatTests, AsksALocalProgram) {
    installCodex();
    start();
    app->setSelection(SidebarItem{meeting});
    app->setLocalProgramsAllowed(true);
    app->setEngine(ChatEngine::codex);
    EXPECT_TRUE(app->ask("Where?")); // before the program has been located
    settle();
    EXPECT_EQ(lines().back(), Line(Role::assistant, "At the café."));
    EXPECT_THAT(platform::files::read(folder / "input-of-codex"), HasSubstr("We meet at the café."));
    EXPECT_TRUE(app->assistantReady());
}

TEST_F(ChatTests, ChecksWhetherALocalProgramAnswers) {
    installCodex();
    const EngineCheck notChecked;
    start();
    app->checkEngine(); // does nothing, as the user hasn't chosen a local program yet
    EXPECT_EQ(state().engineCheck, notChecked);
    app->setLocalProgramsAllowed(true);
    app->setEngine(ChatEngine::codex);
    settle();
    app->checkEngine();
    settle();
    EXPECT_EQ(state().engineCheck, (EngineCheck{EngineCheck::Case::ok, "At the café."}));

    app->checkEngine();
    app->setEngine(ChatEngine::gemini); // makes the running check obsolete
    settle();
    EXPECT_EQ(state().engineCheck, notChecked);
    app->checkEngine();
    settle();
    EXPECT_EQ(state().engineCheck.kind, EngineCheck::Case::failed) << "Gemini isn't installed";
    app->setLocalProgramsAllowed(false);
    EXPECT_EQ(state().settings.chatEngine, "api");
}

TEST_F(ChatTests, AnAnswerForADeletedMeetingIsDropped) {
    startWithKey();
    server.on("/v1/messages", unfinishedAnswer());
    app->ask("Where?");
    server.waitForRequests(1);
    app->deleteMeeting(meeting);
    settle();
    EXPECT_THAT(state().chats, IsEmpty());
    EXPECT_EQ(app->currentChat(), nullptr);
}

TEST_F(ChatTests, HangingKeyringBlocksNothing) {
    struct Hanging : test::Keyring {
        bool has(const Name&) override {
            gate.wait();
            return false;
        }
        Gate gate;
    };
    const auto hanging = std::make_shared<Hanging>();
    services.keyring = hanging;
    app = std::make_unique<AppModel>(services);
    app->setSelection(SidebarItem{meeting});
    EXPECT_TRUE(app->ask("Where?")); // accepted, as nobody knows yet whether there is a key
    std::optional<bool> isStored;
    app->setAPIKey("key", [&](bool isDone) { isStored = isDone; });
    loop.runDue();
    EXPECT_EQ(isStored, std::nullopt);
    hanging->gate.open();
    settle();
    EXPECT_EQ(isStored, true);
}

TEST_F(ChatTests, HangingKeyringDoesNotDelayTheEnd) {
    struct Hanging : test::Keyring {
        bool has(const Name&) override {
            Gate neverOpened;
            neverOpened.wait(); // until the task is cancelled
            return false;
        }
    };
    const auto hanging = std::make_shared<Hanging>();
    services.keyring = hanging;
    app = std::make_unique<AppModel>(services);
    app->setAPIKey("key");
    app.reset();
    EXPECT_TRUE(platform::waitForAllTasks(60));
    EXPECT_EQ(hanging->read({"Lavena", "anthropic-api-key"}), "key");
}

} // namespace
