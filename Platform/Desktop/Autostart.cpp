#include "Platform/Desktop/Autostart.h"

#include "Platform/Desktop/SessionBus.h"
#include "Platform/System/Files.h"
#include "Platform/System/Folders.h"

namespace platform {

namespace {

constexpr const char* group = G_KEY_FILE_DESKTOP_GROUP;
/// The key that GNOME's settings use to switch an entry off.
constexpr const char* enabledKey = "X-GNOME-Autostart-enabled";

using desktop::Text;
using KeyFile = std::unique_ptr<GKeyFile, desktop::Release<g_key_file_unref>>;

/// Quotes an argument as desktop entries require: escapes "%" and everything that a shell would interpret.
std::string inQuotes(std::string_view argument) {
    std::string result = "\"";
    for (const char byte : argument) {
        if (std::string_view("\"`$\\").find(byte) != std::string_view::npos) result += '\\';
        if (byte == '%') result += '%';
        result += byte;
    }
    return result + '"';
}

bool booleanOr(bool fallback, GKeyFile* entry, const char* key) {
    desktop::Failure failure;
    const bool value = g_key_file_get_boolean(entry, group, key, failure.out());
    return failure ? fallback : value;
}

} // namespace

AutostartEntry::AutostartEntry(Path program, std::string desktopEntry, std::vector<std::string> arguments)
    : program_(std::move(program)), fileName_(desktopEntry + ".desktop"), arguments_(std::move(arguments)) {}

Path AutostartEntry::menuEntry() const {
    const Path prefix = program_.parent_path().parent_path(); // "/usr" for "/usr/bin/program"
    return prefix / "share/applications" / fileName_;
}
Path AutostartEntry::autostartFile() const { return folders::configuration() / "autostart" / fileName_; }

bool AutostartEntry::isProgramInstalled() const { return files::exists(menuEntry()); }

bool AutostartEntry::isOn() const {
    const KeyFile entry(g_key_file_new());
    if (!g_key_file_load_from_file(entry.get(), autostartFile().c_str(), G_KEY_FILE_NONE, nullptr))
        return false;
    const Text program(g_key_file_get_string(entry.get(), group, G_KEY_FILE_DESKTOP_KEY_TRY_EXEC, nullptr));
    const bool isHidden = booleanOr(false, entry.get(), G_KEY_FILE_DESKTOP_KEY_HIDDEN);
    const bool isEnabled = booleanOr(true, entry.get(), enabledKey);
    return !isHidden && isEnabled && program && files::isExecutable(program.get());
}

void AutostartEntry::set(bool on) {
    if (!on) {
        files::remove(autostartFile());
        return;
    }
    // Start from the menu entry, which has the name and the icon.
    const KeyFile entry(g_key_file_new());
    if (!g_key_file_load_from_file(entry.get(), menuEntry().c_str(), G_KEY_FILE_KEEP_TRANSLATIONS, nullptr))
        throw DesktopError(DesktopError::Case::notInstalled, program_.string() + " is not installed.");
    std::string command = inQuotes(program_.string());
    for (const auto& argument : arguments_) command += " " + inQuotes(argument);
    g_key_file_set_string(entry.get(), group, G_KEY_FILE_DESKTOP_KEY_EXEC, command.c_str());
    g_key_file_set_string(entry.get(), group, G_KEY_FILE_DESKTOP_KEY_TRY_EXEC, program_.c_str());
    g_key_file_set_boolean(entry.get(), group, enabledKey, TRUE);
    // Removes two keys that would let the desktop start the program without the arguments.
    for (const char* key : {G_KEY_FILE_DESKTOP_KEY_DBUS_ACTIVATABLE, G_KEY_FILE_DESKTOP_KEY_ACTIONS})
        g_key_file_remove_key(entry.get(), group, key, nullptr);

    gsize length = 0;
    const Text text(g_key_file_to_data(entry.get(), &length, nullptr));
    files::createFolder(autostartFile().parent_path());
    files::write(autostartFile(), {text.get(), length});
}

} // namespace platform
