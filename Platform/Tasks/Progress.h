#pragma once

#include <cstdint>
#include <memory>
#include <optional>

namespace platform {

/// A counter of work done, with children that fill their share of it. Copies are the same counter. Any
/// thread.
class Progress {
public:
    explicit Progress(std::int64_t totalUnits = 0);

    std::int64_t totalUnits() const;
    void setTotalUnits(std::int64_t units);
    /// What was counted here directly, and the full share of each finished child.
    std::int64_t completedUnits() const;
    void setCompletedUnits(std::int64_t units);

    /// 0 to 1, the children's fractions included by their weight; 0 while the total is not positive.
    double fractionCompleted() const;
    bool isFinished() const;

    /// The child's completion counts for `units` of this counter.
    void addChild(const Progress& child, std::int64_t units);

    /// Bytes a second, as the last transfer told; nothing if none did.
    std::optional<double> throughput() const;
    void setThroughput(std::optional<double> bytesPerSecond);

private:
    struct State;
    std::shared_ptr<State> state_;
};

} // namespace platform
