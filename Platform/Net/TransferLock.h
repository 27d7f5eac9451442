#pragma once

#include "Platform/System/Files.h"

#include <functional>
#include <mutex>
#include <optional>

namespace platform {

/// Lets one task or program at a time bring something to the disk, and those who wait see how far it is.
class TransferLock {
public:
    /// Waits until `file`, which is made if missing, is free. Meanwhile calls `onWait`: once at first, and
    /// whenever the other one has told another fraction. Throws CancellationError.
    explicit TransferLock(const Path& file, const std::function<void(std::optional<double>)>& onWait = {});

    /// For those who wait. Any thread.
    void report(double fraction) const;

private:
    const Path file_;
    const FileLock lock_;
    mutable std::mutex mutex_;
    mutable int lastPercent_ = 0;
};

} // namespace platform
