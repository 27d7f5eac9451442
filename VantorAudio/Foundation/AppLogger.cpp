#include "VantorAudio/Foundation/AppLogger.h"

#include "Platform/System/Date.h"
#include "Platform/System/Log.h"

#include <fmt/format.h>

#include <unistd.h>

#include <array>
#include <utility>

namespace vantor {
namespace {

struct Shared {
    std::mutex mutex;
    AppLogger::Configuration configuration;
    std::string defaultSubsystem = "com.vantorinference";
};

Shared& shared() {
    static Shared instance;
    return instance;
}

struct LevelInfo {
    platform::LogLevel systemLevel; ///< its level in the system's log, where warnings are errors
    std::string_view name;
};
constexpr std::array<LevelInfo, 6> levels{{{platform::LogLevel::debug, "DEBUG"},
                                           {platform::LogLevel::info, "INFO"},
                                           {platform::LogLevel::notice, "NOTICE"},
                                           {platform::LogLevel::error, "WARN"},
                                           {platform::LogLevel::error, "ERROR"},
                                           {platform::LogLevel::fault, "FAULT"}}};
const LevelInfo& infoOf(AppLogger::Level level) { return levels[std::size_t(level)]; }

/// Writes a message to standard error. Does so in a single call, so that lines of different threads don't
/// mix. A failure is ignored, because there is no other place to report it.
void writeLine(AppLogger::Level level, std::string_view category, std::string_view message) {
    const std::string line = fmt::format("[{}] [{}] [VantorAudio.{}] {}\n",
                                         platform::calendar::format(platform::Date::now(), "HH:mm:ss.SSS"),
                                         infoOf(level).name, category, message);
    [[maybe_unused]] const ssize_t ignored = ::write(STDERR_FILENO, line.data(), line.size());
}

} // namespace

AppLogger::Configuration AppLogger::configuration() {
    std::lock_guard lock(shared().mutex);
    return shared().configuration;
}

void AppLogger::setConfiguration(const Configuration& configuration) {
    std::lock_guard lock(shared().mutex);
    shared().configuration = configuration;
}

std::string AppLogger::defaultSubsystem() {
    std::lock_guard lock(shared().mutex);
    return shared().defaultSubsystem;
}

void AppLogger::setDefaultSubsystem(std::string subsystem) {
    std::lock_guard lock(shared().mutex);
    shared().defaultSubsystem = std::move(subsystem);
}

AppLogger::AppLogger(std::string category) : AppLogger(defaultSubsystem(), std::move(category)) {}

AppLogger::AppLogger(std::string subsystem, std::string category)
    : subsystem_(std::move(subsystem)), category_(std::move(category)) {}

void AppLogger::log(Level level, std::string_view message) const {
    const Configuration current = configuration();
    if (level < current.minimumLevel) return;
    // `writeLine` prints to standard error. If there is no system log, `platform::log` would print there,
    // too, but `isPrinted` prevents that.
    const bool isPrinted = current.mirrorsToConsole && level >= Level::warning;
    platform::log(infoOf(level).systemLevel, subsystem_, category_, message, isPrinted);
    if (isPrinted) writeLine(level, category_, message);
}

void LogConsole::write(AppLogger::Level level, std::string_view category, std::string_view message) {
    std::lock_guard lock(mutex_);
    writeLine(level, category, message);
}

} // namespace vantor
