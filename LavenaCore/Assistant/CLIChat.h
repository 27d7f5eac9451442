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

/// The whole conversation as one text with tags: the rules, if given, then the messages.
std::string render(std::optional<std::string_view> system, const JSONValue::Array& messages);

} // namespace CLIPrompt

namespace CLIChat {

/// Asks a local AI program and returns its answer. Blocks its thread, and calls `onDelta` there with each
/// piece of text, if the program tells its answer in pieces: Claude Code does. Without `path` the program
/// gets CLILocator::shellPath().
///
/// Throws CLIRunError, and platform::HttpError when the program looks for its service in vain, `offline` or
/// `hostNotFound`; what else CLIRunner::run throws passes through. A cancelled task ends the program.
std::string answer(ChatEngine engine, const platform::Path& executable,
                   const std::optional<std::string>& model, std::string_view system,
                   const JSONValue::Array& messages,
                   const std::function<void(std::string_view)>& onDelta = {},
                   const std::optional<std::string>& path = std::nullopt);

} // namespace CLIChat

} // namespace lavena
