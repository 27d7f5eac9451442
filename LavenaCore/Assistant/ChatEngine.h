#pragma once

#include <array>
#include <optional>
#include <string_view>

namespace lavena {

/// Who answers questions about a meeting: the Messages API, or a program on this computer.
enum class ChatEngine { api, claudeCode, codex, gemini };

inline constexpr std::array allChatEngines{ChatEngine::api, ChatEngine::claudeCode, ChatEngine::codex,
                                           ChatEngine::gemini};

/// "api", "claude-code", "codex", "gemini", as the settings store them.
std::string_view rawValue(ChatEngine engine);
std::optional<ChatEngine> chatEngineWithRawValue(std::string_view text);

/// The program's file name: "claude", "codex", "gemini"; nothing for the API.
std::optional<std::string_view> executable(ChatEngine engine);
/// Returns whether the program gets the system prompt at the start of its input; otherwise it is an argument.
bool systemInPrompt(ChatEngine engine);

} // namespace lavena
