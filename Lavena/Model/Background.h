#pragma once

#include "Platform/Tasks/MainLoop.h"
#include "Platform/Tasks/Task.h"

#include <deque>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <type_traits>
#include <utility>

namespace lavena {

/// Lets tasks call functions on the main loop. A task may go on after the loop has ended: the functions that
/// it posts then are dropped. Thread-safe.
class Mailbox : public std::enable_shared_from_this<Mailbox> {
public:
    explicit Mailbox(platform::MainLoop& loop) : loop_(&loop) {}

    /// Does the same as the MainLoop's function of this name. After close(), does nothing, and functions that
    /// are still waiting aren't called either.
    void post(std::function<void()> function);
    void after(double seconds, std::function<void()> function);
    /// Returns a function that may be called on any thread. The loop then calls `handler` with copies of the
    /// arguments.
    template<class Handler>
    auto receiver(Handler handler) {
        return [self = shared_from_this(), handler = std::move(handler)](const auto&... arguments) {
            self->post([handler, arguments...] { handler(arguments...); });
        };
    }
    /// Stops using the loop, so that the loop may be destroyed. Call this on the loop's thread.
    void close();

private:
    std::function<void()> whileOpen(std::function<void()> function);

    std::mutex mutex_;
    platform::MainLoop* loop_; ///< null once closed
};

/// Runs the work in a task and returns at once. If the system can't start another thread, runs it on the
/// caller's thread instead. By default, nothing can cancel the work.
void runDetached(const std::function<void()>& work, const platform::Cancellation& cancellation = {});

/// Runs functions one at a time, in the order in which they were added. They run on another thread or, if the
/// system can't start one, in `add`. All of them run, even if the queue is destroyed or the caller is
/// cancelled meanwhile. They must not throw. Thread-safe.
class SerialQueue {
public:
    void add(std::function<void()> function);

private:
    struct State {
        std::mutex mutex;
        std::deque<std::function<void()>> functions;
        bool isRunning = false;

        void run();
    };
    std::shared_ptr<State> state_ = std::make_shared<State>();
};

/// Runs slow work outside the main loop, and handles the results on the loop. Use it on the loop's thread
/// only.
class Background {
public:
    explicit Background(platform::MainLoop& loop) : mailbox(std::make_shared<Mailbox>(loop)) {}
    /// Cancels running tasks; queued work still runs. Nothing reaches the loop afterwards.
    ~Background();
    Background(const Background&) = delete;

    /// Calls `work` in a new task, then `done` on the main loop. `done` receives a std::shared_future, which
    /// holds the result or the exception. The returned flag cancels the task.
    template<class Work, class Done>
    platform::Cancellation run(Work work, Done done) {
        const platform::Cancellation flag = cancellation.child();
        runDetached(job(std::move(work), std::move(done)), flag);
        return flag;
    }
    /// Calls `work` in the queue, after everything added before, then `done` on the main loop.
    template<class Work, class Done>
    void run(SerialQueue& queue, Work work, Done done) {
        queue.add(job(std::move(work), std::move(done)));
    }

    /// Wraps work for a queue, so that it is cancelled when the application quits. Use it only for work that
    /// may be left undone.
    template<class Work>
    auto cancellable(Work work) const {
        return [work = std::move(work), end = cancellation] {
            const platform::CancellationScope scope(end);
            platform::checkCancellation();
            return work();
        };
    }

    /// Returns whether any result is still to be handled.
    bool isBusy() const { return *running_ > 0; }

    const std::shared_ptr<Mailbox> mailbox;
    const platform::Cancellation cancellation = platform::Cancellation::current().child();

private:
    template<class Work, class Done>
    std::function<void()> job(Work work, Done done) {
        using Task = std::packaged_task<std::invoke_result_t<Work&>()>;
        ++*running_;
        // A packaged task exists until its result is no longer used, but `work` should be freed as soon as it
        // has run. So the task has only a pointer to `work`, and gives up the pointer when it runs.
        const auto task = std::make_shared<Task>([work = std::make_shared<Work>(std::move(work))]() mutable {
            const auto lastOwner = std::exchange(work, nullptr);
            return (*lastOwner)();
        });
        return [task, done = std::move(done), mailbox = mailbox, running = running_]() mutable {
            auto result = task->get_future().share();
            (*task)();
            mailbox->post([result = std::move(result), done = std::move(done), running] {
                --*running;
                done(result);
            });
        };
    }

    const std::shared_ptr<int> running_ = std::make_shared<int>(0);
};

} // namespace lavena
