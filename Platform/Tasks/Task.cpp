#include "Platform/Tasks/Task.h"

#include <new>
#include <system_error>
#include <thread>

namespace platform {
namespace {

/// Counts the running threads. Never destroyed: threads may still be ending while static objects are
/// destroyed.
struct RunningThreads {
    std::mutex mutex;
    std::condition_variable changed;
    std::size_t count = 0;
};
RunningThreads& runningThreads() {
    static auto* threads = new RunningThreads;
    return *threads;
}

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
            body = nullptr; // destroy what it owns before the thread counts as ended
            std::unique_lock lock(threads.mutex);
            --threads.count;
            try {
                // By the time of this notification, thread_local objects have been destroyed, too.
                std::notify_all_at_thread_exit(threads.changed, std::move(lock));
            } catch (const std::bad_alloc&) {
                threads.changed.notify_all(); // a little early, as thread_local objects still exist
            }
        }).detach();
    } catch (const std::system_error&) {
        std::lock_guard lock(threads.mutex);
        --threads.count;
        throw Error("The system can't start another thread.");
    }
}

bool waitForAllTasks(double limitSeconds) {
    auto& threads = runningThreads();
    std::unique_lock lock(threads.mutex);
    return threads.changed.wait_for(lock, std::chrono::duration<double>(limitSeconds),
                                    [&] { return threads.count == 0; });
}

} // namespace platform
