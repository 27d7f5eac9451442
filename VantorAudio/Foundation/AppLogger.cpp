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

struct LevelOutput {
    platform::LogLevel systemLevel;
    std::string_view name;
};

/// How each level is written, in the order of AppLogger::Level. Warnings are errors in the system's log.
constexpr std::array<LevelOutput, 6> outputs{{{platform::LogLevel::debug, "DEBUG"},
                                              {platform::LogLevel::info, "INFO"},
                                              {platform::LogLevel::notice, "NOTICE"},
                                              {platform::LogLevel::error, "WARN"},
                                              {platform::LogLevel::error, "ERROR"},
                                              {platform::LogLevel::fault, "FAULT"}}};

/// Writes a message to standard error. Does so in a single call, so that lines of different threads don't
/// mix. A failure is ignored, because there is no other place to report it.
void writeLine(AppLogger::Level level, std::string_view category, std::string_view message) {
    const std::string line = fmt::format("[{}] [{}] [VantorAudio.{}] {}\n",
                                         platform::calendar::format(platform::Date::now(), "HH:mm:ss.SSS"),
                                         outputs[std::size_t(level)].name, category, message);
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
    const bool isMirrored = current.mirrorsToConsole && level >= Level::warning;
    platform::log(outputs[std::size_t(level)].systemLevel, subsystem_, category_, message, isMirrored);
    if (isMirrored) writeLine(level, category_, message);
}

void LogConsole::write(AppLogger::Level level, std::string_view category, std::string_view message) {
    std::lock_guard lock(mutex_);
    writeLine(level, category, message);
}

} // namespace vantor
