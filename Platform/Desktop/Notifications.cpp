#include "Platform/Desktop/Notifications.h"

#include "Platform/Desktop/SessionBus.h"

#include <algorithm>
#include <chrono>
#include <future>
#include <map>
#include <mutex>
#include <string_view>
#include <thread>
#include <utility>

namespace platform {

namespace {

using desktop::Object;
using desktop::Variant;

constexpr const char* service = "org.freedesktop.Notifications"; ///< also the name of its interface
constexpr const char* path = "/org/freedesktop/Notifications";

std::string escapeMarkup(std::string_view text) {
    std::string escaped;
    for (const char byte : text) {
        if (byte == '&')
            escaped += "&amp;";
        else if (byte == '<')
            escaped += "&lt;";
        else if (byte == '>')
            escaped += "&gt;";
        else
            escaped += byte;
    }
    return escaped;
}

} // namespace

/// Runs a thread that shows the notifications and receives the clicks, with its own connection to the session
/// bus. Only this thread uses the fields below `handler`.
struct SessionNotifications::State {
    State(std::string name, std::string entry)
        : application(std::move(name)),
          desktopEntry(std::move(entry)),
          context(g_main_context_new()),
          cancellable(g_cancellable_new()),
          thread([this] { run(); }) {}

    ~State() {
        invoke([this] { isEnding = true; }); // runs after the pending notifications have been sent
        // If the notification service hangs, stops waiting for its answer.
        if (ended.get_future().wait_for(std::chrono::seconds(1)) == std::future_status::timeout)
            g_cancellable_cancel(cancellable.get());
        thread.join();
        g_main_context_unref(context);
    }

    /// Queues the function to run on the thread, after a delay if given.
    void invoke(std::function<void()> function, int afterSeconds = 0) {
        GSource* source = g_timeout_source_new(guint(afterSeconds) * 1000);
        g_source_set_callback(
            source,
            [](gpointer data) -> gboolean {
                (*static_cast<std::function<void()>*>(data))();
                return G_SOURCE_REMOVE;
            },
            new std::function<void()>(std::move(function)),
            [](gpointer data) { delete static_cast<std::function<void()>*>(data); });
        g_source_attach(source, context);
        g_source_unref(source);
    }

    void run() {
        g_main_context_push_thread_default(context);
        while (!isEnding) g_main_context_iteration(context, TRUE);
        connection.reset();
        while (g_main_context_iteration(context, FALSE)) {
        }
        g_main_context_pop_thread_default(context);
        ended.set_value();
    }

    bool connect() {
        if (connection && !g_dbus_connection_is_closed(connection.get())) return true;
        const std::string address = desktop::busAddress();
        if (address.empty()) return false;
        targets.clear();
        connection.reset(g_dbus_connection_new_for_address_sync(
            address.c_str(),
            GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                 G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
            nullptr, cancellable.get(), nullptr));
        if (!connection) return false;
        g_dbus_connection_signal_subscribe(
            connection.get(), service, service, nullptr, path, nullptr, G_DBUS_SIGNAL_FLAGS_NONE,
            [](GDBusConnection*, const char*, const char*, const char*, const char* signal, GVariant* values,
               gpointer data) { static_cast<State*>(data)->handleSignal(signal, values); },
            this, nullptr);
        return true;
    }

    Variant call(const char* method, GVariant* arguments, const char* reply) {
        return Variant(g_dbus_connection_call_sync(
            connection.get(), service, path, service, method, arguments, G_VARIANT_TYPE(reply),
            G_DBUS_CALL_FLAGS_NONE, int(desktop::serviceTimeoutSeconds * 1000), cancellable.get(), nullptr));
    }

    void show(const Notification& notification, int retriesLeft = 30) {
        // A notification that can't be shown must not make the reported operation fail.
        if (!connect()) return;
        const Variant answer = call("GetCapabilities", nullptr, "(as)");
        if (!answer) {
            // At login, the desktop's service may start later than this program. So try again every second,
            // up to 30 times.
            if (retriesLeft > 0) invoke([=, this] { show(notification, retriesLeft - 1); }, 1);
            return;
        }
        const Variant list(g_variant_get_child_value(answer.get(), 0));
        const std::unique_ptr<const char*, desktop::Release<g_free>> names(
            g_variant_get_strv(list.get(), nullptr));
        const bool supportsMarkup = g_strv_contains(names.get(), "body-markup");

        GVariantBuilder actions, hints;
        g_variant_builder_init(&actions, G_VARIANT_TYPE("as"));
        g_variant_builder_add(&actions, "s", "default"); // a click on the notification itself
        g_variant_builder_add(&actions, "s", application.c_str());
        g_variant_builder_init(&hints, G_VARIANT_TYPE("a{sv}"));
        g_variant_builder_add(&hints, "{sv}", "desktop-entry", g_variant_new_string(desktopEntry.c_str()));
        g_variant_builder_add(&hints, "{sv}", "suppress-sound",
                              g_variant_new_boolean(TRUE)); // a sound would be recorded
        const std::string body = supportsMarkup ? escapeMarkup(notification.body) : notification.body;
        // The 0 means that no older notification is replaced, the -1 that the desktop decides how long to
        // show it.
        const Variant shown =
            call("Notify",
                 g_variant_new("(susssasa{sv}i)", application.c_str(), guint32(0), desktopEntry.c_str(),
                               notification.title.c_str(), body.c_str(), &actions, &hints, gint32(-1)),
                 "(u)");
        if (!shown) return;
        guint32 id = 0;
        g_variant_get(shown.get(), "(u)", &id);
        targets[id] = notification.target;
    }

    void handleSignal(std::string_view signal, GVariant* values) {
        if (signal == "NotificationClosed" && g_variant_is_of_type(values, G_VARIANT_TYPE("(uu)"))) {
            guint32 id = 0, reason = 0;
            g_variant_get(values, "(uu)", &id, &reason);
            targets.erase(id);
        }
        // The signals for a click have a notification's ID and a text.
        if (!g_variant_is_of_type(values, G_VARIANT_TYPE("(us)"))) return;
        guint32 id = 0;
        const char* text = nullptr;
        g_variant_get(values, "(u&s)", &id, &text);
        const auto target = targets.find(id);
        if (target == targets.end()) return; // a click on another program's notification
        if (signal == "ActivationToken") {
            activationToken = text;
        } else if (signal == "ActionInvoked") {
            ClickHandler onClick;
            {
                std::lock_guard lock(mutex);
                onClick = handler;
            }
            const std::string token = std::exchange(activationToken, "");
            if (onClick) onClick(target->second, token);
        }
    }

    const std::string application, desktopEntry;
    GMainContext* const context;
    const Object<GCancellable> cancellable;
    std::promise<void> ended;
    std::mutex mutex;
    ClickHandler handler;

    Object<GDBusConnection> connection;
    std::map<guint32, std::string> targets; ///< `Notification::target`, by the notification's ID
    std::string activationToken;
    bool isEnding = false;
    std::thread thread; ///< declared last, as it uses all of the above
};

SessionNotifications::SessionNotifications(std::string application, std::string desktopEntry)
    : state_(std::make_unique<State>(std::move(application), std::move(desktopEntry))) {}

SessionNotifications::~SessionNotifications() = default;

void SessionNotifications::post(Notification notification) {
    state_->invoke(
        [state = state_.get(), notification = std::move(notification)] { state->show(notification); });
}

void SessionNotifications::setClickHandler(ClickHandler handler) {
    std::lock_guard lock(state_->mutex);
    state_->handler = std::move(handler);
}

} // namespace platform
