#include "LavenaCore/Assistant/ChatEngine.h"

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

} // namespace lavena
