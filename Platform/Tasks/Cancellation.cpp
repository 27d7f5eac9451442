#include "Platform/Tasks/Cancellation.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

namespace platform {

struct CancellationHandler::Entry {
    std::function<void()> onCancel;
    std::optional<std::thread::id> runningOn; ///< the thread that is calling `onCancel`, if any
};

struct Cancellation::State {
    explicit State(std::shared_ptr<State> parentState = nullptr) : parent(std::move(parentState)) {}
    ~State() {
        if (!parent) return;
        std::lock_guard lock(parent->mutex);
        parent->children.erase(this);
    }

    void set() {
        std::unique_lock lock(mutex);
        if (cancelled.exchange(true)) return;
        std::vector<std::shared_ptr<State>> liveChildren;
        for (auto& [_, child] : children)
            if (auto alive = child.lock()) liveChildren.push_back(std::move(alive));
        // Calls each handler without the lock, so that it may use this flag itself.
        while (!handlers.empty()) {
            auto entry = std::move(handlers.back());
            handlers.pop_back();
            entry->runningOn = std::this_thread::get_id();
            lock.unlock();
            entry->onCancel();
            lock.lock();
            entry->runningOn.reset();
            handlerEnded.notify_all();
        }
        lock.unlock();
        for (auto& child : liveChildren) child->set();
    }

    static thread_local std::shared_ptr<State> current; ///< null outside of tasks

    const std::shared_ptr<State> parent;
    std::atomic<bool> cancelled{false};
    /// Protects the fields below. Never held while a handler runs, nor together with another State's mutex.
    std::mutex mutex;
    std::map<State*, std::weak_ptr<State>> children;
    std::vector<std::shared_ptr<CancellationHandler::Entry>> handlers;
    std::condition_variable handlerEnded;
};

thread_local std::shared_ptr<Cancellation::State> Cancellation::State::current;

Cancellation::Cancellation() : state_(std::make_shared<State>()) {}
Cancellation::Cancellation(std::shared_ptr<State> state) : state_(std::move(state)) {}

Cancellation Cancellation::child() const {
    auto state = std::make_shared<State>(state_);
    if (state_) {
        std::lock_guard lock(state_->mutex);
        state->cancelled = state_->cancelled.load();
        state_->children.emplace(state.get(), state);
    }
    return Cancellation(std::move(state));
}

void Cancellation::cancel() const {
    if (state_) state_->set();
}
bool Cancellation::isCancelled() const { return state_ && state_->cancelled; }
Cancellation Cancellation::current() { return Cancellation(State::current); }

CancellationScope::CancellationScope(const Cancellation& cancellation)
    : previous_(std::exchange(Cancellation::State::current, cancellation.state_)) {}
CancellationScope::~CancellationScope() { Cancellation::State::current = std::move(previous_); }

CancellationHandler::CancellationHandler(std::function<void()> onCancel, const Cancellation& cancellation)
    : state_(cancellation.state_) {
    if (!state_) return;
    {
        std::lock_guard lock(state_->mutex);
        if (!state_->cancelled) {
            entry_ = std::make_shared<Entry>(Entry{std::move(onCancel), {}});
            state_->handlers.push_back(entry_);
            return;
        }
    }
    onCancel();
}

CancellationHandler::~CancellationHandler() {
    if (!entry_) return;
    std::unique_lock lock(state_->mutex);
    std::erase(state_->handlers, entry_);
    // If `onCancel` itself destroys the handler, waiting for its end would take forever.
    state_->handlerEnded.wait(
        lock, [&] { return !entry_->runningOn || entry_->runningOn == std::this_thread::get_id(); });
}

bool isCancelled() { return Cancellation::current().isCancelled(); }

void checkCancellation() {
    if (isCancelled()) throw CancellationError();
}

void sleepSeconds(double seconds) {
    std::mutex mutex;
    std::condition_variable wake;
    CancellationHandler handler([&] {
        std::lock_guard lock(mutex);
        wake.notify_all();
    });
    {
        std::unique_lock lock(mutex);
        // Much longer waits than 1e9 s would overflow the clock.
        wake.wait_for(lock, std::chrono::duration<double>(std::clamp(seconds, 0.0, 1e9)),
                      [] { return isCancelled(); });
    }
    checkCancellation();
}

} // namespace platform
