#include "LavenaCore/Assistant/ChatEngine.h"

namespace lavena {

namespace {

struct Names {
    std::string_view rawValue;
    std::optional<std::string_view> executable;
};
/// The names of each engine, in the order of ChatEngine.
constexpr std::array<Names, allChatEngines.size()> names{
    {{"api", {}}, {"claude-code", "claude"}, {"codex", "codex"}, {"gemini", "gemini"}}};

} // namespace

std::string_view rawValue(ChatEngine engine) { return names[int(engine)].rawValue; }
std::optional<std::string_view> executable(ChatEngine engine) { return names[int(engine)].executable; }

std::optional<ChatEngine> chatEngineWithRawValue(std::string_view text) {
    for (const ChatEngine engine : allChatEngines)
        if (rawValue(engine) == text) return engine;
    return std::nullopt;
}

/// Not for the API, which has a field for the system prompt, nor for Claude Code, which has an option.
bool systemInPrompt(ChatEngine engine) { return engine == ChatEngine::codex || engine == ChatEngine::gemini; }

} // namespace lavena
