#pragma once

#include "Platform/Tasks/Cancellation.h"

#include <mutex>
#include <utility>

namespace platform {

/// Keeps track of the running operations on an object, so that another thread can cancel them. They then
/// throw CancellationError, as if their own tasks had been cancelled. Thread-safe.
class RunningOperations {
public:
    /// While a scope exists, everything that its thread does counts as one of the operations.
    class Scope {
    public:
        explicit Scope(const RunningOperations& operations) : cancellation_(operations.current().child()) {}
        Scope(const Scope&) = delete;

    private:
        const Cancellation cancellation_;
        /// Also sets `cancellation_` when the thread's own task is cancelled. Otherwise, only cancelAll()
        /// sets it.
        const CancellationHandler cancelWithTask_{[this] { cancellation_.cancel(); }};
        const CancellationScope scope_{cancellation_};
    };

    /// Cancels all running operations. Those that begin later aren't affected.
    void cancelAll() {
        const Cancellation running = [&] {
            std::lock_guard lock(mutex_);
            return std::exchange(running_, Cancellation());
        }();
        running.cancel();
    }

private:
    Cancellation current() const {
        std::lock_guard lock(mutex_);
        return running_;
    }

    mutable std::mutex mutex_;
    Cancellation running_;
};

} // namespace platform
