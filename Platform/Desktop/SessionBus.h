#pragma once

#include <gio/gio.h>

#include <functional>
#include <memory>
#include <string>

/// GLib helpers, internal to this folder.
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

/// The timeout for a service. A working one answers sooner.
constexpr double serviceSeconds = 5;

/// The session bus's address, or empty if there is none. GLib would start one if it found a display.
std::string busAddress();

/// Runs asynchronous GIO operations to completion, one after the other, on the thread that created it.
class GioLoop {
public:
    GioLoop();
    GioLoop(const GioLoop&) = delete;
    ~GioLoop();

    using Start = std::function<void(GCancellable*, GAsyncReadyCallback, gpointer)>;
    /// Throws DesktopError on a timeout, and CancellationError if the task is cancelled.
    Object<GAsyncResult> wait(double limitSeconds, const Start& start);

    /// Returns the connection that GLib's own libraries share. GLib would end this process when the bus goes
    /// away, but not as long as this is held. Throws DesktopError.
    Object<GDBusConnection> sharedConnection();

private:
    GMainContext* context_;
};

} // namespace platform::desktop
