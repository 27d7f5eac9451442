#pragma once

#include "Platform/System/Files.h"

#include <functional>
#include <mutex>
#include <optional>

namespace platform {

/// Ensures that only one task or program at a time downloads something. Those that wait can see its progress.
class TransferLock {
public:
    /// Locks `file`, which is created if missing. While waiting, calls `onWait`: once at first, and whenever
    /// the holder of the lock reports new progress. Throws CancellationError.
    explicit TransferLock(const Path& file, const std::function<void(std::optional<double>)>& onWait = {});

    /// Reports progress to those that wait. Thread-safe.
    void report(double fraction) const;

private:
    const Path file_;
    const FileLock lock_;
    mutable std::mutex mutex_;
    mutable int lastPercent_ = 0;
};

} // namespace platform
