#include "VantorAudio/Foundation/AppLogger.h"

#include "Platform/System/Date.h"
#include "Platform/System/Log.h"

#include <fmt/format.h>

#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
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

constexpr std::array<LevelOutput, 6> outputs{{{platform::LogLevel::debug, "DEBUG"},
                                              {platform::LogLevel::info, "INFO"},
                                              {platform::LogLevel::notice, "NOTICE"},
                                              {platform::LogLevel::error, "WARN"},
                                              {platform::LogLevel::error, "ERROR"},
                                              {platform::LogLevel::fault, "FAULT"}}};

/// One write keeps the lines of several threads apart. A closed standard error is no reason to stop;
/// `complaint` then goes to standard output.
void writeLine(AppLogger::Level level, std::string_view category, std::string_view message,
               const char* complaint) {
    const std::string line = fmt::format("[{}] [{}] [VantorAudio.{}] {}\n",
                                         platform::calendar::format(platform::Date::now(), "HH:mm:ss.SSS"),
                                         outputs[std::size_t(level)].name, category, message);
    if (::write(STDERR_FILENO, line.data(), line.size()) < 0)
        std::puts(fmt::format("{}: {}", complaint, strerrordesc_np(errno)).c_str());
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
    platform::log(outputs[std::size_t(level)].systemLevel, subsystem_, category_, message);
    if (current.mirrorsToConsole && level >= Level::warning)
        writeLine(level, category_, message, "Failed to write to stderr");
}

void LogConsole::write(AppLogger::Level level, std::string_view category, std::string_view message) {
    std::lock_guard lock(mutex_);
    writeLine(level, category, message, "Fatal: Failed to write to standard error. Underlying error");
}

} // namespace vantor
