#include "Platform/Desktop/TextScale.h"

#include "Platform/Desktop/SessionBus.h"

namespace platform {

double textScale() {
    using namespace desktop;
    constexpr const char *group = "org.gnome.desktop.interface", *key = "text-scaling-factor";
    // GLib ends a program that asks for what isn't installed.
    GSettingsSchemaSource* installed = g_settings_schema_source_get_default();
    const std::unique_ptr<GSettingsSchema, Release<g_settings_schema_unref>> schema(
        installed ? g_settings_schema_source_lookup(installed, group, TRUE) : nullptr);
    if (!schema || !g_settings_schema_has_key(schema.get(), key)) return 1;
    return g_settings_get_double(Object<GSettings>(g_settings_new(group)).get(), key);
}

} // namespace platform
