#pragma once

#include "LavenaCore/Assistant/ChatEngine.h"
#include "Platform/System/Path.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// How a local AI program is run, so that it does nothing but answer, and neither keeps what was said nor
/// tells others.
struct CLIProgram {
    std::vector<std::string> arguments;
    std::map<std::string, std::string> environment; ///< goes before this process's own
    std::map<std::string, std::string> files; ///< the texts, by their paths in the folder where it works
    std::string at = "@"; ///< what its input has in place of each "@"; the answer may repeat that
};

/// What is known of each program's habits. A blank model counts as none: the program then takes its own.
/// Reads what the user has set in the program itself.
CLIProgram cliProgram(ChatEngine engine, const std::optional<std::string>& model, std::string_view system);

/// Removes what a program has kept in the user's home of its work in that folder, which is gone by then, and
/// of questions during which this one crashed. Never throws.
void removeConversations(const platform::Path& workFolder);

} // namespace lavena
