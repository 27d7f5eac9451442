#pragma once

#include "Platform/System/Error.h"

#include <functional>
#include <memory>

namespace platform {

/// Thrown by checkCancellation() and by most waits of a cancelled task.
class CancellationError : public Error {
public:
    CancellationError() : Error("The operation was cancelled.") {}
};

/// A flag that tells a task to stop. It can be set, but never cleared. Setting it also sets its children.
/// Copies share the same flag. Thread-safe.
class Cancellation {
public:
    Cancellation();
    /// Returns a separate flag that is also set when this one is.
    Cancellation child() const;

    void cancel() const;
    bool isCancelled() const;

    /// Returns the flag of the current task. On a thread without a task, returns a flag that is never set.
    static Cancellation current();

private:
    friend class CancellationHandler;
    friend class CancellationScope;
    struct State;
    explicit Cancellation(std::shared_ptr<State> state);
    std::shared_ptr<State> state_;
};

/// Makes `cancellation` the current flag of this thread, for as long as the scope exists.
class CancellationScope {
public:
    explicit CancellationScope(const Cancellation& cancellation);
    CancellationScope(const CancellationScope&) = delete;
    ~CancellationScope();

private:
    std::shared_ptr<Cancellation::State> previous_;
};

/// Calls `onCancel` once when `cancellation` is set, on the thread that sets it, or immediately if it's
/// already set. `onCancel` must not throw. The destructor waits for a call that is running on another thread,
/// so don't hold a lock that `onCancel` takes.
class CancellationHandler {
public:
    explicit CancellationHandler(std::function<void()> onCancel,
                                 const Cancellation& cancellation = Cancellation::current());
    CancellationHandler(const CancellationHandler&) = delete;
    ~CancellationHandler();

private:
    friend class Cancellation;
    struct Entry;
    std::shared_ptr<Cancellation::State> state_;
    std::shared_ptr<Entry> entry_;
};

bool isCancelled();
/// Throws CancellationError if the current task is cancelled.
void checkCancellation();
/// Throws CancellationError as soon as the current task is cancelled.
void sleepSeconds(double seconds);

} // namespace platform
