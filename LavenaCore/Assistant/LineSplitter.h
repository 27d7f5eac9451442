#pragma once

#include "Platform/System/Error.h"

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

namespace lavena {

/// Thrown if a line, or a JSON document that CLIOutputParser reads, exceeds LineSplitter::maxLineBytes.
class LineTooLong : public platform::Error {
public:
    LineTooLong() : Error("A line is too long.") {}
};

/// Splits a stream of bytes into lines, and repairs invalid UTF-8 in them. Not thread-safe.
class LineSplitter {
public:
    static constexpr std::size_t maxLineBytes = 32 << 20; ///< 32 MB

    /// Each of the `breakCharacters` ends a line. `onLine` gets the lines without these characters.
    LineSplitter(std::string_view breakCharacters, std::function<void(std::string_view)> onLine)
        : breakCharacters_(breakCharacters), onLine_(std::move(onLine)) {}

    /// Adds bytes and passes on the lines that they complete. Throws LineTooLong if the unfinished line
    /// exceeds `maxLineBytes`, and discards it.
    void append(std::string_view bytes);
    /// Passes on the text after the last break, if any.
    void flush();

private:
    std::string breakCharacters_;
    std::function<void(std::string_view)> onLine_;
    std::string partialLine_; ///< the line whose end hasn't arrived yet
};

} // namespace lavena
