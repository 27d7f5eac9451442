#pragma once

#include "Platform/Tasks/Cancellation.h"

#include <mutex>
#include <utility>

namespace vantor {

/// Ends what others have begun on an object: it throws CancellationError, as if their tasks were cancelled.
/// Any thread.
class Interruption {
public:
    /// What this thread does while it lives can be interrupted.
    class Scope {
    public:
        explicit Scope(const Interruption& interruption) : cancellation_(interruption.current().child()) {}
        Scope(const Scope&) = delete;

    private:
        const platform::Cancellation cancellation_;
        const platform::CancellationHandler withTask_{[this] { cancellation_.cancel(); }};
        const platform::CancellationScope scope_{cancellation_};
    };

    /// What begins later isn't concerned.
    void interrupt() {
        const platform::Cancellation running = [&] {
            std::lock_guard lock(mutex_);
            return std::exchange(running_, platform::Cancellation());
        }();
        running.cancel();
    }

private:
    platform::Cancellation current() const {
        std::lock_guard lock(mutex_);
        return running_;
    }

    mutable std::mutex mutex_;
    platform::Cancellation running_;
};

} // namespace vantor
