#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

/// What a program hears from its terminal or pipe and tells it. Written at once and whole, past any buffer;
/// whoever shares the terminal may have set it to not wait: it is waited for all the same. Any thread.
namespace platform::streams {

/// The lines of standard input, one reader for a process. One thread.
class InputLines {
public:
    /// Of a longer line `longest` bytes and one more are given, so that it shows; the rest is passed over.
    explicit InputLines(std::size_t longest) : longest_(longest) {}

    /// Without its line feed; nothing at the end. Throws FileError.
    std::optional<std::string> next();

private:
    const std::size_t longest_;
    std::string read_; ///< and not yet given
};

/// False when whoever reads the output has left. Throws FileError for other failures, as on a full disk.
bool writeOutput(std::string_view text);
/// Whether whoever reads the output has left; only a pipe's reader can.
bool isOutputAbandoned();
/// What can't be written there is lost: there is no other place to say so.
void writeErrors(std::string_view text);

} // namespace platform::streams
