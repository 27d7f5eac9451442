#pragma once

#include "LavenaCore/Assistant/CLIRunner.h"

#include <array>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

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
/// Whether the program reads the system prompt at the head of its input; if not, it is an argument.
bool systemInPrompt(ChatEngine engine);

/// How a local program is asked, so that it does nothing but answer, and neither keeps what was said nor
/// tells others. What is known of a program's habits stands in its own function in ChatEngine.cpp.
struct CLIProgram : CLIRunner::Surroundings {
    std::vector<std::string> arguments;
    std::string at = "@"; ///< what the prompt has in place of each "@"; the answer may repeat that
};
/// A blank model counts as none: the program then takes its own.
CLIProgram cliProgram(ChatEngine engine, const std::optional<std::string>& model, std::string_view system);
/// Its arguments, without those that the user's own settings call for.
std::vector<std::string> arguments(ChatEngine engine, const std::optional<std::string>& model,
                                   std::string_view system);

} // namespace lavena
