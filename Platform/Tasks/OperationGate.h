#pragma once

#include "Platform/Tasks/Cancellation.h"

#include <condition_variable>
#include <list>
#include <mutex>
#include <stdexcept>
#include <thread>

namespace platform {

/// Lets one operation run at a time, in order of arrival. An operation called from within another one, for
/// example by a callback, would wait for itself, so it throws std::logic_error. Thread-safe.
class OperationGate {
public:
    /// The right to run an operation. It belongs to the thread that created it, until it's destroyed.
    class Turn {
    public:
        /// Waits for the turn. Throws CancellationError if the task is cancelled, even if its turn has come.
        explicit Turn(OperationGate& gate) : gate_(gate) {
            const CancellationHandler wake([&gate] {
                std::lock_guard lock(gate.mutex_);
                gate.changed_.notify_all();
            });
            gate.checkNotReentrant();
            std::unique_lock lock(gate.mutex_);
            place_ = gate.queue_.insert(gate.queue_.end(), std::this_thread::get_id());
            gate.changed_.wait(lock, [&] { return place_ == gate.queue_.begin() || isCancelled(); });
            if (!isCancelled()) return;
            gate.queue_.erase(place_);
            gate.changed_.notify_all();
            lock.unlock();
            throw CancellationError();
        }
        Turn(const Turn&) = delete;
        ~Turn() {
            std::lock_guard lock(gate_.mutex_);
            gate_.queue_.erase(place_);
            gate_.changed_.notify_all();
        }

    private:
        OperationGate& gate_;
        std::list<std::thread::id>::iterator place_;
    };

    /// A turn for work that must be completed: cancelling the task affects neither the wait for the turn nor
    /// the work.
    class UncancellableTurn {
    public:
        explicit UncancellableTurn(OperationGate& gate) : turn_(gate) {}

    private:
        const CancellationScope scope_{Cancellation()};
        const Turn turn_;
    };

    /// Throws std::logic_error if the current thread has the turn. Creating a Turn does this, too, so call it
    /// only if you wait for an operation without a Turn.
    void checkNotReentrant() {
        std::lock_guard lock(mutex_);
        if (!queue_.empty() && queue_.front() == std::this_thread::get_id())
            throw std::logic_error("The operation was called from within one that it has to wait for.");
    }

private:
    std::mutex mutex_;
    std::condition_variable changed_;
    std::list<std::thread::id> queue_; ///< in order of arrival; the first thread has its turn
};

} // namespace platform
