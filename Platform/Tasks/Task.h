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
/// Runs `body` on a detached thread, for which waitForAllTasks() also waits.
void startThread(std::function<void()> body);

/// Replaces `void`, of which no value can be stored.
struct Unit {};
template<class T>
using Stored = std::conditional_t<std::is_void_v<T>, Unit, T>;
} // namespace detail

/// Blocks until no task is running. Call this before leaving main. Returns false on a timeout; by default,
/// there is practically none.
bool waitForAllTasks(double limitSeconds = 1e9);

/// A function that runs on its own thread. Copies are handles of the same task. Destroying them neither ends
/// the task nor waits for it, so it must own everything that it uses. By default, cancelling the task that
/// started it also cancels this one.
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
            body = nullptr; // destroy what it owns before reporting the end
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
    /// Waits for the end. Never throws the task's exception.
    void wait() const {
        std::unique_lock lock(state_->mutex);
        state_->changed.wait(lock, [&] { return state_->finished; });
    }
    /// Returns false on a timeout.
    bool waitFor(double seconds) const {
        std::unique_lock lock(state_->mutex);
        // Much longer waits than 1e9 s would overflow the clock.
        return state_->changed.wait_for(lock, std::chrono::duration<double>(std::min(seconds, 1e9)),
                                        [&] { return state_->finished; });
    }
    /// Waits, then returns a copy of the result or rethrows the exception.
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

/// Runs functions in tasks that never outlive the group. Use it from one thread.
template<class T = void>
class TaskGroup {
public:
    TaskGroup() = default;
    TaskGroup(const TaskGroup&) = delete;
    /// Cancels tasks that are still running, and waits for them.
    ~TaskGroup() {
        cancelAll();
        for (auto& task : tasks_) task.wait();
    }

    /// Starts a task. The body may use anything that outlives the group.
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

    /// Waits for all tasks. Returns the results in the order in which the bodies were added. The first
    /// failure cancels the other tasks and is thrown at the end.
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
