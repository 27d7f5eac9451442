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

/// The way to a main loop for those who may outlive whom they report to. Any thread.
class Mailbox : public std::enable_shared_from_this<Mailbox> {
public:
    explicit Mailbox(platform::MainLoop& loop) : loop_(&loop) {}

    /// As the loop does it, but for what is due after `close()`.
    void post(std::function<void()> function);
    void after(double seconds, std::function<void()> function);
    /// What any thread may call, to have the loop call `handler` with copies of the same arguments.
    template<class Handler>
    auto receiver(Handler handler) {
        return [self = shared_from_this(), handler = std::move(handler)](const auto&... news) {
            self->post([handler, news...] { handler(news...); });
        };
    }
    /// On the loop's thread. The loop is not touched afterwards.
    void close();

private:
    std::function<void()> whileOpen(std::function<void()> function);

    std::mutex mutex_;
    platform::MainLoop* loop_; ///< null once closed
};

/// Starts a task and forgets it. It never fails: where the system refuses a thread, the caller's does the
/// work.
void beside(const std::function<void()>& work, const platform::Cancellation& cancellation);

/// Runs functions one after the other, in the order in which they came, beside whoever adds them. All that
/// was added runs, whoever dies or is cancelled meanwhile. Any thread.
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

/// Work that must not hold up the main loop. Belongs to the loop's thread.
class Background {
public:
    explicit Background(platform::MainLoop& loop) : mailbox(std::make_shared<Mailbox>(loop)) {}
    /// Cancels what runs. Nothing reaches the loop afterwards.
    ~Background();
    Background(const Background&) = delete;

    /// Calls `work` in a task of its own, which the returned flag cancels, then `done` on the loop. That gets
    /// a std::shared_future with the result or the failure.
    template<class Work, class Done>
    platform::Cancellation run(Work work, Done done) {
        const platform::Cancellation flag = cancellation.child();
        beside(job(std::move(work), std::move(done)), flag);
        return flag;
    }
    template<class Work, class Done>
    void run(SerialQueue& queue, Work work, Done done) {
        queue.add(job(std::move(work), std::move(done)));
    }

    /// For a queue: the same work, which ends with the application because it is no loss.
    template<class Work>
    auto expendable(Work work) const {
        return [work = std::move(work), end = cancellation] {
            const platform::CancellationScope scope(end);
            platform::checkCancellation();
            return work();
        };
    }

    /// Whether a result is still to come.
    bool isBusy() const { return *running_ > 0; }

    const std::shared_ptr<Mailbox> mailbox;
    const platform::Cancellation cancellation = platform::Cancellation::current().child();

private:
    template<class Work, class Done>
    std::function<void()> job(Work work, Done done) {
        using Task = std::packaged_task<std::invoke_result_t<Work&>()>;
        ++*running_;
        // What the work owns goes before anybody hears that it ended: a task's result would keep it.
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
