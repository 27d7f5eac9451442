#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace vantor {

/// Writes messages of the toolkit to the system's log. Warnings and errors also go to standard error. Every
/// component has a logger with its own category. Never throws; thread-safe.
class AppLogger {
public:
    enum class Level { debug, info, notice, warning, error, fault };
    /// Returns the level with this number: 0 is `debug` and 5 is `fault`. Returns nothing for other numbers.
    static constexpr std::optional<Level> level(int rawValue) {
        return rawValue >= 0 && rawValue <= int(Level::fault) ? std::optional(Level(rawValue)) : std::nullopt;
    }

    /// The settings of all loggers in this process.
    struct Configuration {
        Level minimumLevel = Level::debug;
        bool mirrorsToConsole = true; ///< also writes warnings and errors to standard error
        bool operator==(const Configuration&) const = default;
    };
    static Configuration configuration();
    static void setConfiguration(const Configuration& configuration);

    /// Get and set the subsystem of new loggers. In the system's log, the subsystem names the program or
    /// library that wrote a message, and the category its part.
    static std::string defaultSubsystem();
    static void setDefaultSubsystem(std::string subsystem);

    explicit AppLogger(std::string category);
    AppLogger(std::string subsystem, std::string category);

    const std::string& subsystem() const { return subsystem_; }
    const std::string& category() const { return category_; }

    void debug(std::string_view message) const { log(Level::debug, message); }
    void info(std::string_view message) const { log(Level::info, message); }
    void notice(std::string_view message) const { log(Level::notice, message); }
    void warning(std::string_view message) const { log(Level::warning, message); }
    void error(std::string_view message) const { log(Level::error, message); }
    void fault(std::string_view message) const { log(Level::fault, message); }
    void log(Level level, std::string_view message) const;

private:
    std::string subsystem_;
    std::string category_;
};

/// Writes messages to standard error in the same format as the loggers, but not to the system's log.
/// Thread-safe: lines of different threads don't mix.
class LogConsole {
public:
    void write(AppLogger::Level level, std::string_view category, std::string_view message);

private:
    std::mutex mutex_;
};

} // namespace vantor
