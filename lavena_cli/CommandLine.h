#pragma once

#include <string>
#include <vector>

namespace lavena::cli {

/// Runs the command that the words after the program's name ask for. Returns the exit status.
int run(std::vector<std::string> words);

/// The help text.
std::string usage();

} // namespace lavena::cli
