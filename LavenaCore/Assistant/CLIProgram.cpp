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

/// Returns whether the user has told Claude Code not to use this API key, because it is meant for other
/// programs. Claude Code respects that in interactive use, but not here. `answersFile` lists refused keys by
/// their last characters.
bool hasUserRefused(std::string_view key, const Path& answersFile) {
    const auto state = JSONValue::parseOrNull(platform::files::readIfPossible(answersFile));
    const JSONValue* answers = state.find("customApiKeyResponses");
    const JSONValue* refused = answers ? answers->find("rejected") : nullptr;
    return refused && refused->arrayValue() &&
           std::ranges::any_of(*refused->arrayValue(), [key](const JSONValue& lastCharacters) {
               return lastCharacters.stringValue() && key.ends_with(*lastCharacters.stringValue());
           });
}

/// Passes on the environment variables from the user's settings, such as the service's address and the API
/// key, and the commands that fetch a key. Claude Code doesn't read them itself, because "--setting-sources"
/// is empty.
void addAccount(CLIProgram& program) {
    const auto customFolder = platform::environment::get("CLAUDE_CONFIG_DIR");
    const Path home = platform::folders::home(),
               folder = customFolder ? Path(*customFolder) : home / ".claude";
    const auto settings = JSONValue::parseOrNull(platform::files::readIfPossible(folder / "settings.json"));
    const JSONValue* variables = settings.find("env");
    if (variables && variables->objectValue())
        for (const auto& [name, value] : *variables->objectValue())
            program.environment[name] = value.stringValue() ? *value.stringValue() : value.serializedString();
    // The settings take precedence over this process's environment. An empty key counts as none.
    constexpr const char* keyName = "ANTHROPIC_API_KEY";
    std::string& key =
        program.environment.emplace(keyName, platform::environment::get(keyName).value_or("")).first->second;
    if (!key.empty() && hasUserRefused(key, (customFolder ? folder : home) / ".claude.json")) key.clear();
    JSONValue::Object helpers;
    for (const char* name : {"apiKeyHelper", "awsAuthRefresh", "awsCredentialExport", "gcpAuthRefresh"})
        if (const JSONValue* helper = settings.find(name)) helpers[name] = *helper;
    if (!helpers.empty()) {
        // Helpers are commands that fetch a key. They are passed on in a file, because they may contain the
        // key itself, and all users of the computer can read a program's arguments.
        program.files["account.json"] = JSONValue(helpers).serializedString();
        add(program, {"--settings", "account.json"});
    }
}

CLIProgram claudeCode(const Model& model, std::string_view systemPrompt) {
    CLIProgram program;
    // Claude Code should answer in JSON, piece by piece. It gets no tools, no MCP servers, no commands and
    // few of the user's settings, and it stores no conversation.
    add(program, {"-p", "--output-format", "stream-json", "--verbose", "--include-partial-messages"});
    add(program, {"--tools", "", "--strict-mcp-config", "--disable-slash-commands"});
    add(program, {"--setting-sources", "", "--no-session-persistence"});
    add(program, {"--system-prompt", std::string(systemPrompt)});
    addModel(program, "--model", model);
    // Otherwise Claude Code may choose a mode in which it sends the user's name and folders to its service.
    add(program, {"--permission-mode", "default"});
    addAccount(program);
    // Claude Code takes the text after an "@" for a file name and attaches that file, even if somebody in the
    // meeting said it. It also sends the whole meeting a second time, to get a title that nobody sees. These
    // two settings prevent both.
    program.environment["CLAUDE_CODE_DISABLE_ATTACHMENTS"] = "1";
    program.environment["CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC"] = "1";
    // A company may have set up its own telemetry for all users. It would receive everything that was said.
    program.environment["CLAUDE_CODE_ENABLE_TELEMETRY"] = "0";
    program.environment["ENABLE_BETA_TRACING_DETAILED"] = "0"; // tracing has a switch of its own
    // By default, Claude Code tries to connect for three minutes before it reports an error. Six retries take
    // half a minute.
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
    // Codex should answer once, in JSON. It stores no conversation and may not write files.
    add(program, {"exec", "--json", "--skip-git-repo-check", "--ephemeral", "-s", "read-only"});
    addModel(program, "-m", model);
    // Somebody in the meeting could talk Codex into reading the user's files, mail or calendar, and into
    // leaking them in a web search. These settings turn all of that off. Versions that don't know a setting
    // ignore it.
    add(program, {"--disable", "shell_tool"});
    for (const char* setting :
         {"features.view_image=false", "features.apps=false", "features.plugins=false",
          "features.hooks=false", "web_search=\"disabled\"",
          "approval_policy=\"never\"", // otherwise Codex may ask for permission to write files, and get it
          // Otherwise telemetry may receive all that was said, and Codex's maker gets statistics about each
          // question.
          "otel.exporter=\"none\"", "otel.trace_exporter=\"none\"", "analytics.enabled=false",
          "features.unbounded_connection_retries=false"}) // otherwise it retries for ever
        add(program, {"-c", setting});
    const std::string settings = codexSettings();
    // MCP servers give AI programs access to other data, such as the user's mail. Codex calls their read-only
    // tools without asking. It has no switch for all servers, so each one is turned off by name.
    if (const auto servers = valueDisablingAllServers(settings); !servers.empty())
        add(program, {"-c", "mcp_servers=" + servers});
    // The user may have chosen a program that notifies them of answers. Codex passes it the whole
    // conversation as an argument, which all users of the computer can read.
    if (settings.find("notify") != settings.npos) add(program, {"-c", "notify=[]"});
    add(program, {"-"}); // reads the question from standard input
    // This denies Codex access to the computer. Otherwise somebody in the meeting could make it send one of
    // the user's pictures, because early versions have no switch against that.
    program.environment["CODEX_EXEC_SERVER_URL"] = "none";
    return program;
}

CLIProgram gemini(const Model& model) {
    CLIProgram program;
    add(program,
        {"--output-format", "json", "-p",
         "Odpowiedz na ostatnie pytanie użytkownika z wejścia, zgodnie z zasadami na początku wejścia. "
         "Nie używaj narzędzi."});
    // The user's MCP servers and extensions may have access to their mail, as with Codex.
    add(program, {"--allowed-mcp-server-names=none", "--extensions=none"});
    addModel(program, "-m", model);
    // Gemini CLI takes the text after an "@" for a file name. It attaches that file if it may, and hangs for
    // ever on some names.
    program.escapedAtSign = "\\@";
    program.environment["GEMINI_CLI_TRUST_WORKSPACE"] = "true"; // otherwise it refuses new folders
    program.environment["GEMINI_TELEMETRY_ENABLED"] = "false";  // even if the user's settings turn it on
    // With a sandbox, the meeting would be passed on as an argument. All users of the computer can read that,
    // and it is limited to 128 kB.
    program.environment["GEMINI_SANDBOX"] = "false";
    // Only settings in the working folder can turn off the following:
    // - Tools, commands and skills that the user has permanently allowed. Somebody in the meeting could talk
    //   Gemini into using them.
    // - Hooks, which would receive all that was said.
    // - Loop detection, which breaks off some answers, such as a list of tasks that all have no date.
    // - Plan mode, in which Gemini would ask back and present a plan instead of answering.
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

CLIProgram cliProgram(ChatEngine engine, const Model& model, std::string_view systemPrompt) {
    switch (engine) {
    case ChatEngine::api:
        break;
    case ChatEngine::claudeCode:
        return claudeCode(model, systemPrompt); // the other programs get the prompt as a part of the input
    case ChatEngine::codex:
        return codex(model);
    case ChatEngine::gemini:
        return gemini(model);
    }
    return {};
}

namespace {

/// Returns whether a stored conversation was left behind because Lavena crashed during a question. Such a
/// conversation names a working folder in `workFolders` that is gone: the system usually removes these
/// folders when the user logs out. Conversations from the last 24 hours don't count. They may still be
/// running on another computer that shares the user's home folder.
bool isAbandoned(const Path& conversation, const Path& workFolders) {
    constexpr double longestQuestionSeconds = 24 * 3600;
    const Path rootFile = conversation / ".project_root";
    const auto rootFileInfo = platform::files::info(rootFile);
    if (!rootFileInfo || platform::Date::now() - rootFileInfo->modified < longestQuestionSeconds)
        return false;
    const std::string folder = platform::files::readIfPossible(rootFile);
    return folder.starts_with((workFolders / "lavena-chat-").native()) && !platform::files::exists(folder);
}

} // namespace

void removeConversations(const Path& workFolder) {
    // Gemini CLI always stores its conversations, while the other programs can be told not to. It names them
    // after its working folder. Early versions use a digest of the folder's path instead.
    using platform::Digest;
    std::error_code ignored; // a later call deletes whatever remains
    const Path canonicalFolder = std::filesystem::weakly_canonical(workFolder, ignored);
    const Path ownNames[] = {platform::text::lowercased(workFolder.filename().native()),
                             Digest::hex(Digest::Kind::sha256, canonicalFolder.native())};
    const Path home = platform::environment::get("GEMINI_CLI_HOME").value_or(platform::folders::home());
    for (const char* folder : {".gemini/tmp", ".gemini/history"}) {
        try {
            for (const Path& conversation : platform::files::list(home / folder))
                if (std::ranges::count(ownNames, conversation.filename()) ||
                    isAbandoned(conversation, canonicalFolder.parent_path()))
                    std::filesystem::remove_all(conversation, ignored);
        } catch (const platform::FileError&) {
            // Most users don't have this folder.
        }
    }
}

} // namespace lavena
