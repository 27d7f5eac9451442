#pragma once

#include "Platform/System/Log.h"

#include <concepts>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

namespace tensyl {

/// The settings of all loggers of the speech engine. Nothing is logged until a level is set. Thread-safe.
class LoggingSettings {
public:
    enum class LogLevel { debug = 1, info, error, none };
    static std::optional<LogLevel> logLevel(int rawValue);

    /// Receives each message instead of the system's log, on the thread that logs it. So several calls may
    /// run at once.
    using Callback = std::function<void(const std::string&)>;

    static LogLevel logLevel();
    static void updateLogLevel(LogLevel level);
    static Callback loggingCallback();
    /// An empty callback restores the system's log.
    static void updateCallback(Callback callback);

    static bool isLoggingEnabled() { return logLevel() != LogLevel::none; }
    static bool isLoggingEnabled(LogLevel level);

    /// A part of a message. Numbers and Booleans become text as in source code: 2.5, 1.0, true.
    class Item {
    public:
        Item(std::string_view text) : text_(text) {}
        Item(const std::string& text) : text_(text) {}
        Item(const char* text) : text_(text) {}
        Item(bool value) : text_(value ? "true" : "false") {}
        Item(float value);
        Item(double value);
        template<std::integral T>
        Item(T value) : text_(std::to_string(value)) {}
        const std::string& text() const { return text_; }

    private:
        std::string text_;
    };

    /// Formats a line of a timing report: "  500.00 ms /      2 runs (  250.00 ms/run) 50.00%".
    static std::string formatTimeWithPercentage(double seconds, double runs, double fullPipelineMilliseconds);
    static std::uint64_t getMemoryUsage(); ///< resident memory in MiB

protected:
    static void write(std::string_view subsystem, std::string_view category,
                      std::initializer_list<Item> items, std::string_view separator, platform::LogLevel type,
                      std::string_view terminator);
};

/// The logger of one library. `Origin` names the subsystem and category of its entries in the system's log.
///
///     Logging::info("Loaded", count, "models in", seconds, "s");
template<class Origin>
class LoggingOf : public LoggingSettings {
public:
    /// Logs the items, separated by spaces.
    template<class... Items>
    static void debug(const Items&... items) {
        if (isLoggingEnabled(LogLevel::debug)) log({Item(items)...}, " ", platform::LogLevel::debug);
    }
    template<class... Items>
    static void info(const Items&... items) {
        if (isLoggingEnabled(LogLevel::info)) log({Item(items)...}, " ", platform::LogLevel::info);
    }
    template<class... Items>
    static void error(const Items&... items) {
        if (isLoggingEnabled(LogLevel::error)) log({Item(items)...}, " ", platform::LogLevel::error);
    }
    /// Logs the items, unless messages of this type are turned off. Faults count as errors, and notices and
    /// warnings as information.
    static void log(std::initializer_list<Item> items, std::string_view separator, platform::LogLevel type,
                    std::string_view terminator = "") {
        write(Origin::subsystem, Origin::category, items, separator, type, terminator);
    }
    /// Logs "MESSAGE - Memory usage: N MB" at debug level.
    static void logCurrentMemoryUsage(std::string_view message) {
        debug(std::string(message) + " - Memory usage:", getMemoryUsage(), "MB");
    }
};

struct TensylOrigin {
    static constexpr std::string_view subsystem = "com.tensyl.tensylcore", category = "Tensyl";
};
using Logging = LoggingOf<TensylOrigin>;

} // namespace tensyl
