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

/// A flag that, once set, stays; setting it sets the flags made from it. Copies are the same flag. Any
/// thread.
class Cancellation {
public:
    Cancellation();
    /// A flag of its own that is also set with this one.
    Cancellation child() const;

    void cancel() const;
    bool isCancelled() const;

    /// The flag of the running task; on a thread without a task, one that nobody can set.
    static Cancellation current();

private:
    friend class CancellationHandler;
    friend class CancellationScope;
    struct State;
    explicit Cancellation(std::shared_ptr<State> state);
    std::shared_ptr<State> state_;
};

/// Makes a flag the current one of this thread while it lives.
class CancellationScope {
public:
    explicit CancellationScope(const Cancellation& cancellation);
    CancellationScope(const CancellationScope&) = delete;
    ~CancellationScope();

private:
    std::shared_ptr<Cancellation::State> previous_;
};

/// Calls `onCancel` once if the flag is set while this lives, at once if it is set already; on the thread
/// that cancels. The destructor waits for a running call (unless it runs on that very thread), so hold no
/// lock that `onCancel` takes. `onCancel` must not throw.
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
/// Ends at once with CancellationError when the current task is cancelled.
void sleepSeconds(double seconds);

} // namespace platform
