#pragma once

#include <functional>
#include <mutex>
#include <utility>

namespace lavena {

/// A callback that one thread may replace while others call it. It runs outside the lock, so one that was
/// just replaced may run once more.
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
    /// Does nothing without a callback.
    void operator()(Value value) const {
        if (const Function function = get()) function(std::forward<Value>(value));
    }

private:
    mutable std::mutex mutex_;
    Function function_;
};

} // namespace lavena
