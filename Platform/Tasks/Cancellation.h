#pragma once

#include "Platform/System/Error.h"

#include <functional>
#include <memory>

namespace platform {

/// Thrown by every wait and every `checkCancellation()` of a cancelled task.
class CancellationError : public Error {
public:
    CancellationError() : Error("The operation was cancelled.") {}
};

/// A flag that can be set, but never cleared. Setting it also sets its children. Copies share the same flag.
/// Thread-safe.
class Cancellation {
public:
    Cancellation();
    /// Returns a separate flag that is also set when this one is.
    Cancellation child() const;

    void cancel() const;
    bool isCancelled() const;

    /// Returns the flag of the current task; on a thread without a task, one that is never set.
    static Cancellation current();

private:
    friend class CancellationHandler;
    friend class CancellationScope;
    struct State;
    explicit Cancellation(std::shared_ptr<State> state);
    std::shared_ptr<State> state_;
};

/// While this exists, the given flag is the current one of this thread.
class CancellationScope {
public:
    explicit CancellationScope(const Cancellation& cancellation);
    CancellationScope(const CancellationScope&) = delete;
    ~CancellationScope();

private:
    std::shared_ptr<Cancellation::State> previous_;
};

/// Calls `onCancel` once when the flag is set, on the thread that sets it, or immediately if it's already
/// set. The destructor waits for a running call (unless that runs on the same thread), so don't hold a lock
/// that `onCancel` takes. `onCancel` must not throw.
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
