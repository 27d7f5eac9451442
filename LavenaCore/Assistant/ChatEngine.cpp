#include "LavenaCore/Assistant/ChatEngine.h"

#include "Platform/Text/WhiteSpace.h"

namespace lavena {

std::string_view rawValue(ChatEngine engine) {
    switch (engine) {
    case ChatEngine::api:
        return "api";
    case ChatEngine::claudeCode:
        return "claude-code";
    case ChatEngine::codex:
        return "codex";
    case ChatEngine::gemini:
        return "gemini";
    }
    return "";
}

std::optional<ChatEngine> chatEngineWithRawValue(std::string_view text) {
    for (const ChatEngine engine : allChatEngines)
        if (rawValue(engine) == text) return engine;
    return std::nullopt;
}

std::optional<std::string_view> executable(ChatEngine engine) {
    switch (engine) {
    case ChatEngine::api:
        break;
    case ChatEngine::claudeCode:
        return "claude";
    case ChatEngine::codex:
        return "codex";
    case ChatEngine::gemini:
        return "gemini";
    }
    return std::nullopt;
}

bool systemInPrompt(ChatEngine engine) { return engine == ChatEngine::codex || engine == ChatEngine::gemini; }

std::vector<std::string> arguments(ChatEngine engine, const std::optional<std::string>& model,
                                   std::string_view system) {
    std::vector<std::string> list;
    const auto addModel = [&](const char* option) {
        const std::string_view given = model ? *model : std::string_view();
        const auto name = platform::text::trimmed(given, platform::text::Space::blanks);
        if (!name.empty()) list.insert(list.end(), {option, std::string(name)});
    };
    switch (engine) {
    case ChatEngine::api:
        break;
    case ChatEngine::claudeCode:
        list = {"-p",
                "--output-format",
                "stream-json",
                "--verbose",
                "--include-partial-messages",
                "--tools",
                "",
                "--strict-mcp-config",
                "--disable-slash-commands",
                "--setting-sources",
                "",
                "--no-session-persistence",
                "--system-prompt",
                std::string(system)};
        addModel("--model");
        // In the mode that it may take by itself, it tells its service the user's name and folders.
        list.insert(list.end(), {"--permission-mode", "default"});
        break;
    case ChatEngine::codex:
        list = {"exec", "--json", "--skip-git-repo-check", "--ephemeral", "-s", "read-only"};
        addModel("-m");
        // Somebody in the meeting may talk it into reading the user's files, mail or calendar, and into
        // telling of them in a search of the web. Versions older than a setting ignore it.
        list.insert(list.end(), {"--disable", "shell_tool"});
        for (const char* setting :
             {"features.view_image=false", "features.apps=false", "features.plugins=false",
              "features.hooks=false", "web_search=\"disabled\"",
              "approval_policy=\"never\"",                    // else a reviewer may let it write files
              "otel.exporter=\"none\"",                       // else telemetry may get all that was said
              "features.unbounded_connection_retries=false"}) // else it waits for a network for ever
            list.insert(list.end(), {"-c", setting});
        list.push_back("-");
        break;
    case ChatEngine::gemini:
        // The user's servers and extensions may have his mail, see above.
        list = {
            "--output-format",
            "json",
            "-p",
            "Odpowiedz na ostatnie pytanie użytkownika z wejścia, zgodnie z zasadami na początku wejścia. "
            "Nie używaj narzędzi.",
            "--allowed-mcp-server-names=none",
            "--extensions=none"};
        addModel("-m");
        break;
    }
    return list;
}

} // namespace lavena
