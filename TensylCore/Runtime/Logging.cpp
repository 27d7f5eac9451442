#include "TensylCore/Runtime/Logging.h"

#include "Platform/System/Host.h"
#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

#include <mutex>

namespace tensyl {

namespace {

struct State {
    LoggingSettings::LogLevel logLevel = LoggingSettings::LogLevel::none;
    LoggingSettings::Callback loggingCallback;
};

std::mutex mutex;

State& state() {
    static auto* const value = new State; // never destroyed: threads may log until the process ends
    return *value;
}

template<class Use>
auto withState(Use use) {
    std::lock_guard lock(mutex);
    return use(state());
}

LoggingSettings::LogLevel levelOf(platform::LogLevel type) {
    switch (type) {
    case platform::LogLevel::debug:
        return LoggingSettings::LogLevel::debug;
    case platform::LogLevel::error:
    case platform::LogLevel::fault:
        return LoggingSettings::LogLevel::error;
    default:
        return LoggingSettings::LogLevel::info;
    }
}

} // namespace

LoggingSettings::Item::Item(float value) : text_(platform::numbers::toText(value, /*keepsPointZero=*/true)) {}
LoggingSettings::Item::Item(double value)
    : text_(platform::numbers::toText(value, /*keepsPointZero=*/true)) {}

std::optional<LoggingSettings::LogLevel> LoggingSettings::logLevel(int rawValue) {
    if (rawValue < int(LogLevel::debug) || rawValue > int(LogLevel::none)) return std::nullopt;
    return LogLevel(rawValue);
}

LoggingSettings::LogLevel LoggingSettings::logLevel() {
    return withState([](State& state) { return state.logLevel; });
}

void LoggingSettings::updateLogLevel(LogLevel level) {
    withState([&](State& state) { state.logLevel = level; });
}

LoggingSettings::Callback LoggingSettings::loggingCallback() {
    return withState([](State& state) { return state.loggingCallback; });
}

void LoggingSettings::updateCallback(Callback callback) {
    // The old callback is destroyed after the lock is released, because its destructor may log something.
    withState([&](State& state) { std::swap(state.loggingCallback, callback); });
}

bool LoggingSettings::isLoggingEnabled(LogLevel level) {
    const LogLevel configured = logLevel();
    return configured != LogLevel::none && configured <= level;
}

void LoggingSettings::write(std::string_view subsystem, std::string_view category,
                            std::initializer_list<Item> items, std::string_view separator,
                            platform::LogLevel type, std::string_view terminator) {
    const State current = withState([](State& state) { return state; });
    if (current.logLevel == LogLevel::none || current.logLevel > levelOf(type)) return;

    std::string text;
    for (const Item& item : items) {
        if (&item != items.begin()) text += separator;
        text += item.text();
    }
    text += terminator;
    if (current.loggingCallback)
        current.loggingCallback(text);
    else
        platform::log(type, subsystem, category, text);
}

std::uint64_t LoggingSettings::getMemoryUsage() { return platform::host::residentMemory() / (1024 * 1024); }

std::string LoggingSettings::formatTimeWithPercentage(double seconds, double runs,
                                                      double fullPipelineMilliseconds) {
    const double milliseconds = seconds * 1000;
    return fmt::format("{:>8.2f} ms / {:>6.0f} runs ({:>8.2f} ms/run) {:>5.2f}%", milliseconds, runs,
                       runs > 0 ? milliseconds / runs : 0, milliseconds / fullPipelineMilliseconds * 100);
}

} // namespace tensyl
