#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

/// Standard input, output and error. Writes are immediate, complete and unbuffered. Another program that
/// shares the terminal may have made it non-blocking; these functions wait all the same. Thread-safe.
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
    std::string read_; ///< read, but not returned yet
};

/// Returns false if the reader has gone. Throws FileError for other errors, such as a full disk.
bool writeOutput(std::string_view text);
/// Whether the reader of the output has gone, which only happens with a pipe.
bool isOutputPipeBroken();
/// Ignores errors, as there is no other place to report them.
void writeErrors(std::string_view text);

} // namespace platform::streams
