#include "Platform/Desktop/StayingAwake.h"

#include "Platform/Desktop/DesktopError.h"
#include "Platform/Desktop/SessionBus.h"

namespace platform {

using namespace desktop;

std::shared_ptr<void> stayAwake(const std::string& application, const std::string& reason) {
    const std::string address = busAddress();
    if (address.empty()) return nullptr;
    constexpr guint32 suspend = 4; // the same flag in both requests below
    try {
        GioLoop loop;
        // The request lasts as long as its connection, so it gets a connection of its own.
        const auto connectResult = loop.wait(serviceTimeoutSeconds, [&](auto... asyncArguments) {
            g_dbus_connection_new_for_address(
                address.c_str(),
                GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                     G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
                nullptr, asyncArguments...);
        });
        Object<GDBusConnection> connection(
            g_dbus_connection_new_for_address_finish(connectResult.get(), nullptr));
        if (!connection) return nullptr;
        const auto inhibit = [&](const char* service, const char* path, const char* interface,
                                 GVariant* request) {
            const auto answer = loop.wait(serviceTimeoutSeconds, [&](auto... asyncArguments) {
                g_dbus_connection_call(connection.get(), service, path, interface, "Inhibit", request,
                                       nullptr, G_DBUS_CALL_FLAGS_NONE, G_MAXINT, asyncArguments...);
            });
            return bool(Variant(g_dbus_connection_call_finish(connection.get(), answer.get(), nullptr)));
        };
        // GNOME requires the program's name. The portal doesn't know the name of a program started in a
        // terminal, but reports success all the same. So asks GNOME directly first.
        constexpr const char* gnome = "org.gnome.SessionManager";
        if (inhibit(gnome, "/org/gnome/SessionManager", gnome,
                    g_variant_new("(susu)", application.c_str(), /*window=*/0, reason.c_str(), suspend)) ||
            inhibit("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop",
                    "org.freedesktop.portal.Inhibit",
                    g_variant_new_parsed("('', %u, {'reason': <%s>})", suspend, reason.c_str())))
            return connection;
        return nullptr;
    } catch (const DesktopError&) {
        return nullptr;
    }
}

} // namespace platform
