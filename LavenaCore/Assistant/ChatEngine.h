#pragma once

#include <array>
#include <optional>
#include <string_view>

namespace lavena {

/// Who answers questions about a meeting.
enum class ChatEngine { api, claudeCode, codex, gemini };

inline constexpr std::array allChatEngines{ChatEngine::api, ChatEngine::claudeCode, ChatEngine::codex,
                                           ChatEngine::gemini};

/// "api", "claude-code", "codex", "gemini", as the settings store them.
std::string_view rawValue(ChatEngine engine);
std::optional<ChatEngine> chatEngineWithRawValue(std::string_view text);

} // namespace lavena
