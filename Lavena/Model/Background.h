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

/// Lets tasks post to a main loop that they may outlive. Thread-safe.
class Mailbox : public std::enable_shared_from_this<Mailbox> {
public:
    explicit Mailbox(platform::MainLoop& loop) : loop_(&loop) {}

    /// As in MainLoop, but functions that are due after `close()` are dropped.
    void post(std::function<void()> function);
    void after(double seconds, std::function<void()> function);
    /// Returns a function for any thread, which has the loop call `handler` with copies of its arguments.
    template<class Handler>
    auto receiver(Handler handler) {
        return [self = shared_from_this(), handler = std::move(handler)](const auto&... news) {
            self->post([handler, news...] { handler(news...); });
        };
    }
    /// Call it on the loop's thread. The loop is not used afterwards.
    void close();

private:
    std::function<void()> whileOpen(std::function<void()> function);

    std::mutex mutex_;
    platform::MainLoop* loop_; ///< null once closed
};

/// Starts a task and detaches it. Never fails: if the system refuses a thread, the work runs on the caller's.
void runDetached(const std::function<void()>& work, const platform::Cancellation& cancellation);

/// Runs functions on another thread, one at a time and in the order in which they were added. All of them
/// run, even if the queue is destroyed or the caller cancelled meanwhile. Thread-safe.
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

/// Runs work that must not block the main loop. For the loop's thread only.
class Background {
public:
    explicit Background(platform::MainLoop& loop) : mailbox(std::make_shared<Mailbox>(loop)) {}
    /// Cancels running tasks; queued work still runs. Nothing reaches the loop afterwards.
    ~Background();
    Background(const Background&) = delete;

    /// Calls `work` in a task of its own, then `done` on the loop, with a std::shared_future that holds the
    /// result or the failure. The returned flag cancels the task.
    template<class Work, class Done>
    platform::Cancellation run(Work work, Done done) {
        const platform::Cancellation flag = cancellation.child();
        runDetached(job(std::move(work), std::move(done)), flag);
        return flag;
    }
    template<class Work, class Done>
    void run(SerialQueue& queue, Work work, Done done) {
        queue.add(job(std::move(work), std::move(done)));
    }

    /// Wraps work for a queue so that it is cancelled when the application quits. For work that may get lost.
    template<class Work>
    auto cancellable(Work work) const {
        return [work = std::move(work), end = cancellation] {
            const platform::CancellationScope scope(end);
            platform::checkCancellation();
            return work();
        };
    }

    /// Whether any result is still outstanding.
    bool isBusy() const { return *running_ > 0; }

    const std::shared_ptr<Mailbox> mailbox;
    const platform::Cancellation cancellation = platform::Cancellation::current().child();

private:
    template<class Work, class Done>
    std::function<void()> job(Work work, Done done) {
        using Task = std::packaged_task<std::invoke_result_t<Work&>()>;
        ++*running_;
        // Frees what the work owns as soon as it ends; the task would keep it as long as its result.
        const auto task = std::make_shared<Task>([work = std::make_shared<Work>(std::move(work))]() mutable {
            return (*std::exchange(work, nullptr))();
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
