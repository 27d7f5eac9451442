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
    static constexpr std::size_t longest = 32 << 20;

    /// Each of the characters `breaks` ends a line.
    LineSplitter(std::string_view breaks, std::function<void(std::string_view)> onLine)
        : breaks_(breaks), onLine_(std::move(onLine)) {}

    /// Throws LineTooLong beyond `longest` bytes without a break; nothing is kept then.
    void append(std::string_view bytes);
    /// Hands on what stands behind the last break, if anything does.
    void flush();

private:
    std::string breaks_;
    std::function<void(std::string_view)> onLine_;
    std::string begun_; ///< the line that has no end yet
};

} // namespace lavena
