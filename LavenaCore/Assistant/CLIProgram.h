#pragma once

#include "LavenaCore/Assistant/ChatEngine.h"
#include "Platform/System/Path.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// How to run a local AI program so that it only answers, and neither keeps what was said nor passes it on.
struct CLIProgram {
    std::vector<std::string> arguments;
    std::map<std::string, std::string> environment; ///< overrides this process's own
    std::map<std::string, std::string> files;       ///< contents by path, relative to its working folder
    std::string escapedAt = "@"; ///< replaces each "@" in its input; the answer may contain it, too
};

/// Returns how to run the engine's program. If the model is blank or missing, the program uses its own
/// default. Reads the user's settings of the program.
CLIProgram cliProgram(ChatEngine engine, const std::optional<std::string>& model, std::string_view system);

/// Removes what a program has stored in the user's home about its work in that folder, which must be gone
/// already, and about questions during which Lavena crashed. Never throws.
void removeConversations(const platform::Path& workFolder);

} // namespace lavena
