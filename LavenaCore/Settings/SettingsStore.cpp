#include "LavenaCore/Settings/SettingsStore.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"

#include <string>

namespace lavena {

namespace {

/// Renames the file to "settings-unreadable.json", with a number appended if that name is taken.
void moveAside(const platform::Path& file) {
    for (int number = 1;; ++number) {
        platform::Path kept = file;
        kept.replace_filename(file.stem().string() + "-unreadable" +
                              (number > 1 ? "-" + std::to_string(number) : "") + file.extension().string());
        try {
            return platform::files::move(file, kept);
        } catch (const platform::FileError& error) {
            if (error.kind != platform::FileError::Case::exists) throw;
        }
    }
}

} // namespace

SettingsStore::SettingsStore(platform::Path file) : file_(std::move(file)) {}

platform::Path SettingsStore::defaultURL(const platform::Path& databasePath) {
    return databasePath.parent_path() / "settings.json";
}

LavenaSettings SettingsStore::load() {
    const std::lock_guard lock(mutex_);
    isUnreadable_ = false;
    try {
        if (const auto text = platform::files::readIfPresent(file_))
            return LavenaSettings::fromJson(
                platform::Json::parse(*text, platform::Json::RepeatedKeys::allowed));
    } catch (const platform::Error&) {
        isUnreadable_ = true; // the next `save` keeps it under another name
    }
    return {};
}

void SettingsStore::save(const LavenaSettings& settings) {
    const std::lock_guard lock(mutex_);
    if (file_.has_parent_path()) platform::files::createFolder(file_.parent_path());
    if (isUnreadable_ && platform::files::exists(file_)) moveAside(file_);
    isUnreadable_ = false;
    platform::files::write(
        file_, settings.toJson().write({.pretty = true, .sortedKeys = true, .escapeSlashes = true}));
}

} // namespace lavena
