#pragma once

#include "Platform/Tasks/Cancellation.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <exception>
#include <functional>
#include <mutex>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

namespace platform {

namespace detail {
/// Runs `body` on a thread of its own that nobody joins; the thread is counted, see waitForAllTasks().
void startThread(std::function<void()> body);

struct Unit {};
template<class T>
using Stored = std::conditional_t<std::is_void_v<T>, Unit, T>;
} // namespace detail

/// Blocks until no task runs any more. A program calls it before it leaves main. False when the time is over
/// first.
bool waitForAllTasks(double limitSeconds = 1e9);

/// A function that runs on a thread of its own. Copies are handles on the same task; dropping them neither
/// ends it nor waits for it, so whatever it uses must be owned by it. It inherits the cancellation of the
/// task that starts it.
template<class T = void>
class Task {
public:
    Task() = default;
    explicit Task(std::function<T()> body, const Cancellation& parent = Cancellation::current())
        : state_(std::make_shared<State>(parent.child())) {
        detail::startThread([state = state_, body = std::move(body)]() mutable {
            CancellationScope scope(state->cancellation);
            std::optional<detail::Stored<T>> result;
            std::exception_ptr failure;
            try {
                if constexpr (std::is_void_v<T>) {
                    body();
                    result.emplace();
                } else {
                    result.emplace(body());
                }
            } catch (...) {
                failure = std::current_exception();
            }
            body = nullptr; // what it owns goes before anybody hears that it ended
            std::lock_guard lock(state->mutex);
            state->result = std::move(result);
            state->failure = failure;
            state->finished = true;
            state->changed.notify_all();
        });
    }

    explicit operator bool() const { return state_ != nullptr; }
    void cancel() const {
        if (state_) state_->cancellation.cancel();
    }
    bool isFinished() const {
        std::lock_guard lock(state_->mutex);
        return state_->finished;
    }
    /// Waits for the end; never throws what the task threw.
    void wait() const {
        std::unique_lock lock(state_->mutex);
        state_->changed.wait(lock, [&] { return state_->finished; });
    }
    /// False when the time is over first.
    bool waitFor(double seconds) const {
        std::unique_lock lock(state_->mutex);
        return state_->changed.wait_for(lock, std::chrono::duration<double>(std::min(seconds, 1e9)),
                                        [&] { return state_->finished; });
    }
    /// Waits, then gives the result (a copy each time) or rethrows.
    T value() const {
        wait();
        if (state_->failure) std::rethrow_exception(state_->failure);
        if constexpr (!std::is_void_v<T>) return *state_->result;
    }

private:
    struct State {
        explicit State(Cancellation flag) : cancellation(std::move(flag)) {}
        Cancellation cancellation;
        std::mutex mutex;
        std::condition_variable changed;
        bool finished = false;
        std::optional<detail::Stored<T>> result;
        std::exception_ptr failure;
    };
    std::shared_ptr<State> state_;
};

/// Child tasks that never outlive the group. One thread adds and collects.
template<class T = void>
class TaskGroup {
public:
    TaskGroup() = default;
    TaskGroup(const TaskGroup&) = delete;
    /// Cancels what still runs and waits for it.
    ~TaskGroup() {
        cancelAll();
        for (auto& task : tasks_) task.wait();
    }

    /// The body may use what outlives the group.
    void add(std::function<T()> body) {
        tasks_.emplace_back(
            [this, body = std::move(body)]() -> T {
                try {
                    return body();
                } catch (...) {
                    {
                        std::lock_guard lock(mutex_);
                        if (!firstFailure_) firstFailure_ = std::current_exception();
                    }
                    cancellation_.cancel();
                    throw;
                }
            },
            cancellation_);
    }
    void cancelAll() { cancellation_.cancel(); }

    /// Results in the order in which the bodies were added. At the first failure the others are cancelled;
    /// all are waited for, then the first failure is thrown.
    auto results() {
        for (auto& task : tasks_) task.wait();
        auto tasks = std::exchange(tasks_, {});
        if (firstFailure_) std::rethrow_exception(firstFailure_);
        if constexpr (!std::is_void_v<T>) {
            std::vector<T> values;
            values.reserve(tasks.size());
            for (auto& task : tasks) values.push_back(task.value());
            return values;
        }
    }

private:
    Cancellation cancellation_ = Cancellation::current().child();
    std::mutex mutex_;
    std::exception_ptr firstFailure_;
    std::vector<Task<T>> tasks_;
};

} // namespace platform
