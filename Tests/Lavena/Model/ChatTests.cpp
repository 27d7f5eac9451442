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
        store.append({meeting, 1, 2, Speaker::others, "Zaczynamy w piątek.", {}});
        store.endMeeting(meeting, loop.start - 3000);
    }
    void startWithKey() {
        start();
        model->setAPIKey("  sk-ant-secret\n");
        settle();
        model->setSelection(SidebarItem{meeting});
    }
    std::vector<Line> lines() const {
        std::vector<Line> lines;
        for (const ChatItem& item : model->currentChat()->items) lines.emplace_back(item.role, item.text);
        return lines;
    }
    std::string lastRequest() const { return server.requests().back().body; }

    test::HttpServer server;
    std::int64_t meeting = 0;
};

TEST_F(ChatTests, AsksTheAPI) {
    startWithKey();
    EXPECT_TRUE(model->assistantReady());
    server.on("/v1/messages", {.body = test::answerEvents({"W ", "piątek."})});
    EXPECT_FALSE(model->ask(" \n"));
    EXPECT_EQ(model->currentChat(), nullptr);
    EXPECT_TRUE(model->ask(" Kiedy? \n"));
    EXPECT_FALSE(model->ask("I co?"));
    settle();
    EXPECT_THAT(lines(), ElementsAre(Line(Role::user, "Kiedy?"), Line(Role::assistant, "W piątek.")));
    EXPECT_EQ(model->currentChat()->usage, L::usage(5, 7, 3));
    EXPECT_EQ(server.requests().back().header("x-api-key"), "sk-ant-secret");
    EXPECT_THAT(lastRequest(), HasSubstr("Rozmówcy: Zaczynamy w piątek.")); // as the prompt explains
    EXPECT_THAT(lastRequest(), HasSubstr("Czas spotkania: 00:10:00"));

    // Each utterance is sent once.
    EXPECT_TRUE(model->ask("I co?"));
    settle();
    const std::string request = lastRequest();
    EXPECT_EQ(request.find("Zaczynamy"), request.rfind("Zaczynamy"));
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
        {{.body = test::answerEvents({"Half", " of it"}), .stallAfter = 400},
         {Role::notice, L::answerStopped()}},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line.second);
        server.on("/v1/messages", each.answer);
        ASSERT_TRUE(model->ask("Kiedy?"));
        if (each.answer.stallAfter) {
            waitFor([&] {
                loop.advance(0.08);
                return !lines().back().second.empty();
            });
            model->cancelAsk();
        }
        settle();
        EXPECT_EQ(lines().back(), each.line);
        EXPECT_THAT(lastRequest(), HasSubstr("Zaczynamy w piątek."));
        EXPECT_FALSE(model->currentChat()->isAsking);
    }
}

TEST_F(ChatTests, WithoutAnEngineNothingIsAsked) {
    start();
    model->setSelection(SidebarItem{meeting});
    EXPECT_FALSE(model->assistantReady());
    EXPECT_FALSE(model->ask("Kiedy?"));
    EXPECT_EQ(model->currentChat()->version, 1);
    model->setLocalProgramsAllowed(true);
    model->setEngine(ChatEngine::codex);
    settle();
    EXPECT_FALSE(model->ask("Kiedy?"));
    EXPECT_THAT(lines(), ElementsAre(Line(Role::notice, L::missingKey()),
                                     Line(Role::notice, L::engineMissing("codex"))));

    // A key that was removed in the meantime is only missed when the question is sent.
    model->setLocalProgramsAllowed(false);
    model->setAPIKey("key");
    settle();
    keyring->remove({"Lavena", "anthropic-api-key"});
    EXPECT_TRUE(model->ask("Kiedy?"));
    settle();
    EXPECT_EQ(lines().back(), Line(Role::notice, L::missingKey()));
    keyring->failure.emplace(platform::DesktopError::Case::locked, "no");
    EXPECT_TRUE(model->ask("Kiedy?"));
    settle();
    EXPECT_EQ(lines().back(), Line(Role::notice, "The keyring is locked. Unlock it and try again."));
}

TEST_F(ChatTests, AsksALocalProgram) {
    const auto program = test::program(folder / "codex", R"(cat > )" + (folder / "input").string() + R"(
echo '{"type":"item.completed","item":{"type":"agent_message","text":"W piątek."}}')");
    services.findProgram = [&](ChatEngine engine) {
        return engine == ChatEngine::codex ? std::optional(program) : std::nullopt;
    };
    start();
    model->setSelection(SidebarItem{meeting});
    model->checkEngine();
    EXPECT_EQ(state().engineCheck, EngineCheck());
    model->setLocalProgramsAllowed(true);
    model->setEngine(ChatEngine::codex);
    EXPECT_TRUE(model->ask("Kiedy?")); // before the program has been located
    settle();
    EXPECT_EQ(lines().back(), Line(Role::assistant, "W piątek."));
    EXPECT_THAT(platform::files::read(folder / "input"), HasSubstr("Zaczynamy w piątek."));
    EXPECT_TRUE(model->assistantReady());

    model->checkEngine();
    settle();
    EXPECT_EQ(state().engineCheck, (EngineCheck{EngineCheck::Case::ok, "W piątek."}));
    model->checkEngine();
    model->setEngine(ChatEngine::gemini); // makes the running check obsolete
    settle();
    EXPECT_EQ(state().engineCheck, EngineCheck());
    model->checkEngine();
    settle();
    EXPECT_EQ(state().engineCheck.kind, EngineCheck::Case::failed);
    model->setLocalProgramsAllowed(false);
    EXPECT_EQ(state().settings.chatEngine, "api");
}

TEST_F(ChatTests, AnAnswerForADeletedMeetingIsDropped) {
    startWithKey();
    server.on("/v1/messages", {.body = test::answerEvents({"Half"}), .stallAfter = 400});
    model->ask("Kiedy?");
    server.waitForRequests(1);
    model->deleteMeeting(meeting);
    settle();
    EXPECT_THAT(state().chats, IsEmpty());
    EXPECT_EQ(model->currentChat(), nullptr);
}

TEST_F(ChatTests, HangingKeyringBlocksNothing) {
    struct Hanging : test::Keyring {
        bool has(const Name&) override { return answer.next().has_value(); }
        platform::Stream<bool> answer;
    };
    const auto hanging = std::make_shared<Hanging>();
    services.keyring = hanging;
    model = std::make_unique<Model>(services);
    model->setSelection(SidebarItem{meeting});
    EXPECT_TRUE(model->ask("Kiedy?")); // there may be a key
    std::optional<bool> isStored;
    model->setAPIKey("key", [&](bool isDone) { isStored = isDone; });
    loop.runDue();
    EXPECT_EQ(isStored, std::nullopt);
    hanging->answer.finish();
    settle();
    EXPECT_EQ(isStored, true);
}

TEST_F(ChatTests, HangingKeyringDoesNotDelayTheEnd) {
    struct Hanging : test::Keyring {
        bool has(const Name&) override { return platform::Stream<bool>().next().has_value(); }
    };
    const auto hanging = std::make_shared<Hanging>();
    services.keyring = hanging;
    model = std::make_unique<Model>(services);
    model->setAPIKey("key");
    model.reset();
    EXPECT_TRUE(platform::waitForAllTasks(60));
    EXPECT_EQ(hanging->read({"Lavena", "anthropic-api-key"}), "key");
}

} // namespace
