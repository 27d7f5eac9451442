#pragma once

#include <array>
#include <optional>
#include <string_view>

namespace lavena {

/// The service or program that answers questions about a meeting. `api` is the Messages API, a web service.
/// The others are programs on this computer.
enum class ChatEngine { api, claudeCode, codex, gemini };

inline constexpr std::array allChatEngines{ChatEngine::api, ChatEngine::claudeCode, ChatEngine::codex,
                                           ChatEngine::gemini};

/// Returns the engine's name in the settings: "api", "claude-code", "codex" or "gemini".
std::string_view rawValue(ChatEngine engine);
std::optional<ChatEngine> chatEngineWithRawValue(std::string_view text);

/// Returns the program's file name, such as "claude"; nothing for the API.
std::optional<std::string_view> executable(ChatEngine engine);
/// Returns whether the system prompt, which has the assistant's rules, is part of the program's input. Claude
/// Code gets it as an argument instead.
bool systemInPrompt(ChatEngine engine);

} // namespace lavena
