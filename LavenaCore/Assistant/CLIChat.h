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

/// Returns the whole conversation as one text with tags: the rules, if given, then the messages.
std::string render(std::optional<std::string_view> system, const JSONValue::Array& messages);

} // namespace CLIPrompt

namespace CLIChat {

/// Asks a local AI program and returns its answer. Blocks, and calls `onDelta` on the caller's thread with
/// each piece of text if the program streams its answer, as Claude Code does. `path` is the program's PATH,
/// by default CLILocator::shellPath().
///
/// Throws CLIRunError; platform::HttpError, `offline` or `hostNotFound`, if the program can't find its
/// service; and whatever else CLIRunner::run throws. Cancelling the task ends the program.
std::string answer(ChatEngine engine, const platform::Path& executable,
                   const std::optional<std::string>& model, std::string_view system,
                   const JSONValue::Array& messages,
                   const std::function<void(std::string_view)>& onDelta = {},
                   const std::optional<std::string>& path = std::nullopt);

} // namespace CLIChat

} // namespace lavena
