#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>

namespace tensyl {

/// A mutex that is held while a function runs. Unfair, as waiting threads get it in any order. Not recursive.
class UnfairLock {
public:
    template<class Function>
    decltype(auto) withLock(Function&& function) {
        std::lock_guard lock(mutex_);
        return std::forward<Function>(function)();
    }

private:
    std::mutex mutex_;
};

/// A value with a lock, so that several threads can read and change it. `get` returns a copy, so use `modify`
/// for a change that depends on the old value. Copies of this object are independent.
template<class Value>
class PropertyLock {
public:
    PropertyLock() = default;
    PropertyLock(Value value) : value_(std::move(value)) {}
    PropertyLock(const PropertyLock& other) : value_(other.get()) {}
    PropertyLock& operator=(const PropertyLock& other) {
        set(other.get());
        return *this;
    }

    Value get() const {
        std::lock_guard lock(mutex_);
        return value_;
    }
    void set(Value value) {
        std::lock_guard lock(mutex_);
        // The old value is destroyed after the lock is released.
        std::swap(value_, value);
    }
    /// Calls a function with a reference to the value, which it may change. Other threads wait meanwhile. The
    /// function must not use this object, or it would wait for itself.
    template<class Change>
    decltype(auto) modify(Change&& change) {
        std::lock_guard lock(mutex_);
        return std::forward<Change>(change)(value_);
    }

private:
    mutable std::mutex mutex_;
    Value value_{};
};

/// Like PropertyLock, but copies share the value.
template<class Value>
class Protected {
public:
    Protected() = default;
    Protected(Value value) : shared_(std::make_shared<PropertyLock<Value>>(std::move(value))) {}

    Value get() const { return shared_->get(); }
    void set(Value value) const { shared_->set(std::move(value)); }
    template<class Change>
    decltype(auto) modify(Change&& change) const {
        return shared_->modify(std::forward<Change>(change));
    }

private:
    std::shared_ptr<PropertyLock<Value>> shared_ = std::make_shared<PropertyLock<Value>>();
};

/// A weak reference that several threads can use.
template<class Value>
class WeakSendableWrapper {
public:
    explicit WeakSendableWrapper(const std::shared_ptr<Value>& value = nullptr) : value_(value) {}
    std::shared_ptr<Value> value() const { return value_.get().lock(); }
    void setValue(const std::shared_ptr<Value>& value) { value_.set(value); }

private:
    PropertyLock<std::weak_ptr<Value>> value_;
};

/// Remembers which windows of audio should no longer be decoded. Each window has a UUID. Thread-safe.
class EarlyStopActor {
public:
    void set(bool stop, const std::string& id) {
        shouldStop_.modify([&](auto& flags) { flags[id] = stop; });
    }
    bool get(const std::string& id) const {
        return shouldStop_.modify([&](const auto& flags) { // only reads, without copying the map
            const auto found = flags.find(id);
            return found != flags.end() && found->second;
        });
    }
    /// Returns the removed flag, if there was one.
    std::optional<bool> remove(const std::string& id) {
        return shouldStop_.modify([&](auto& flags) -> std::optional<bool> {
            auto node = flags.extract(id);
            if (node.empty()) return std::nullopt;
            return node.mapped();
        });
    }

private:
    Protected<std::map<std::string, bool>> shouldStop_;
};

struct ConcurrencyUtilities {
    static int activeProcessorCount();
};

} // namespace tensyl
