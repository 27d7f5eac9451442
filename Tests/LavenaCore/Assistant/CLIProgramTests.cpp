#include "LavenaCore/Assistant/CLIProgram.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;

namespace {

TEST(CLIProgramTests, EachHasItsOwnArguments) {
    EXPECT_THAT(cliProgram(ChatEngine::claudeCode, " \t", "rules").arguments,
                ElementsAre("-p", "--output-format", "stream-json", "--verbose", "--include-partial-messages",
                            "--tools", "", "--strict-mcp-config", "--disable-slash-commands",
                            "--setting-sources", "", "--no-session-persistence", "--system-prompt", "rules",
                            "--permission-mode", "default"));
    const auto withModel = cliProgram(ChatEngine::claudeCode, "\u00a0opus ", "rules").arguments;
    // The first 13 arguments, up to "--system-prompt", are the same as above.
    EXPECT_THAT(std::vector(withModel.begin() + 13, withModel.begin() + 16),
                ElementsAre("rules", "--model", "opus"));

    EXPECT_THAT(cliProgram(ChatEngine::codex, " m ", "rules").arguments,
                ElementsAre("exec", "--json", "--skip-git-repo-check", "--ephemeral", "-s", "read-only", "-m",
                            "m", "--disable", "shell_tool", "-c", "features.view_image=false", "-c",
                            "features.apps=false", "-c", "features.plugins=false", "-c",
                            "features.hooks=false", "-c", "web_search=\"disabled\"", "-c",
                            "approval_policy=\"never\"", "-c", "otel.exporter=\"none\"", "-c",
                            "otel.trace_exporter=\"none\"", "-c", "analytics.enabled=false", "-c",
                            "features.unbounded_connection_retries=false", "-"));
    EXPECT_EQ(cliProgram(ChatEngine::codex, {}, "rules").arguments.back(), "-");

    const auto anyRequest = testing::_;
    EXPECT_THAT(cliProgram(ChatEngine::gemini, "m", "rules").arguments,
                ElementsAre("--output-format", "json", "-p", anyRequest, "--allowed-mcp-server-names=none",
                            "--extensions=none", "-m", "m"));
    EXPECT_THAT(cliProgram(ChatEngine::api, "m", "rules").arguments, ElementsAre());
}

TEST(CLIProgramTests, PassesOnTheAccountFromClaudeCodesSettings) {
    const platform::TemporaryFolder folder;
    const test::ScopedEnvironment place("CLAUDE_CONFIG_DIR", folder.path().native());
    platform::files::write(folder / "settings.json", R"({
        "env": {"ANTHROPIC_BASE_URL": "https://a", "CLAUDE_CODE_USE_BEDROCK": 1, "CLAUDE_CODE_ENABLE_TELEMETRY": "1"},
        "apiKeyHelper": "key", "awsCredentialExport": "keys", "hooks": {}})");
    CLIProgram program = cliProgram(ChatEngine::claudeCode, {}, "rules");
    EXPECT_EQ(program.environment["ANTHROPIC_BASE_URL"], "https://a");
    EXPECT_EQ(program.environment["CLAUDE_CODE_USE_BEDROCK"], "1");
    EXPECT_EQ(program.environment["CLAUDE_CODE_ENABLE_TELEMETRY"], "0");
    const std::string settingsFile = program.arguments.back();
    EXPECT_EQ(program.files[settingsFile], R"({"apiKeyHelper":"key","awsCredentialExport":"keys"})");
}

TEST(CLIProgramTests, OmitsAKeyThatTheUserHasRejected) {
    const platform::TemporaryFolder folder;
    const test::ScopedEnvironment settings("CLAUDE_CONFIG_DIR", folder.path().native()),
        environmentKey("ANTHROPIC_API_KEY", "sk-1234");
    const auto key = [] {
        return cliProgram(ChatEngine::claudeCode, {}, "").environment["ANTHROPIC_API_KEY"];
    };
    EXPECT_EQ(key(), "sk-1234");
    // Claude Code only stores the last characters of a key.
    platform::files::write(folder / ".claude.json", R"({"customApiKeyResponses": {"rejected": ["1234"]}})");
    EXPECT_EQ(key(), "");
    platform::files::write(folder / "settings.json", R"({"env": {"ANTHROPIC_API_KEY": "sk-5678"}})");
    EXPECT_EQ(key(), "sk-5678");
}

} // namespace
