#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

/// Reads standard input, and writes to standard output and standard error. Writing is immediate, complete and
/// unbuffered. Works even if another program has made a shared terminal non-blocking. Several threads may
/// write, but their texts may mix.
namespace platform::streams {

/// Reads standard input line by line. Use one instance per process, on one thread.
class InputLines {
public:
    /// Truncates longer lines to `maxLength` + 1 bytes, so that the caller can tell.
    explicit InputLines(std::size_t maxLength) : maxLength_(maxLength) {}

    /// Returns a line without its line feed, or nullopt at the end. Throws FileError.
    std::optional<std::string> next();

private:
    const std::size_t maxLength_;
    std::string read_; ///< text read, but not returned yet
};

/// Writes to standard output. Returns false if the reader has gone. Throws FileError for other errors, such
/// as a full disk.
bool writeOutput(std::string_view text);
/// Returns whether standard output is a pipe whose reader has gone.
bool isOutputPipeBroken();
/// Writes to standard error. Ignores failures, as there is no other place to report them.
void writeStandardError(std::string_view text);

} // namespace platform::streams
