#pragma once

#include "Platform/Tasks/Cancellation.h"

#include <mutex>
#include <utility>

namespace platform {

/// The running operations on an object, which somebody else can cancel. They then throw CancellationError, as
/// if their own tasks had been cancelled. Thread-safe.
class RunningOperations {
public:
    /// Everything that this thread does during the scope's lifetime is one of the operations.
    class Scope {
    public:
        explicit Scope(const RunningOperations& operations) : cancellation_(operations.current().child()) {}
        Scope(const Scope&) = delete;

    private:
        const Cancellation cancellation_;
        const CancellationHandler cancelWithTask_{[this] { cancellation_.cancel(); }};
        const CancellationScope scope_{cancellation_};
    };

    /// Operations that begin later aren't affected.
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
