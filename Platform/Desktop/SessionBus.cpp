#include "Platform/Desktop/SessionBus.h"

#include "Platform/Desktop/DesktopError.h"
#include "Platform/System/Date.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"

namespace platform::desktop {

std::string busAddress() {
    if (auto address = environment::get("DBUS_SESSION_BUS_ADDRESS"); address && !address->empty())
        return *address;
    const auto folder = environment::get("XDG_RUNTIME_DIR");
    if (!folder || folder->empty()) return "";
    const Path socket = Path(*folder) / "bus";
    return files::exists(socket) ? "unix:path=" + socket.string() : "";
}

GioLoop::GioLoop() : context_(g_main_context_new()) { g_main_context_push_thread_default(context_); }

GioLoop::~GioLoop() {
    // A last iteration releases completed operations.
    while (g_main_context_iteration(context_, FALSE)) {
    }
    g_main_context_pop_thread_default(context_);
    g_main_context_unref(context_);
}

Object<GAsyncResult> GioLoop::wait(double limitSeconds, const Start& start) {
    checkCancellation();
    const CancellationHandler wake([this] { g_main_context_wakeup(context_); });
    const Object<GCancellable> cancellable(g_cancellable_new());

    // The answer is shared with the operation, which outlives this call if it neither completes nor reacts to
    // cancellation.
    using Answer = std::shared_ptr<Object<GAsyncResult>>;
    const Answer answer = std::make_shared<Object<GAsyncResult>>();
    start(
        cancellable.get(),
        [](GObject*, GAsyncResult* result, gpointer data) {
            const std::unique_ptr<Answer> receiver(static_cast<Answer*>(data));
            (*receiver)->reset(G_ASYNC_RESULT(g_object_ref(result)));
        },
        new Answer(answer));

    const auto runUntil = [&](double end, bool (*shouldStop)()) {
        while (!*answer && !shouldStop()) {
            const double left = end - clocks::steadySeconds();
            if (left <= 0) return;
            // The timer does nothing but end the iteration in time.
            GSource* timer = g_timeout_source_new(guint(left * 1000) + 1);
            g_source_set_callback(
                timer, [](gpointer) -> gboolean { return G_SOURCE_REMOVE; }, nullptr, nullptr);
            g_source_attach(timer, context_);
            g_main_context_iteration(context_, TRUE);
            g_source_destroy(timer);
            g_source_unref(timer);
        }
    };
    runUntil(clocks::steadySeconds() + limitSeconds, isCancelled);
    if (!*answer) {
        // The operation will report its end on the thread that cancels it. That must be this one, which then
        // waits up to a second for the report.
        g_cancellable_cancel(cancellable.get());
        runUntil(clocks::steadySeconds() + 1, [] { return false; });
        checkCancellation();
        throw DesktopError(DesktopError::Case::unavailable, "The desktop service doesn't respond.");
    }
    return std::move(*answer);
}

Object<GDBusConnection> GioLoop::sharedConnection() {
    if (busAddress().empty()) throw DesktopError(DesktopError::Case::unavailable, "There is no session bus.");
    const auto result = wait(serviceTimeoutSeconds, [](auto... asyncArguments) {
        g_bus_get(G_BUS_TYPE_SESSION, asyncArguments...);
    });
    Failure failure;
    Object<GDBusConnection> connection(g_bus_get_finish(result.get(), failure.out()));
    if (!connection)
        throw DesktopError(DesktopError::Case::unavailable,
                           "The session bus can't be reached: " + failure.message());
    g_dbus_connection_set_exit_on_close(connection.get(), FALSE);
    return connection;
}

} // namespace platform::desktop
