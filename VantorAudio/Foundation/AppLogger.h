#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace vantor {

/// The toolkit's logger. It writes to the system's log, and warnings and errors to standard error, too. Every
/// component has one with its own category. Never throws; thread-safe.
class AppLogger {
public:
    enum class Level { debug, info, notice, warning, error, fault };
    /// Returns nothing for values outside 0 to 5.
    static constexpr std::optional<Level> level(int rawValue) {
        return rawValue >= 0 && rawValue <= int(Level::fault) ? std::optional(Level(rawValue)) : std::nullopt;
    }

    /// Applies to the whole process.
    struct Configuration {
        Level minimumLevel = Level::debug;
        bool mirrorsToConsole = true;
        bool operator==(const Configuration&) const = default;
    };
    static Configuration configuration();
    static void setConfiguration(const Configuration& configuration);

    /// The subsystem of loggers that are created from now on.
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

/// Writes lines to standard error in the same format as the loggers, one at a time. Thread-safe.
class LogConsole {
public:
    void write(AppLogger::Level level, std::string_view category, std::string_view message);

private:
    std::mutex mutex_;
};

} // namespace vantor
