#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace platform {

enum class LogLevel { debug, info, notice, warning, error, fault };

/// Writes one entry to the system's log: the journal or syslog; where there is neither, notices and worse go
/// to standard error. Never standard output, never throws. `subsystem` is like "com.example.app", `category`
/// names the part of it. `isShown` says that the caller writes the entry to standard error himself. Any
/// thread.
void log(LogLevel level, std::string_view subsystem, std::string_view category, std::string_view message,
         bool isShown = false);

/// Sends entries to a function instead, one at a time, until the object dies; the innermost counts. For
/// tests.
class LogCapture {
public:
    struct Entry {
        LogLevel level;
        std::string subsystem, category, message;
    };
    explicit LogCapture(std::function<void(const Entry&)> receiver);
    LogCapture(const LogCapture&) = delete;
    ~LogCapture();

private:
    friend void log(LogLevel, std::string_view, std::string_view, std::string_view, bool);
    std::function<void(const Entry&)> receiver_;
    LogCapture* previous_;
};

} // namespace platform
