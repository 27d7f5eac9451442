#pragma once

#include "LavenaCore/Assistant/ChatEngine.h"
#include "Platform/System/Path.h"

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// How to run a local AI program. The program should only answer. It should neither store what was said nor
/// pass it on to anybody but its own service.
struct CLIProgram {
    std::vector<std::string> arguments;
    std::map<std::string, std::string> environment; ///< variables that override this process's own
    std::map<std::string, std::string> files; ///< files to create in the working folder: contents by path
    /// What to write for "@" in the input, if the program would take the text after it for a file name.
    std::string escapedAtSign = "@";
};

/// Returns how to run the engine's program. If the model is blank or missing, the program uses its default.
/// The system prompt has the assistant's rules. Only Claude Code gets it as an argument; for other programs,
/// CLIPrompt::render puts it into the input.
///
/// Some of the user's own settings for the program are passed on. Throws platform::FileError if those for
/// Codex can't be read.
CLIProgram cliProgram(ChatEngine engine, const std::optional<std::string>& model,
                      std::string_view systemPrompt);

/// Deletes the conversations that a program has stored in the user's home while working in `workFolder`, and
/// old ones left behind when Lavena crashed. The folder may already be deleted. Never throws.
void removeConversations(const platform::Path& workFolder);

} // namespace lavena
