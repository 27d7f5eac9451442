#include "Platform/Models/Kernels/Parallel.h"

#include "Platform/Models/Memory.h"
#include "Platform/System/Host.h"

#include <array>
#include <atomic>
#include <chrono>
#include <exception>
#include <memory>
#include <mutex>
#include <omp.h>
#include <system_error>
#include <thread>
#include <vector>

namespace platform::network {
namespace {

void pause() { __builtin_ia32_pause(); }

/// Work that some thread is waiting for.
struct Job {
    const CallableRef& work;
    const std::int64_t parts;
    std::atomic<std::int64_t> next{0};
    std::mutex mutex;
    std::exception_ptr failure; ///< the first exception

    void help() {
        for (std::int64_t part; (part = next.fetch_add(1, std::memory_order_relaxed)) < parts;) try {
                work(part);
            } catch (...) {
                const std::lock_guard lock(mutex);
                if (!failure) failure = std::current_exception();
                next = parts;
            }
    }
    bool hasParts() const { return next.load(std::memory_order_relaxed) < parts; }
};

/// A place where a job is offered to the pool. The job must exist until no helper uses it any more. So a
/// helper increments `visitors` before it reads `job`. The owner clears `job` and then waits for `visitors`
/// to become 0.
struct alignas(64) Offer {
    std::atomic<bool> isTaken{false};
    std::atomic<Job*> job{nullptr};
    std::atomic<int> visitors{0};
};

thread_local bool isWithinWork = false;

class Pool {
public:
    explicit Pool(int cores) {
        threads_.reserve(static_cast<std::size_t>(cores) - 1);
        for (int i = 1; i < cores; ++i) try {
                threads_.emplace_back([this] { serve(); });
            } catch (const std::system_error&) {
                break; // the system refused another thread: fewer do the same work
            }
    }
    ~Pool() {
        isClosing_ = true;
        wake(true);
        for (std::thread& thread : threads_) thread.join();
    }

    int cores() const { return static_cast<int>(threads_.size()) + 1; }

    void run(std::int64_t parts, const CallableRef& work) {
        Job job{work, parts};
        Offer* const offer = publish(job);
        isWithinWork = true;
        job.help();
        isWithinWork = false;
        if (offer) withdraw(*offer);
        if (job.failure) std::rethrow_exception(job.failure);
    }

private:
    /// Ends an offer, and waits until no helper uses the job any more.
    void withdraw(Offer& offer) {
        offer.job.store(nullptr);
        int spins = 0;
        for (int visitors; (visitors = offer.visitors.load()) > 0; ++spins) {
            if (spins < 4000)
                pause();
            else
                offer.visitors.wait(visitors); // a helper lost its core to another program
        }
        offer.isTaken.store(false, std::memory_order_release);
    }

    Offer* publish(Job& job) {
        for (Offer& offer : offers_) {
            if (offer.isTaken.load(std::memory_order_relaxed) ||
                offer.isTaken.exchange(true, std::memory_order_acquire))
                continue;
            offer.job.store(&job);
            // Waking threads takes longer than a job of few parts. Threads that are awake notice the job
            // anyway.
            constexpr std::int64_t worthWaking = 8;
            wake(job.parts >= worthWaking);
            return &offer;
        }
        return nullptr; // more predictions than the pool could serve anyway
    }

    void wake(bool sleepersToo) {
        wakeCount_.fetch_add(1);
        if (sleepersToo && sleepers_.load() > 0) wakeCount_.notify_all();
    }

    void serve() {
        omp_set_num_threads(1);
        isWithinWork = true;
        // How long a thread looks for work before it sleeps. The next operation of a prediction follows
        // within microseconds, far sooner than a sleeping thread wakes.
        constexpr auto patience = std::chrono::microseconds(60);
        auto idleSince = std::chrono::steady_clock::now();
        while (!isClosing_) {
            const std::uint32_t seen = wakeCount_.load();
            if (helpAnyone()) {
                idleSince = std::chrono::steady_clock::now();
                continue;
            }
            for (int i = 0; i < 50 && wakeCount_.load(std::memory_order_relaxed) == seen; ++i) pause();
            if (wakeCount_.load() != seen || std::chrono::steady_clock::now() - idleSince < patience)
                continue;
            sleepers_.fetch_add(1);
            wakeCount_.wait(seen);
            sleepers_.fetch_sub(1);
            idleSince = std::chrono::steady_clock::now();
        }
    }

    /// Works on all jobs that are offered. Returns false if there is nothing to do.
    bool helpAnyone() {
        bool hasHelped = false;
        for (Offer& offer : offers_) {
            if (!offer.job.load(std::memory_order_relaxed)) continue;
            offer.visitors.fetch_add(1);
            if (Job* const job = offer.job.load(); job && job->hasParts()) {
                job->help();
                hasHelped = true;
            }
            if (offer.visitors.fetch_sub(1) == 1 && !offer.job.load()) offer.visitors.notify_all();
        }
        return hasHelped;
    }

    std::array<Offer, 16> offers_;
    std::atomic<std::uint32_t> wakeCount_{0};
    std::atomic<int> sleepers_{0};
    std::atomic<bool> isClosing_{false};
    std::vector<std::thread> threads_;
};

// Never destroyed: a prediction may still run on some thread while the process exits.
std::unique_ptr<Pool>& pool() {
    static auto& shared = *new std::unique_ptr<Pool>(std::make_unique<Pool>(host::cores()));
    return shared;
}

} // namespace

void runParts(std::int64_t parts, const CallableRef& work) {
    if (isWithinWork || parts < 2 || pool()->cores() < 2) {
        for (std::int64_t part = 0; part < parts; ++part) work(part);
        return;
    }
    pool()->run(parts, work);
}

int coresInUse() { return pool()->cores(); }
void useCores(int count) { pool() = std::make_unique<Pool>(std::max(count, 1)); }

float* ThreadMemory::floats(std::int64_t count) {
    const std::size_t bytes = static_cast<std::size_t>(count) * sizeof(float);
    if (bytes > size_ || !memory_) {
        memory_ = nullptr; // first, because old and new memory may not fit side by side
        size_ = 0;
        memory_ = allocate(bytes);
        size_ = bytes;
    }
    return static_cast<float*>(memory_.get());
}

SingleThreaded::SingleThreaded() : before_(omp_get_max_threads()) { omp_set_num_threads(1); }
SingleThreaded::~SingleThreaded() { omp_set_num_threads(before_); }

} // namespace platform::network
