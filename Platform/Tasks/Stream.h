#pragma once

#include "Platform/Tasks/Cancellation.h"

#include <condition_variable>
#include <deque>
#include <exception>
#include <memory>
#include <mutex>
#include <optional>

namespace platform {

/// A queue that passes values between threads. It has no maximum length, and ends normally or with an error.
/// Copies share the same stream. Thread-safe.
template<class T>
class Stream {
    struct State;

public:
    Stream() = default;

    /// Returns false, and drops the value, if the stream has ended.
    bool push(T value) {
        std::lock_guard lock(state_->mutex);
        if (state_->ended) return false;
        state_->values.push_back(std::move(value));
        // Wakes all waiting threads. If only one were woken, it might be cancelled and not take the value.
        state_->changed.notify_all();
        return true;
    }
    /// Ends the stream. Values pushed before are still delivered. Only the first call counts.
    void finish(std::exception_ptr failure = nullptr) {
        std::lock_guard lock(state_->mutex);
        if (state_->ended) return;
        state_->ended = true;
        state_->failure = failure;
        state_->changed.notify_all();
    }
    /// Waits for the next value. At the end, returns nullopt or throws the error that ended the stream.
    /// Throws CancellationError as soon as the current task is cancelled.
    std::optional<T> next() {
        auto state = state_;
        CancellationHandler wake([state] {
            std::lock_guard lock(state->mutex);
            state->changed.notify_all();
        });
        std::unique_lock lock(state->mutex);
        state->changed.wait(lock, [&] { return !state->values.empty() || state->ended || isCancelled(); });
        checkCancellation();
        if (state->values.empty()) {
            if (state->failure) std::rethrow_exception(state->failure);
            return std::nullopt;
        }
        std::optional<T> value(std::move(state->values.front()));
        state->values.pop_front();
        return value;
    }
    std::size_t pendingCount() const {
        std::lock_guard lock(state_->mutex);
        return state_->values.size();
    }

    /// A weak reference to a stream.
    class Weak {
    public:
        Weak() = default;
        Weak(const Stream& stream) : state_(stream.state_) {}
        std::optional<Stream> lock() const {
            auto state = state_.lock();
            return state ? std::optional(Stream(std::move(state))) : std::nullopt;
        }

    private:
        std::weak_ptr<State> state_;
    };

private:
    struct State {
        std::mutex mutex;
        std::condition_variable changed;
        std::deque<T> values;
        bool ended = false;
        std::exception_ptr failure;
    };
    explicit Stream(std::shared_ptr<State> state) : state_(std::move(state)) {}

    std::shared_ptr<State> state_ = std::make_shared<State>();
};

} // namespace platform
