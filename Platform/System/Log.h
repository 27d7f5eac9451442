#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace platform {

enum class LogLevel { debug, info, notice, warning, error, fault };

/// Writes an entry to the system's log, which is the journal or syslog. If there is neither, writes notices
/// and worse to standard error. `subsystem` names the program or library, as in "com.example.app", and
/// `category` a part of it. Set `callerPrints` if the caller writes the entry to standard error itself. Never
/// throws. Thread-safe.
void log(LogLevel level, std::string_view subsystem, std::string_view category, std::string_view message,
         bool callerPrints = false);

/// For tests: passes log entries to a function instead, one at a time, as long as the object exists. If there
/// are several such objects, only the latest gets the entries.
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
