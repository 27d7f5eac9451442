#include "Platform/Net/DesktopProxy.h"

#include <gio/gio.h>

#include <memory>

namespace platform {

namespace {

template<auto release>
struct Release {
    template<class T>
    void operator()(T* object) const {
        release(object);
    }
};
using Settings = std::unique_ptr<GSettings, Release<g_object_unref>>;
using Text = std::unique_ptr<char, Release<g_free>>;

} // namespace

Proxy desktopProxy() {
    constexpr const char* group = "org.gnome.system.proxy";
    // GLib ends a program that asks for what isn't installed.
    GSettingsSchemaSource* installed = g_settings_schema_source_get_default();
    const std::unique_ptr<GSettingsSchema, Release<g_settings_schema_unref>> schema(
        installed ? g_settings_schema_source_lookup(installed, group, TRUE) : nullptr);
    if (!schema) return {};
    const Settings settings(g_settings_new(group));
    if (Text(g_settings_get_string(settings.get(), "mode")).get() != std::string("manual")) return {};

    Proxy proxy;
    for (const char* kind : {"http", "https"}) { // who enters the first one alone means it for both
        const Settings server(g_settings_get_child(settings.get(), kind));
        const Text host(g_settings_get_string(server.get(), "host"));
        const int port = g_settings_get_int(server.get(), "port");
        if (*host) proxy.address = "http://" + std::string(host.get()) + ":" + std::to_string(port);
    }
    const std::unique_ptr<char*, Release<g_strfreev>> exceptions(
        g_settings_get_strv(settings.get(), "ignore-hosts"));
    for (char** host = exceptions.get(); *host; ++host) {
        const std::string name = *host;
        proxy.exceptions += (name.starts_with("*.") ? name.substr(1) : name) + ",";
    }
    return proxy;
}

} // namespace platform
