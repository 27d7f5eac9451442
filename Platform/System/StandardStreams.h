#pragma once

#include <string_view>

/// What a program tells its terminal or pipe: written at once and whole, past any buffer. Any thread.
namespace platform::streams {

/// False when whoever reads the output has left. Throws FileError for other failures, as on a full disk.
bool writeOutput(std::string_view text);
/// Whether whoever reads the output has left; only a pipe's reader can.
bool isOutputAbandoned();
/// What can't be written there is lost: there is no other place to say so.
void writeErrors(std::string_view text);

} // namespace platform::streams
