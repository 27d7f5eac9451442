#pragma once

#include "Platform/System/Error.h"

#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <utility>

namespace lavena {

class LineTooLong : public platform::Error {
public:
    LineTooLong() : Error("A line without end.") {}
};

/// Cuts bytes that arrive in pieces into lines of valid UTF-8. One thread at a time.
class LineSplitter {
public:
    static constexpr std::size_t maxLineBytes = 32 << 20;

    /// Each of the characters `breaks` ends a line.
    LineSplitter(std::string_view breaks, std::function<void(std::string_view)> onLine)
        : breaks_(breaks), onLine_(std::move(onLine)) {}

    /// Throws LineTooLong after more than `maxLineBytes` bytes without a break, and discards them.
    void append(std::string_view bytes);
    /// Passes on what follows the last break, if anything.
    void flush();

private:
    std::string breaks_;
    std::function<void(std::string_view)> onLine_;
    std::string partialLine_; ///< the line whose end hasn't arrived yet
};

} // namespace lavena
