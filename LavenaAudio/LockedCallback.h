#pragma once

#include <functional>
#include <mutex>
#include <utility>

namespace lavena {

/// A callback that one thread may replace while others call it. The lock isn't held during a call, so the old
/// callback may still run for a moment after it was replaced.
template<class Value>
class LockedCallback {
public:
    using Function = std::function<void(Value)>;

    LockedCallback& operator=(Function function) {
        std::lock_guard lock(mutex_);
        function_.swap(function); // the old function is destroyed after the lock is released
        return *this;
    }
    Function get() const {
        std::lock_guard lock(mutex_);
        return function_;
    }
    /// Calls the callback, if there is one.
    void operator()(Value value) const {
        if (const Function function = get()) function(std::forward<Value>(value));
    }

private:
    mutable std::mutex mutex_;
    Function function_;
};

} // namespace lavena
