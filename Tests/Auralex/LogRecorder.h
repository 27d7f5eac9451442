#pragma once

#include "TensylCore/Runtime/Logging.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

namespace auralex {

/// Collects everything that is logged as long as this object exists.
class LogRecorder {
public:
    explicit LogRecorder(tensyl::Logging::LogLevel level = tensyl::Logging::LogLevel::debug) {
        tensyl::Logging::updateLogLevel(level);
        tensyl::Logging::updateCallback([this](const std::string& text) {
            std::lock_guard lock(mutex_);
            texts_.push_back(text);
        });
    }
    LogRecorder(const LogRecorder&) = delete;
    ~LogRecorder() {
        tensyl::Logging::updateCallback({});
        tensyl::Logging::updateLogLevel(tensyl::Logging::LogLevel::none);
    }

    std::vector<std::string> texts() const {
        std::lock_guard lock(mutex_);
        return texts_;
    }
    bool has(const std::string& text) const {
        const auto all = texts();
        return std::find(all.begin(), all.end(), text) != all.end();
    }

private:
    mutable std::mutex mutex_;
    std::vector<std::string> texts_;
};

} // namespace auralex
