#include "Platform/Desktop/Gnome.h"

#include "Platform/Desktop/DesktopError.h"
#include "Platform/Desktop/SessionBus.h"
#include "Platform/System/Environment.h"

namespace platform::gnome {

using namespace desktop;

namespace {

bool isThere() {
    return environment::get("XDG_CURRENT_DESKTOP").value_or("").find("GNOME") != std::string::npos;
}

} // namespace

double textScale() {
    constexpr const char *group = "org.gnome.desktop.interface", *key = "text-scaling-factor";
    if (!isThere()) return 1;
    // GLib ends a program that asks for what isn't installed.
    GSettingsSchemaSource* installed = g_settings_schema_source_get_default();
    const std::unique_ptr<GSettingsSchema, Release<g_settings_schema_unref>> schema(
        installed ? g_settings_schema_source_lookup(installed, group, TRUE) : nullptr);
    if (!schema || !g_settings_schema_has_key(schema.get(), key)) return 1;
    return g_settings_get_double(Object<GSettings>(g_settings_new(group)).get(), key);
}

bool hasFileDialog(double limitSeconds) {
    if (!isThere()) return false;
    try {
        Conversation conversation;
        const auto connection = conversation.sharedConnection();
        const auto result = conversation.wait(limitSeconds, [&](auto... arguments) {
            g_dbus_connection_call(connection.get(), "org.freedesktop.portal.Desktop",
                                   "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings",
                                   "Read",
                                   g_variant_new("(ss)", "org.freedesktop.appearance", "color-scheme"),
                                   nullptr, G_DBUS_CALL_FLAGS_NONE, G_MAXINT, arguments...);
        });
        return bool(Variant(g_dbus_connection_call_finish(connection.get(), result.get(), nullptr)));
    } catch (const DesktopError&) {
        return false;
    }
}

} // namespace platform::gnome
