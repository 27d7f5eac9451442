#pragma once

#include "Platform/Tasks/Cancellation.h"

#include <mutex>
#include <utility>

namespace platform {

/// What callers have begun on an object and somebody else may end: it throws CancellationError then, as if
/// their own tasks were cancelled. Any thread.
class RunningOperations {
public:
    /// What this thread does while it lives is one of them.
    class Scope {
    public:
        explicit Scope(const RunningOperations& operations) : cancellation_(operations.current().child()) {}
        Scope(const Scope&) = delete;

    private:
        const Cancellation cancellation_;
        const CancellationHandler withTask_{[this] { cancellation_.cancel(); }};
        const CancellationScope scope_{cancellation_};
    };

    /// What begins later isn't concerned.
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
