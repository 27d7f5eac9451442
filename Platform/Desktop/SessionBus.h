#pragma once

#include <gio/gio.h>

#include <functional>
#include <memory>
#include <string>

/// What the sources of this folder share of GLib; no other library reads it.
namespace platform::desktop {

template<auto release>
struct Release {
    template<class T>
    void operator()(T* object) const {
        release(object);
    }
};
template<class T>
using Object = std::unique_ptr<T, Release<g_object_unref>>;
using Text = std::unique_ptr<char, Release<g_free>>;
using Variant = std::unique_ptr<GVariant, Release<g_variant_unref>>;

/// Where a function of GLib leaves its reason: `call(..., failure.out())`.
class Failure {
public:
    Failure() = default;
    Failure(const Failure&) = delete;
    ~Failure() { g_clear_error(&error_); }
    GError** out() {
        g_clear_error(&error_);
        return &error_;
    }
    const GError* get() const { return error_; }
    explicit operator bool() const { return error_ != nullptr; }
    std::string message() const { return error_ ? error_->message : "no reason given"; }

private:
    GError* error_ = nullptr;
};

/// A service that works answers sooner.
constexpr double serviceSeconds = 5;

/// Of the user's session; empty when there is none. GLib itself would start one where it finds a display.
std::string busAddress();

/// Runs asynchronous operations of GIO to their ends, one after the other, on the thread that made it.
class Conversation {
public:
    Conversation();
    Conversation(const Conversation&) = delete;
    ~Conversation();

    using Start = std::function<void(GCancellable*, GAsyncReadyCallback, gpointer)>;
    /// Throws DesktopError when the time is over, and CancellationError in a cancelled task.
    Object<GAsyncResult> wait(double limitSeconds, const Start& start);

    /// The connection that GLib's own libraries share. They would end this process when the bus goes away:
    /// not while somebody holds this. Throws DesktopError.
    Object<GDBusConnection> sharedConnection();

private:
    GMainContext* context_;
};

} // namespace platform::desktop
