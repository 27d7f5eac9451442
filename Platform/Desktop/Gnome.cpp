#include "Platform/Desktop/Gnome.h"

#include "Platform/Desktop/DesktopError.h"
#include "Platform/Desktop/SessionBus.h"
#include "Platform/System/Environment.h"

namespace platform::gnome {

using namespace desktop;

namespace {

bool isGnome() {
    return environment::get("XDG_CURRENT_DESKTOP").value_or("").find("GNOME") != std::string::npos;
}

/// Returns a group of GNOME's settings, or null on other desktops. Also returns null if the group isn't
/// installed, because GLib would then abort the program.
Object<GSettings> settings(const char* group) {
    GSettingsSchemaSource* installed = isGnome() ? g_settings_schema_source_get_default() : nullptr;
    const std::unique_ptr<GSettingsSchema, Release<g_settings_schema_unref>> schema(
        installed ? g_settings_schema_source_lookup(installed, group, TRUE) : nullptr);
    return Object<GSettings>(schema ? g_settings_new(group) : nullptr);
}

} // namespace

double textScale() {
    const auto interface = settings("org.gnome.desktop.interface");
    return interface ? g_settings_get_double(interface.get(), "text-scaling-factor") : 1;
}

std::string hostsWithoutProxy() {
    const auto proxy = settings("org.gnome.system.proxy");
    if (!proxy) return "";
    const std::unique_ptr<char*, Release<g_strfreev>> hosts(g_settings_get_strv(proxy.get(), "ignore-hosts"));
    std::string exceptions;
    for (char** host = hosts.get(); *host; ++host) {
        const std::string name = *host;
        // "*.example.org" becomes ".example.org".
        exceptions += (name.starts_with("*.") ? name.substr(1) : name) + ",";
    }
    return exceptions;
}

bool hasFileDialog(double limitSeconds) {
    if (!isGnome()) return false;
    try {
        GioLoop loop;
        const auto connection = loop.sharedConnection();
        // Reads any setting, only to see whether the service answers.
        const auto result = loop.wait(limitSeconds, [&](auto... asyncArguments) {
            g_dbus_connection_call(connection.get(), "org.freedesktop.portal.Desktop",
                                   "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings",
                                   "Read",
                                   g_variant_new("(ss)", "org.freedesktop.appearance", "color-scheme"),
                                   nullptr, G_DBUS_CALL_FLAGS_NONE, G_MAXINT, asyncArguments...);
        });
        return bool(Variant(g_dbus_connection_call_finish(connection.get(), result.get(), nullptr)));
    } catch (const DesktopError&) {
        return false;
    }
}

} // namespace platform::gnome
