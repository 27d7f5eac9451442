#pragma once

#include <cstdint>
#include <memory>
#include <optional>

namespace platform {

/// Counts completed work, including that of child counters. Copies share the same counter. Thread-safe.
class Progress {
public:
    explicit Progress(std::int64_t totalUnits = 0);

    std::int64_t totalUnits() const;
    void setTotalUnits(std::int64_t units);
    /// Returns the units counted directly, plus the full share of each finished child.
    std::int64_t completedUnits() const;
    void setCompletedUnits(std::int64_t units);

    /// Returns a value from 0 to 1, including the weighted fractions of the children. 0 unless the total is
    /// positive.
    double fractionCompleted() const;
    bool isFinished() const;

    /// Adds a child that accounts for `units` of this counter.
    void addChild(const Progress& child, std::int64_t units);

    /// Bytes per second, as last reported by a transfer; nullopt if there was none.
    std::optional<double> throughput() const;
    void setThroughput(std::optional<double> bytesPerSecond);

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace platform
