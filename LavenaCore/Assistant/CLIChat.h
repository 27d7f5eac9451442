#pragma once

#include "LavenaCore/Assistant/ChatEngine.h"
#include "LavenaCore/Json/JSONValue.h"
#include "Platform/System/Path.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace lavena {

namespace CLIPrompt {

/// Returns a conversation as one text for a program's input. `system` is the system prompt, which has the
/// assistant's rules. It comes first, if given, and then the messages. Each is enclosed in tags.
std::string render(std::optional<std::string_view> system, const JSONValue::Array& messages);

} // namespace CLIPrompt

namespace CLIChat {

/// Asks a local AI program to answer the last message, and returns its answer. Blocks until the program has
/// ended; cancelling the task ends it. `system` is the system prompt, which has the assistant's rules.
/// `searchPath` is the program's variable PATH, as in CLIRunner::run.
///
/// If the program sends its answer in pieces, as Claude Code does, `onDelta` gets each piece on the caller's
/// thread. After a lost connection, Claude Code may send the same text again.
///
/// Throws CLIRunError if there is no answer, platform::HttpError (`offline` or `hostNotFound`) if Codex can't
/// find its service, and what CLIRunner::run throws.
std::string answer(ChatEngine engine, const platform::Path& executable,
                   const std::optional<std::string>& model, std::string_view system,
                   const JSONValue::Array& messages,
                   const std::function<void(std::string_view)>& onDelta = {},
                   const std::optional<std::string>& searchPath = std::nullopt);

} // namespace CLIChat

} // namespace lavena
