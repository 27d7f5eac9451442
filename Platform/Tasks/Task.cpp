#include "Platform/Tasks/Task.h"

#include "Platform/System/Host.h"

#include <atomic>
#include <deque>
#include <system_error>
#include <thread>

namespace platform {
namespace {

/// These live to the very end of the process: a thread may still leave while main's objects are destroyed.
struct RunningThreads {
    std::mutex mutex;
    std::condition_variable changed;
    std::size_t count = 0;
};
RunningThreads& runningThreads() {
    static auto* threads = new RunningThreads;
    return *threads;
}

/// One parallelFor.
struct Loop {
    std::size_t count;
    const std::function<void(std::size_t)>& body;
    Cancellation cancellation = Cancellation::current();
    std::atomic<std::size_t> next{0};
    std::size_t helpers = 0;    ///< at work now; guarded by the Helpers' mutex
    std::exception_ptr failure; ///< guarded by the same

    void run(std::mutex& mutex) {
        CancellationScope scope(cancellation);
        try {
            for (std::size_t i; (i = next++) < count;) body(i);
        } catch (...) {
            next = count;
            std::lock_guard lock(mutex);
            if (!failure) failure = std::current_exception();
        }
    }
};

/// Threads that lend a hand when they are free. Nobody waits for one to begin: the caller of a loop does all
/// of it if need be, so loops within loops can't block each other.
class Helpers {
public:
    static Helpers& shared() {
        static auto* helpers = new Helpers;
        return *helpers;
    }

    void run(Loop& loop, std::size_t wanted) {
        wanted = std::min(wanted, threads_);
        {
            std::lock_guard lock(mutex_);
            invitations_.insert(invitations_.end(), wanted, &loop);
        }
        for (std::size_t i = 0; i < wanted; ++i) invited_.notify_one();
        loop.run(mutex_);
        std::unique_lock lock(mutex_);
        std::erase(invitations_, &loop);
        left_.wait(lock, [&] { return loop.helpers == 0; });
    }

private:
    Helpers() {
        try {
            for (int i = 1; i < host::cores(); ++i, ++threads_) std::thread([this] { serve(); }).detach();
        } catch (const std::system_error&) {
            // fewer helpers make it slower, not wrong
        }
    }

    void serve() {
        std::unique_lock lock(mutex_);
        for (;;) {
            invited_.wait(lock, [&] { return !invitations_.empty(); });
            Loop& loop = *invitations_.front();
            invitations_.pop_front();
            ++loop.helpers;
            lock.unlock();
            loop.run(mutex_);
            lock.lock();
            if (--loop.helpers == 0) left_.notify_all();
        }
    }

    std::mutex mutex_;
    std::condition_variable invited_, left_;
    std::deque<Loop*> invitations_;
    std::size_t threads_ = 0;
};

} // namespace

void detail::startThread(std::function<void()> body) {
    auto& threads = runningThreads();
    {
        std::lock_guard lock(threads.mutex);
        ++threads.count;
    }
    try {
        std::thread([&threads, body = std::move(body)]() mutable {
            body();
            body = nullptr;
            std::unique_lock lock(threads.mutex);
            --threads.count;
            // Only then are the thread's own objects gone too.
            std::notify_all_at_thread_exit(threads.changed, std::move(lock));
        }).detach();
    } catch (const std::system_error&) {
        std::lock_guard lock(threads.mutex);
        --threads.count;
        throw Error("The system can't start another thread.");
    }
}

void waitForAllTasks() {
    auto& threads = runningThreads();
    std::unique_lock lock(threads.mutex);
    threads.changed.wait(lock, [&] { return threads.count == 0; });
}

void parallelFor(std::size_t count, std::size_t width, const std::function<void(std::size_t)>& body) {
    if (count == 0) return;
    Loop loop{count, body};
    Helpers::shared().run(loop, std::min(count, std::max<std::size_t>(width, 1)) - 1);
    if (loop.failure) std::rethrow_exception(loop.failure);
}

} // namespace platform
