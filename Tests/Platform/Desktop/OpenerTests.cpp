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

/// Sets up a desktop on which one program opens everything, and writes down what it was given. GLib looks for
/// programs only once per process, so all cases are in this test.
TEST(Opener, OpensFilesFoldersAndLinksWithTheUsersPrograms) {
    platform::TemporaryFolder folder;
    const test::ScopedEnvironment home("HOME", folder.path().string());
    const test::ScopedEnvironment data("XDG_DATA_HOME", (folder / "data").string());
    const test::ScopedEnvironment configuration("XDG_CONFIG_HOME", (folder / "config").string());
    // Offers this computer's file types, but none of its programs.
    const test::ScopedEnvironment system("XDG_DATA_DIRS", (folder / "system").string());
    files::createFolder(folder / "system");
    std::filesystem::create_symlink("/usr/share/mime", folder / "system/mime");
    const auto openedByViewer = folder / "given";
    const auto program =
        test::program(folder / "viewer", "printf '%s' \"$1\" >" + openedByViewer.string() + ".new && mv " +
                                             openedByViewer.string() + ".new " + openedByViewer.string());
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
    const auto expectOpened = [&](const std::string& what) {
        test::waitUntil(what, [&] { return files::exists(openedByViewer); });
        const platform::desktop::Text path(
            g_filename_from_uri(files::read(openedByViewer).c_str(), nullptr, nullptr));
        EXPECT_EQ(path ? path.get() : files::read(openedByViewer), what);
        files::remove(openedByViewer);
    };
    opener.open(file);
    expectOpened(file);
    opener.openLink("https://lavena.example/support?a=b&c=d");
    expectOpened("https://lavena.example/support?a=b&c=d");
    opener.show(file);
    expectOpened(folder.path()); // as there is no file manager that could select the file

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
    EXPECT_FALSE(files::exists(openedByViewer));
}

} // namespace
