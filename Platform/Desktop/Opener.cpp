#include "Platform/Desktop/Opener.h"

#include "Platform/Desktop/SessionBus.h"
#include "Platform/System/Files.h"

#include <algorithm>
#include <array>
#include <cerrno>

namespace platform {

namespace {

using desktop::Failure;
using desktop::Object;
using desktop::Variant;

/// How long to wait for the file manager, which may have to start first.
constexpr double fileManagerSeconds = 15;

using desktop::Text;

std::string uriOf(const Path& path) {
    const Path whole = std::filesystem::absolute(path);
    return Text(g_filename_to_uri(whole.c_str(), nullptr, nullptr)).get();
}

void launch(const std::string& uri) {
    // GLib uses the shared connection for every program that it starts, so hold it; see sharedConnection().
    desktop::GioLoop loop;
    Object<GDBusConnection> connection;
    try {
        connection = loop.sharedConnection();
    } catch (const DesktopError&) {
        // Most programs can be started without a bus, too.
    }
    const auto result = loop.wait(desktop::serviceTimeoutSeconds, [&](auto... asyncArguments) {
        g_app_info_launch_default_for_uri_async(uri.c_str(), nullptr, asyncArguments...);
    });
    Failure failure;
    if (!g_app_info_launch_default_for_uri_finish(result.get(), failure.out()))
        throw DesktopError(DesktopError::Case::noProgram,
                           "No program can open " + uri + ": " + failure.message());
}

} // namespace

void SessionOpener::open(const Path& fileOrFolder) {
    if (!files::exists(fileOrFolder)) throw FileError("open", fileOrFolder, ENOENT);
    launch(uriOf(fileOrFolder));
}

void SessionOpener::openLink(std::string_view url) {
    constexpr std::array<std::string_view, 3> schemes{"https://", "http://", "mailto:"};
    if (std::none_of(schemes.begin(), schemes.end(), [&](auto scheme) { return url.starts_with(scheme); }))
        throw DesktopError(DesktopError::Case::refused, "Unsupported link: " + std::string(url));
    launch(std::string(url));
}

void SessionOpener::show(const Path& fileOrFolder) {
    if (!files::exists(fileOrFolder)) throw FileError("show", fileOrFolder, ENOENT);
    const std::string uri = uriOf(fileOrFolder);
    try {
        desktop::GioLoop loop;
        const auto connection = loop.sharedConnection();
        const char* uris[] = {uri.c_str(), nullptr};
        const auto result = loop.wait(fileManagerSeconds, [&](auto... asyncArguments) {
            g_dbus_connection_call(connection.get(), "org.freedesktop.FileManager1",
                                   "/org/freedesktop/FileManager1", "org.freedesktop.FileManager1",
                                   "ShowItems", g_variant_new("(^ass)", uris, ""), nullptr,
                                   G_DBUS_CALL_FLAGS_NONE, G_MAXINT, asyncArguments...);
        });
        if (Variant(g_dbus_connection_call_finish(connection.get(), result.get(), nullptr))) return;
    } catch (const DesktopError&) {
        // Without a bus there may still be a file manager.
    }
    launch(uriOf(fileOrFolder.parent_path()));
}

} // namespace platform
