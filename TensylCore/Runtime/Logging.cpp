#include "TensylCore/Runtime/Logging.h"

#include "Platform/System/Host.h"
#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

#include <mutex>

namespace tensyl {

namespace {

struct State {
    Logging::LogLevel logLevel = Logging::LogLevel::none;
    Logging::Callback loggingCallback;
};

std::mutex mutex;

State& state() {
    static auto* const value = new State; // threads may log until the very end of the process
    return *value;
}

template<class Use>
auto withState(Use use) {
    std::lock_guard lock(mutex);
    return use(state());
}

Logging::LogLevel levelOf(platform::LogLevel type) {
    switch (type) {
    case platform::LogLevel::debug:
        return Logging::LogLevel::debug;
    case platform::LogLevel::error:
    case platform::LogLevel::fault:
        return Logging::LogLevel::error;
    default:
        return Logging::LogLevel::info;
    }
}

} // namespace

Logging::Item::Item(float value) : text_(platform::numbers::shortest(value, true)) {}
Logging::Item::Item(double value) : text_(platform::numbers::shortest(value, true)) {}

std::optional<Logging::LogLevel> Logging::logLevel(int rawValue) {
    if (rawValue < int(LogLevel::debug) || rawValue > int(LogLevel::none)) return std::nullopt;
    return LogLevel(rawValue);
}

Logging::LogLevel Logging::logLevel() {
    return withState([](State& state) { return state.logLevel; });
}

void Logging::updateLogLevel(LogLevel level) {
    withState([&](State& state) { state.logLevel = level; });
}

Logging::Callback Logging::loggingCallback() {
    return withState([](State& state) { return state.loggingCallback; });
}

void Logging::updateCallback(Callback callback) {
    // The old one is destroyed behind the lock: it may own anything.
    withState([&](State& state) { std::swap(state.loggingCallback, callback); });
}

bool Logging::isLoggingEnabled(LogLevel level) {
    const LogLevel configured = logLevel();
    return configured != LogLevel::none && configured <= level;
}

void Logging::log(std::initializer_list<Item> items, std::string_view separator, platform::LogLevel type,
                  std::string_view terminator) {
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
        platform::log(type, "com.tensyl.tensylcore", "Tensyl", text);
}

void Logging::logCurrentMemoryUsage(std::string_view message) {
    debug(fmt::format("{} - Memory usage: {} MB", message, getMemoryUsage()));
}

std::uint64_t Logging::getMemoryUsage() { return platform::host::memoryInUse() >> 20; }

std::string Logging::formatTimeWithPercentage(double seconds, double runs, double fullPipelineMilliseconds) {
    const double milliseconds = seconds * 1000;
    return fmt::format("{:>8.2f} ms / {:>6.0f} runs ({:>8.2f} ms/run) {:>5.2f}%", milliseconds, runs,
                       runs > 0 ? milliseconds / runs : 0, milliseconds / fullPipelineMilliseconds * 100);
}

} // namespace tensyl
