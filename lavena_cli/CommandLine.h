#pragma once

#include <string>
#include <vector>

namespace lavena::cli {

/// Runs a command and returns the program's exit status. `words` are the program's arguments.
int run(std::vector<std::string> words);

/// Returns the help text.
std::string usage();

} // namespace lavena::cli
