#include "Platform/Desktop/Autostart.h"

#include "Platform/Desktop/SessionBus.h"
#include "Platform/System/Files.h"
#include "Platform/Text/WhiteSpace.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/Script.h"

#include <gmock/gmock.h>

#include <filesystem>

namespace files = platform::files;

namespace {

class AutostartTest : public testing::Test {
protected:
    /// Installs a program and its menu entry, as the install rules do.
    platform::Path install(const std::string& prefix) {
        const auto program = test::program(folder_ / prefix / "bin/lavena", "");
        files::createFolder(folder_ / prefix / "share/applications");
        files::write(
            folder_ / prefix / "share/applications/local.lavena.Lavena.desktop",
            "[Desktop Entry]\nType=Application\nName=Lavena\nName[pl]=Lavena po polsku\nExec=lavena %U\n"
            "Icon=lavena\nDBusActivatable=true\n");
        return program;
    }
    static platform::AutostartEntry entryOf(const platform::Path& program) {
        return {program, "local.lavena.Lavena", {"--at-login", "100%"}}; // "%" has to be escaped
    }

    platform::TemporaryFolder folder_;
    test::ScopedEnvironment configuration_{"XDG_CONFIG_HOME", (folder_ / "config").string()};
    const platform::Path file_ = folder_ / "config/autostart/local.lavena.Lavena.desktop";
};

TEST_F(AutostartTest, StartsTheProgramWithItsArguments) {
    const auto program = install("my \"$HOME\" `x` \\ 5%");
    auto entry = entryOf(program);
    EXPECT_FALSE(entry.isOn());
    entry.set(true);
    EXPECT_TRUE(entry.isOn());

    const std::unique_ptr<GKeyFile, platform::desktop::Release<g_key_file_unref>> file(g_key_file_new());
    ASSERT_TRUE(g_key_file_load_from_file(file.get(), file_.c_str(), G_KEY_FILE_KEEP_TRANSLATIONS, nullptr));
    const auto value = [&](const char* key) -> std::string {
        const platform::desktop::Text text(g_key_file_get_string(file.get(), "Desktop Entry", key, nullptr));
        return text ? text.get() : "";
    };
    char** arguments = nullptr;
    ASSERT_TRUE(g_shell_parse_argv(value("Exec").c_str(), nullptr, &arguments, nullptr));
    const std::unique_ptr<char*, platform::desktop::Release<g_strfreev>> owner(arguments);
    // In a desktop entry, "%%" stands for "%".
    EXPECT_EQ(arguments[0], platform::text::replacing(program.string(), "%", "%%"));
    EXPECT_STREQ(arguments[1], "--at-login");
    EXPECT_STREQ(arguments[2], "100%%");
    EXPECT_EQ(value("Name[pl]"), "Lavena po polsku");
    EXPECT_EQ(value("DBusActivatable"), "")
        << "would let the desktop start the program without its arguments";

    entry.set(false);
    EXPECT_FALSE(entry.isOn());
    entry.set(false); // does nothing
}

TEST_F(AutostartTest, RespectsTheDesktopsSettings) {
    const auto program = install("usr");
    auto entry = entryOf(program);
    for (const std::string off : {"Hidden=true", "X-GNOME-Autostart-enabled=false"}) {
        files::remove(file_);
        files::createFolder(file_.parent_path());
        files::write(file_, "[Desktop Entry]\nTryExec=" + program.string() + "\n" + off + "\n");
        EXPECT_FALSE(entry.isOn()) << off;
        entry.set(true);
        EXPECT_TRUE(entry.isOn()) << off;
    }
    files::remove(program);
    EXPECT_FALSE(entry.isOn()) << "the program has been removed";
}

TEST_F(AutostartTest, NeedsAnInstalledProgram) {
    auto entry = entryOf(folder_ / "build/lavena");
    EXPECT_FALSE(entry.isProgramInstalled());
    EXPECT_THROW(entry.set(true), platform::DesktopError);
    EXPECT_FALSE(entry.isOn());
    EXPECT_TRUE(entryOf(install("usr")).isProgramInstalled());
}

} // namespace
