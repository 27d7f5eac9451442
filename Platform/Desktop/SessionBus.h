#pragma once

#include <gio/gio.h>

#include <functional>
#include <memory>
#include <string>

/// Helpers for calling desktop services with GLib. Internal to this folder.
namespace platform::desktop {

/// Lets std::unique_ptr release an object with the function `release`.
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

/// Receives the error of a GLib function: `call(..., failure.out())`.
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

/// How long to wait for a service's answer. One that works answers sooner.
constexpr double serviceTimeoutSeconds = 5;

/// Returns the address of the session bus, or "" if there is none. In that case, GLib's own function might
/// start a bus.
std::string busAddress();

/// Waits for asynchronous GIO operations, one after the other. Use it on the thread that created it.
class GioLoop {
public:
    GioLoop();
    GioLoop(const GioLoop&) = delete;
    ~GioLoop();

    /// Gets what every asynchronous GIO function takes as its last arguments: a cancellable, a callback and
    /// the callback's data.
    using Start = std::function<void(GCancellable*, GAsyncReadyCallback, gpointer)>;
    /// Starts an operation and returns its result. Throws DesktopError on a timeout, and CancellationError if
    /// the task is cancelled.
    Object<GAsyncResult> wait(double limitSeconds, const Start& start);

    /// Returns the connection to the session bus that GLib's own libraries share. Hold it while you use such
    /// a library. Otherwise, the library would open a connection itself, and GLib would end this process if
    /// the bus went away. For the returned connection, that is switched off. Throws like wait().
    Object<GDBusConnection> sharedConnection();

private:
    GMainContext* context_;
};

} // namespace platform::desktop
