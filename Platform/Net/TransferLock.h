#pragma once

#include "Platform/System/Files.h"

#include <functional>
#include <mutex>
#include <optional>

namespace platform {

/// A lock that prevents two tasks or programs from downloading the same thing at the same time. Those that
/// wait for it can see the progress of its holder.
class TransferLock {
public:
    /// Waits until it has locked `file`, which is created if missing. Meanwhile, calls `onWait` with the
    /// holder's progress: once at first, and whenever it changes. Progress is from 0 to 1, or nullopt if
    /// unknown. Throws FileError and CancellationError.
    explicit TransferLock(const Path& file, const std::function<void(std::optional<double>)>& onWait = {});

    /// Reports progress, from 0 to 1, to those that wait. Thread-safe.
    void report(double fraction) const;

private:
    const Path file_;
    const FileLock lock_;
    mutable std::mutex mutex_;
    mutable int lastPercent_ = 0;
};

} // namespace platform
