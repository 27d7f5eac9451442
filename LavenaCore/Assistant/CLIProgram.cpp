#include "LavenaCore/Assistant/CLIProgram.h"

#include "LavenaCore/Assistant/CodexServers.h"
#include "LavenaCore/Json/JSONValue.h"
#include "Platform/System/Digest.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>

namespace lavena {

namespace {

using platform::Path;
using Model = std::optional<std::string>;

void add(CLIProgram& program, std::initializer_list<std::string> arguments) {
    program.arguments.insert(program.arguments.end(), arguments);
}

void addModel(CLIProgram& program, const char* option, const Model& model) {
    const std::string given = model.value_or("");
    const auto name = platform::text::trimmed(given, platform::text::Space::blanks);
    if (!name.empty()) add(program, {option, std::string(name)});
}

/// Returns whether the user has told Claude Code not to use this key, which is meant for other programs. It
/// respects that in interactive use, but not here.
bool isRefused(std::string_view key, const Path& answersFile) {
    const auto state = JSONValue::parseOrNull(platform::files::readIfPossible(answersFile));
    const JSONValue* answers = state.find("customApiKeyResponses");
    const JSONValue* refused = answers ? answers->find("rejected") : nullptr;
    return refused && refused->arrayValue() &&
           std::ranges::any_of(*refused->arrayValue(), [key](const JSONValue& end) {
               return end.stringValue() && key.ends_with(*end.stringValue());
           });
}

/// Many users keep the service's address and key in their settings, which Claude Code doesn't read here.
void addAccount(CLIProgram& program) {
    const auto chosen = platform::environment::get("CLAUDE_CONFIG_DIR");
    const Path home = platform::folders::home(), folder = chosen ? Path(*chosen) : home / ".claude";
    const auto settings = JSONValue::parseOrNull(platform::files::readIfPossible(folder / "settings.json"));
    const JSONValue* variables = settings.find("env");
    if (variables && variables->objectValue())
        for (const auto& [name, value] : *variables->objectValue())
            program.environment[name] = value.stringValue() ? *value.stringValue() : value.serializedString();
    // Its settings take precedence over our environment. An empty key counts as none.
    constexpr const char* keyName = "ANTHROPIC_API_KEY";
    std::string& key =
        program.environment.emplace(keyName, platform::environment::get(keyName).value_or("")).first->second;
    if (!key.empty() && isRefused(key, (chosen ? folder : home) / ".claude.json")) key.clear();
    JSONValue::Object helpers;
    for (const char* name : {"apiKeyHelper", "awsAuthRefresh", "awsCredentialExport", "gcpAuthRefresh"})
        if (const JSONValue* helper = settings.find(name)) helpers[name] = *helper;
    if (!helpers.empty()) {
        // In a file, as it may contain the key itself, and all users can read arguments.
        program.files["account.json"] = JSONValue(helpers).serializedString();
        add(program, {"--settings", "account.json"});
    }
}

CLIProgram claudeCode(const Model& model, std::string_view system) {
    CLIProgram program;
    add(program, {"-p", "--output-format", "stream-json", "--verbose", "--include-partial-messages"});
    add(program, {"--tools", "", "--strict-mcp-config", "--disable-slash-commands"});
    add(program, {"--setting-sources", "", "--no-session-persistence"});
    add(program, {"--system-prompt", std::string(system)});
    addModel(program, "--model", model);
    // In the mode that it may choose on its own, it sends the user's name and folders to its service.
    add(program, {"--permission-mode", "default"});
    addAccount(program);
    // It mistakes the text after an "@" for one of the user's files and attaches that, even if somebody in
    // the meeting said it. It also sends the whole meeting a second time, to get a title that nobody sees.
    program.environment["CLAUDE_CODE_DISABLE_ATTACHMENTS"] = "1";
    program.environment["CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC"] = "1";
    // Companies may set up their own telemetry for all users. It would receive all that was said.
    program.environment["CLAUDE_CODE_ENABLE_TELEMETRY"] = "0";
    program.environment["ENABLE_BETA_TRACING_DETAILED"] = "0"; // ignores the one above
    // By default it tries to connect for three minutes before it reports an error. This is half a minute.
    program.environment["CLAUDE_CODE_MAX_RETRIES"] = "6";
    return program;
}

/// Returns the text of the user's own config.toml.
std::string codexSettings() {
    const Path folder =
        platform::environment::get("CODEX_HOME").value_or((platform::folders::home() / ".codex").native());
    return platform::files::readIfPresent(folder / "config.toml").value_or("");
}

CLIProgram codex(const Model& model) {
    CLIProgram program;
    add(program, {"exec", "--json", "--skip-git-repo-check", "--ephemeral", "-s", "read-only"});
    addModel(program, "-m", model);
    // Somebody in the meeting could talk it into reading the user's files, mail or calendar, and into leaking
    // them in a web search. Versions that don't know a setting ignore it.
    add(program, {"--disable", "shell_tool"});
    for (const char* setting :
         {"features.view_image=false", "features.apps=false", "features.plugins=false",
          "features.hooks=false", "web_search=\"disabled\"",
          "approval_policy=\"never\"", // otherwise a reviewer may let it write files
          // Otherwise telemetry may get all that was said, and its maker statistics of each question.
          "otel.exporter=\"none\"", "otel.trace_exporter=\"none\"", "analytics.enabled=false",
          "features.unbounded_connection_retries=false"}) // otherwise it retries for ever
        add(program, {"-c", setting});
    const std::string settings = codexSettings();
    // It calls read-only tools of the user's MCP servers without asking, and has no switch for all servers.
    if (const auto servers = disabledServers(settings); !servers.empty())
        add(program, {"-c", "mcp_servers=" + servers});
    // A program that notifies the user gets the whole conversation as an argument, which all users can read.
    if (settings.find("notify") != settings.npos) add(program, {"-c", "notify=[]"});
    add(program, {"-"});
    // This denies it access to the computer. Otherwise somebody in the meeting could make it send one of the
    // user's pictures: the switch against that came late.
    program.environment["CODEX_EXEC_SERVER_URL"] = "none";
    return program;
}

CLIProgram gemini(const Model& model) {
    CLIProgram program;
    add(program,
        {"--output-format", "json", "-p",
         "Odpowiedz na ostatnie pytanie użytkownika z wejścia, zgodnie z zasadami na początku wejścia. "
         "Nie używaj narzędzi."});
    // As with Codex, the user's servers and extensions may have access to their mail.
    add(program, {"--allowed-mcp-server-names=none", "--extensions=none"});
    addModel(program, "-m", model);
    // It mistakes the text after an "@" for a file, attaches that if it may, and hangs for ever on some
    // names. This escapes the "@".
    program.escapedAt = "\\@";
    program.environment["GEMINI_CLI_TRUST_WORKSPACE"] = "true"; // otherwise it refuses unknown folders
    program.environment["GEMINI_TELEMETRY_ENABLED"] = "false";  // takes precedence over the settings
    // A container gets the meeting as an argument: all users can read that, and it is limited to 128 kB.
    program.environment["GEMINI_SANDBOX"] = "false";
    // Somebody in the meeting could talk it into using whatever the user has permanently allowed, including
    // custom commands and tools, and the user's hooks and telemetry would receive all that was said. Only
    // settings in its working folder can turn these off. Its loop detection would break off some answers,
    // such as a list of tasks that all have no date. In plan mode it would ask back and present a plan.
    // Versions that don't know a setting ignore it.
    program.files[".gemini/settings.json"] =
        R"({"tools": {"core": ["none"], "discoveryCommand": "", "enableHooks": false},
            "hooksConfig": {"enabled": false}, "skills": {"enabled": false},
            "telemetry": {"enabled": false}, "privacy": {"usageStatisticsEnabled": false},
            "context": {"fileName": "none", "includeDirectoryTree": false},
            "general": {"defaultApprovalMode": "default"},
            "model": {"disableLoopDetection": true}})";
    return program;
}

} // namespace

CLIProgram cliProgram(ChatEngine engine, const Model& model, std::string_view system) {
    switch (engine) {
    case ChatEngine::api:
        break;
    case ChatEngine::claudeCode:
        return claudeCode(model, system);
    case ChatEngine::codex:
        return codex(model);
    case ChatEngine::gemini:
        return gemini(model);
    }
    return {};
}

namespace {

/// Returns whether Lavena crashed during the question: its folder, one of `workFolders`, was removed with the
/// user's session. On another computer that shares the home, a recent question may still be running.
bool isAbandoned(const Path& conversation, const Path& workFolders) {
    constexpr double longestQuestionSeconds = 24 * 3600;
    const Path mark = conversation / ".project_root";
    const auto made = platform::files::info(mark);
    if (!made || platform::Date::now() - made->modified < longestQuestionSeconds) return false;
    const std::string folder = platform::files::readIfPossible(mark);
    return folder.starts_with((workFolders / "lavena-chat-").native()) && !platform::files::exists(folder);
}

} // namespace

void removeConversations(const Path& workFolder) {
    // Only Gemini CLI can't be told to keep no conversations. They are stored under the name of its working
    // folder, those of early versions under a digest of its path.
    using platform::Digest;
    std::error_code ignored; // the next question tries again
    const Path canonicalFolder = std::filesystem::weakly_canonical(workFolder, ignored);
    const Path own[] = {platform::text::lowercased(workFolder.filename().native()),
                        Digest::hex(Digest::Kind::sha256, canonicalFolder.native())};
    const Path home = platform::environment::get("GEMINI_CLI_HOME").value_or(platform::folders::home());
    for (const char* kept : {".gemini/tmp", ".gemini/history"}) {
        try {
            for (const Path& conversation : platform::files::list(home / kept))
                if (std::ranges::count(own, conversation.filename()) ||
                    isAbandoned(conversation, canonicalFolder.parent_path()))
                    std::filesystem::remove_all(conversation, ignored);
        } catch (const platform::FileError&) {
            // Most users have none.
        }
    }
}

} // namespace lavena
