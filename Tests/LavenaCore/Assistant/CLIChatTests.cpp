#include "LavenaCore/Assistant/CLIChat.h"

#include "LavenaCore/Assistant/CLIRunError.h"
#include "LavenaCore/Assistant/LavenaPrompt.h"
#include "LavenaCore/Assistant/LineSplitter.h"
#include "Platform/Net/Http.h"
#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"
#include "Platform/Text/Characters.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/Namespaces.h"
#include "Tests/Support/Script.h"

#include <gmock/gmock.h>

using namespace lavena;

namespace {

const auto question = JSONValue::object({{"role", "user"}, {"content", "Co $(ustalono) z a@b.pl?"}});

/// Returns a script line that prints a piece of an answer as Claude Code does. In `text`, special characters
/// are escaped twice: for JSON, and for the shell's echo.
std::string piece(const std::string& text) {
    return R"(echo '{"type":"stream_event","event":{"type":"content_block_delta",)"
           R"("delta":{"type":"text_delta","text":")" +
           text + "\"}}}'\n";
}

class CLIChatTests : public testing::Test {
protected:
    /// Asks a stand-in that runs the script.
    std::string ask(ChatEngine engine, std::string_view script) {
        received.clear();
        return CLIChat::answer(
            engine, test::program(folder / *executable(engine), script), "m", "rules", {question},
            [&](std::string_view piece) { received += piece; }, "/usr/bin:/bin");
    }
    std::optional<CLIRunError> failure(ChatEngine engine, std::string_view script) {
        try {
            ask(engine, script);
        } catch (const CLIRunError& error) {
            return error;
        }
        return std::nullopt;
    }

    platform::TemporaryFolder folder;
    std::string received;
};

TEST_F(CLIChatTests, AnswersThroughEachProgram) {
    // Each stand-in answers only if it was given what it needs. Claude Code first gets 12 fixed arguments.
    const std::string claudeChecks =
        "[ \"${13} ${14} ${15} ${16}\" = '--system-prompt rules --model m' ] || exit 1\n"
        "[ \"$(cat)\" = '<użytkownik>\nCo $(ustalono) z a@b.pl?\n</użytkownik>' ] || exit 2\n";
    EXPECT_EQ(ask(ChatEngine::claudeCode, claudeChecks + piece("\\\\n Nic") + piece(".")), "\n Nic.");
    EXPECT_EQ(received, "\n Nic.");

    EXPECT_EQ(ask(ChatEngine::codex, R"(
        cat | head -n 1 | grep -q '^<zasady>$' || exit 1
        echo '{"type":"item.completed","item":{"type":"agent_message","text":"Nic."}}')"),
              "Nic.");
    // Gemini CLI may only use the tools that its settings list as "core". It would take the text after a
    // plain "@" for a file name.
    EXPECT_EQ(ask(ChatEngine::gemini, R"(
        [ "$GEMINI_CLI_TRUST_WORKSPACE" = true ] && grep -q core .gemini/settings.json || exit 1
        grep -qF 'z a\@b.pl?' || exit 2
        echo 'Loaded.'; printf '%s' '{"response": "Z a\\@b.pl nic."}')"),
              "Z a@b.pl nic.");
    EXPECT_EQ(received, "");
}

TEST_F(CLIChatTests, CodexRunsWithoutTheUsersServers) {
    const test::ScopedEnvironment home("CODEX_HOME", folder.path().native());
    // The servers a, b, d, f and h.i, written in different ways, among lines that only look like servers.
    platform::files::write(folder / "config.toml", R"toml(mcp_servers.a.command = "a" # "
notify = ["x", "y=1"]
mcp_servers = { b = { args = ["1", "2"], env = { c = "3" } }, 'd' = { url = "e" } }
developer_instructions = """
[mcp_servers.none] \""""""
[mcp_servers]
f = { command = 'C:\' }
[[other]]
g.command = 1.5
# [mcp_servers.old]
 [ mcp_servers."h.i" ] # mail
args = [
  "j", # k = 1
]
[mcp_servers.'h.i'.env]
A = "1"
)toml");
    // The stand-in reports the arguments that turn off servers and notifications, and the last argument.
    EXPECT_EQ(
        failure(ChatEngine::codex, R"(for a; do case $a in mcp_*|notify*) printf '%s ' "$a" >&2; esac; done
                                            printf "$a" >&2; exit 1)"),
        CLIRunError::failed(1, "mcp_servers={a={enabled=false},b={enabled=false},'d'={enabled=false},"
                               "f={enabled=false},\"h.i\"={enabled=false}} notify=[] -"));
}

TEST_F(CLIChatTests, DeletesConversationsStoredByGemini) {
    const test::ScopedEnvironment home("HOME", folder.path().native());
    const test::ScopedEnvironment place("XDG_RUNTIME_DIR", folder.path().native());
    const auto stored = folder / ".gemini/tmp";
    // Lavena runs each program in a folder with a name like "lavena-chat-1". None of the work folders below
    // exists any more.
    const std::string lavenasFolder = (folder / "lavena-chat-").native();
    const struct {
        const char* name;
        std::string workFolder;
        int hoursAgo;
    } conversations[] = {{"crashed", lavenasFolder + "1", 48},
                         {"on-another-computer", lavenasFolder + "2", 1}, // which has the same home folder
                         {"the-users-own", "/gone/work", 48},
                         {"the-users-too", "/gone/lavena-chat-notes", 48}};
    for (const auto& [name, workFolder, hoursAgo] : conversations) {
        const auto rootFile = stored / name / ".project_root";
        platform::files::createFolder(rootFile.parent_path());
        platform::files::write(rootFile, workFolder);
        std::filesystem::last_write_time(rootFile, std::filesystem::file_time_type::clock::now() -
                                                       std::chrono::hours(hoursAgo));
    }
    ask(ChatEngine::claudeCode, piece("a")); // after the crash, the user has chosen another program
    EXPECT_FALSE(platform::files::exists(stored / "crashed"));
    ask(ChatEngine::gemini, "chats=~/.gemini/tmp/$(basename \"$PWD\" | tr A-Z a-z)/chats; mkdir -p $chats; "
                            "cat >$chats/1; echo a");
    EXPECT_THAT(platform::files::list(stored),
                testing::ElementsAre(stored / "on-another-computer", stored / "the-users-own",
                                     stored / "the-users-too"));
}

TEST_F(CLIChatTests, ReportsFailuresInTheProgramsOwnWords) {
    const struct {
        ChatEngine engine;
        std::string script;
        CLIRunError expected;
    } cases[] = {
        {ChatEngine::claudeCode, piece("a") + R"(echo '{"type":"result","is_error":true,"result":"limit"}')",
         CLIRunError::answer("limit")},
        {ChatEngine::codex, R"(echo '{"type":"turn.failed","error":{"message":"e"}}'; exit 1)",
         CLIRunError::answer("e")},
        {ChatEngine::gemini, R"(echo '{"error":{"message":"e"}}'; exit 1)", CLIRunError::answer("e")},
        {ChatEngine::gemini, "echo partial; echo 'sign in' >&2; exit 4", CLIRunError::failed(4, "sign in")},
        {ChatEngine::gemini,
         "printf 'Note\\n{\\n \"error\": {\\n  \"message\": \"sign in\",\\n  \"code\": 41\\n }\\n}' >&2; "
         "exit 41",
         CLIRunError::answer("sign in")},
        {ChatEngine::codex, R"(echo '{"type":"error","message":"API: {\"error\":{\"message\":\"quota\"}}"}')",
         CLIRunError::answer("API: quota")},
        {ChatEngine::claudeCode,
         R"(echo '{"type":"result","is_error":true,"result":"{401} {\"error\":{\"message\":\"expired\"}} · Log in {x}"}')",
         CLIRunError::answer("{401} expired · Log in {x}")},
        {ChatEngine::gemini,
         R"(echo '404: {"error":{"message":"no model"}}{"error":{"message":"[object Object]"}}' >&2; exit 1)",
         CLIRunError::answer("no model")},
        {ChatEngine::claudeCode, piece(" \\\\n"), CLIRunError::emptyAnswer()}, // a space and a line break
    };
    for (const auto& row : cases) EXPECT_EQ(failure(row.engine, row.script), row.expected) << row.script;
}

TEST_F(CLIChatTests, StopsCodexIfItsServiceIsUnreachable) {
    const auto reports = [](const std::string& trouble) {
        return R"(echo '{"type":"error","message":"Reconnecting... )" + trouble + "\"}'\n";
    };
    const std::string answers = R"(echo '{"type":"item.completed","item":{"type":"agent_message","text":"a"}}'
                                   echo '{"type":"turn.completed"}')";
    test::runInNamespace(CLONE_NEWNET, [&] {
        for (const char* lookupError :
             {"2/5 (failed to lookup address)", "2/5 (workspace routing discovery failed)"})
            EXPECT_THROW(ask(ChatEngine::codex, reports(lookupError) + "exec sleep 1000"),
                         platform::HttpError);
        EXPECT_EQ(ask(ChatEngine::codex, reports("2/5 (unexpected status 503)") + answers), "a");
    });
    // With a network, unlike above, Codex is only stopped after its last try. But if there is also a proxy,
    // which may know the address, Lavena waits for the answer.
    const std::string lastTry = reports("5/5 (failed to lookup address)") + answers;
    EXPECT_THROW(ask(ChatEngine::codex, lastTry), platform::HttpError);
    const test::ScopedEnvironment proxy("HTTPS_PROXY", "http://proxy:1");
    if (platform::isNetworkReachable()) {
        EXPECT_EQ(ask(ChatEngine::codex, lastTry), "a");
    }
}

TEST_F(CLIChatTests, EndlessOutputDoesNotFillTheMemory) {
    const char* const endlessLines = "yes $(printf '%01000d' 0)";
    const char* const lineWithoutEnd = "tr '\\0' a < /dev/zero";
    EXPECT_THROW(ask(ChatEngine::gemini, endlessLines), LineTooLong); // its lines form one document
    EXPECT_THROW(ask(ChatEngine::claudeCode, lineWithoutEnd), LineTooLong);
}

TEST_F(CLIChatTests, CancellingEndsASlowProgram) {
    platform::Stream<bool> started;
    const auto program = test::program(folder / "program", piece("a") + "exec sleep 1000");
    const platform::Task<> task([&] {
        CLIChat::answer(
            ChatEngine::claudeCode, program, {}, "", {}, [&](auto) { started.push(true); }, "/usr/bin:/bin");
    });
    started.next();
    task.cancel();
    EXPECT_THROW(task.value(), platform::CancellationError);
}

TEST(CLIPromptTests, SystemPromptHasNotChangedByAccident) {
    EXPECT_EQ(platform::text::characterCount(LavenaPrompt::systemPL), 1050u);
    EXPECT_EQ(LavenaPrompt::systemPL.size(), 1111u);
}

TEST(CLIPromptTests, RendersTheConversation) {
    const JSONValue::Array messages{
        JSONValue::parse(R"({"role":"user","content":[{"text":"a"},{"type":"image"},7,{"text":"b"}]})"),
        JSONValue::parse(R"({"role":"assistant","content":[]})"),
        JSONValue::parse(R"({"content":"nobody's"})"),
        JSONValue::parse(R"({"role":"tool","content":"c"})"), // counts as the user's
        7,
    };
    const std::string conversation = "<użytkownik>\na\n\nb\n</użytkownik>\n\n<asystent>\n\n</asystent>\n\n"
                                     "<użytkownik>\nc\n</użytkownik>\n\n";
    EXPECT_EQ(CLIPrompt::render({}, messages), conversation);
    EXPECT_EQ(
        CLIPrompt::render("rules", messages),
        "<zasady>\nrules\n- Nie używaj żadnych narzędzi ani poleceń: odpowiadasz wyłącznie na podstawie tego "
        "tekstu.\n</zasady>\n\n" +
            conversation);
    EXPECT_EQ(CLIPrompt::render({}, {}), "");
}

} // namespace
