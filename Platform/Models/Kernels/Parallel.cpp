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

/// Saves energy in a loop that waits for another thread.
void spinPause() { __builtin_ia32_pause(); }

/// Work that some thread is waiting for.
struct Job {
    const CallableRef& work;
    const std::int64_t parts;
    std::atomic<std::int64_t> next{0}; ///< the next part that nobody has started
    std::mutex mutex;
    std::exception_ptr failure; ///< the first exception

    void help() {
        while (true) {
            const std::int64_t part = next.fetch_add(1, std::memory_order_relaxed);
            if (part >= parts) return;
            try {
                work(part);
            } catch (...) {
                const std::lock_guard lock(mutex);
                if (!failure) failure = std::current_exception();
                next = parts; // skips the rest
            }
        }
    }
    bool hasParts() const { return next.load(std::memory_order_relaxed) < parts; }
};

/// A place where a caller offers a job to the threads of the pool, which are called helpers. The job must
/// exist until no helper uses it any more. So a helper increments `visitors` before it reads `job`. The
/// caller clears `job` and then waits for `visitors` to become 0.
struct alignas(64) Offer {
    std::atomic<bool> isInUse{false}; ///< by a caller
    std::atomic<Job*> job{nullptr};
    std::atomic<int> visitors{0};
};

/// Whether this thread works on a job; always true for the threads of the pool. If it starts another job
/// within that one, it runs all parts itself, because the other threads are busy with the first job.
thread_local bool isWithinJob = false;

class Pool {
public:
    explicit Pool(int cores) {
        threads_.reserve(static_cast<std::size_t>(cores) - 1);
        try {
            for (int i = 1; i < cores; ++i) threads_.emplace_back([this] { serve(); });
        } catch (const std::system_error&) {
            // The system refused another thread: fewer do the same work.
        }
    }
    ~Pool() {
        isClosing_ = true;
        announcements_.fetch_add(1);
        announcements_.notify_all();
        for (std::thread& thread : threads_) thread.join();
    }

    int cores() const { return static_cast<int>(threads_.size()) + 1; }

    void run(std::int64_t parts, const CallableRef& work) {
        Job job{work, parts};
        Offer* const offer = publish(job);
        isWithinJob = true;
        job.help();
        isWithinJob = false;
        if (offer) withdraw(*offer);
        if (job.failure) std::rethrow_exception(job.failure);
    }

private:
    /// Ends an offer, and waits until no helper uses the job any more.
    void withdraw(Offer& offer) {
        offer.job.store(nullptr);
        // Spins first, because most helpers finish soon. Others have lost their core to another program.
        constexpr int maxSpins = 4000;
        for (int spins = 0;; ++spins) {
            const int visitors = offer.visitors.load();
            if (visitors == 0) break;
            if (spins < maxSpins)
                spinPause();
            else
                offer.visitors.wait(visitors);
        }
        offer.isInUse.store(false, std::memory_order_release);
    }

    /// Offers a job to the pool. Returns null if every `Offer` is in use. That many jobs keep all cores busy,
    /// so nobody would help with another one.
    Offer* publish(Job& job) {
        for (Offer& offer : offers_) {
            if (offer.isInUse.load(std::memory_order_relaxed) ||
                offer.isInUse.exchange(true, std::memory_order_acquire))
                continue;
            offer.job.store(&job);
            announcements_.fetch_add(1); // threads that are awake notice this
            // Waking the others takes longer than a job of few parts.
            constexpr std::int64_t worthWaking = 8;
            if (job.parts >= worthWaking && sleepers_.load() > 0) announcements_.notify_all();
            return &offer;
        }
        return nullptr;
    }

    /// What a thread of the pool does: helps with jobs, and sleeps if there are none for a while.
    void serve() {
        omp_set_num_threads(1); // oneDNN must not start threads of its own
        isWithinJob = true;     // this thread does nothing but help with jobs
        // How long a thread looks for work before it sleeps. The next operation of a prediction follows
        // within microseconds, far sooner than a sleeping thread wakes.
        constexpr auto patience = std::chrono::microseconds(60);
        auto idleSince = std::chrono::steady_clock::now();
        while (!isClosing_) {
            const std::uint32_t seen = announcements_.load();
            if (helpAnyone()) {
                idleSince = std::chrono::steady_clock::now();
                continue;
            }
            // Reads the clock only now and then, because that takes longer than looking for an announcement.
            for (int i = 0; i < 50 && announcements_.load(std::memory_order_relaxed) == seen; ++i)
                spinPause();
            if (announcements_.load() != seen || std::chrono::steady_clock::now() - idleSince < patience)
                continue;
            sleepers_.fetch_add(1);
            announcements_.wait(seen);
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
            // The caller of a withdrawn job waits for its last visitor.
            const bool isLast = offer.visitors.fetch_sub(1) == 1;
            if (isLast && !offer.job.load()) offer.visitors.notify_all();
        }
        return hasHelped;
    }

    std::array<Offer, 16> offers_; ///< for that many jobs at once; any others get no help, see `publish`
    std::atomic<std::uint32_t> announcements_{0}; ///< how often threads were told to look for something new
    std::atomic<int> sleepers_{0};                ///< threads that wait for the next announcement
    std::atomic<bool> isClosing_{false};
    std::vector<std::thread> threads_;
};

/// Returns the pool, which `useCores` replaces. The last one is never destroyed: a prediction may still run
/// on some thread while the process exits.
std::unique_ptr<Pool>& pool() {
    static auto& shared = *new std::unique_ptr<Pool>(std::make_unique<Pool>(host::cores()));
    return shared;
}

} // namespace

void runParts(std::int64_t parts, const CallableRef& work) {
    if (isWithinJob || parts < 2 || pool()->cores() < 2) {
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
