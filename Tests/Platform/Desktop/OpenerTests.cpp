#include "Platform/Desktop/Opener.h"

#include "Platform/System/Files.h"
#include "Tests/Platform/Desktop/BusService.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/PrivateSessionBus.h"
#include "Tests/Support/Script.h"
#include "Tests/Support/Server.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace files = platform::files;
using platform::DesktopError;

namespace {

/// On this desktop one program opens everything, and notes what it was given. GLib looks for programs once
/// per process, so all cases share this one.
TEST(Opener, OpensFilesFoldersAndLinksWithTheUsersPrograms) {
    platform::TemporaryFolder folder;
    const test::ScopedEnvironment home("HOME", folder.path().string());
    const test::ScopedEnvironment data("XDG_DATA_HOME", (folder / "data").string());
    const test::ScopedEnvironment configuration("XDG_CONFIG_HOME", (folder / "config").string());
    // Offers this computer's file types, but none of its programs.
    const test::ScopedEnvironment system("XDG_DATA_DIRS", (folder / "system").string());
    files::createFolder(folder / "system");
    std::filesystem::create_symlink("/usr/share/mime", folder / "system/mime");
    const auto given = folder / "given";
    const auto program =
        test::program(folder / "viewer", "printf '%s' \"$1\" >" + given.string() + ".new && mv " +
                                             given.string() + ".new " + given.string());
    files::createFolder(folder / "data/applications");
    files::write(folder / "data/applications/viewer.desktop",
                 "[Desktop Entry]\nType=Application\nName=Viewer\nExec=" + program.string() +
                     " %u\nMimeType=text/markdown;inode/directory;x-scheme-handler/https;\n");
    files::createFolder(folder / "config");
    files::write(folder / "config/mimeapps.list",
                 "[Default Applications]\ntext/markdown=viewer.desktop\ninode/directory=viewer.desktop\n"
                 "x-scheme-handler/https=viewer.desktop\n");
    const auto file = folder / "Rozmowa; rm -rf $HOME 100% #1.md";
    files::write(file, "# Rozmowa\n");

    platform::SessionOpener opener;
    const auto expectGiven = [&](const std::string& what) {
        test::waitUntil(what, [&] { return files::exists(given); });
        const platform::desktop::Text path(g_filename_from_uri(files::read(given).c_str(), nullptr, nullptr));
        EXPECT_EQ(path ? path.get() : files::read(given), what);
        files::remove(given);
    };
    opener.open(file);
    expectGiven(file);
    opener.openLink("https://lavena.example/support?a=b&c=d");
    expectGiven("https://lavena.example/support?a=b&c=d");
    opener.show(file); // no file manager could select it
    expectGiven(folder.path());

    EXPECT_THROW(opener.openLink("file:///etc/passwd"), DesktopError);
    EXPECT_THROW(opener.openLink("http://nobody.opens.this"), DesktopError);
    EXPECT_THROW(opener.open(folder / "missing"), platform::FileError);
    EXPECT_THROW(opener.show(folder / "missing"), platform::FileError);

    test::PrivateSessionBus bus;
    std::string shown;
    test::BusService manager(
        "org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
        [&](std::string_view method, GVariant* arguments) {
            const platform::desktop::Variant uris(g_variant_get_child_value(arguments, 0));
            const char* uri = nullptr;
            g_variant_get_child(uris.get(), 0, "&s", &uri);
            const platform::desktop::Text path(g_filename_from_uri(uri, nullptr, nullptr));
            shown = std::string(method) + " " + path.get();
            return g_variant_new("()");
        });
    opener.show(file);
    EXPECT_EQ(shown, "ShowItems " + file.string());
    EXPECT_FALSE(files::exists(given));
}

} // namespace
