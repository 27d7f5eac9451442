#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace platform {

enum class LogLevel { debug, info, notice, warning, error, fault };

/// Writes one entry to the system's log: the journal or syslog, else standard error. Never standard output,
/// never throws. `subsystem` is like "com.example.app", `category` names the part of it. Any thread.
void log(LogLevel level, std::string_view subsystem, std::string_view category, std::string_view message);

/// Sends entries to a function instead, until the object dies. For tests.
class LogCapture {
public:
    struct Entry {
        LogLevel level;
        std::string subsystem, category, message;
    };
    explicit LogCapture(std::function<void(const Entry&)> receiver);
    LogCapture(const LogCapture&) = delete;
    ~LogCapture();
};

} // namespace platform
