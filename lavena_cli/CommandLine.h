#pragma once

#include <string>
#include <vector>

namespace lavena::cli {

/// Does what the words behind the program's name ask for. Returns the exit status.
int run(std::vector<std::string> words);

/// How the program is called.
std::string usage();

} // namespace lavena::cli
