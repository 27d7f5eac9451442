#include "LavenaCore/Settings/SettingsStore.h"

#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"

#include <string>

namespace lavena {

namespace {

/// Renames the file to "settings-unreadable.json", with a number appended if that name is taken.
void moveAside(const platform::Path& url) {
    for (int number = 1;; ++number) {
        platform::Path kept = url;
        kept.replace_filename(url.stem().string() + "-unreadable" +
                              (number > 1 ? "-" + std::to_string(number) : "") + url.extension().string());
        try {
            return platform::files::move(url, kept);
        } catch (const platform::FileError& error) {
            if (error.kind != platform::FileError::Case::exists) throw;
        }
    }
}

} // namespace

SettingsStore::SettingsStore(platform::Path url) : url_(std::move(url)) {}

platform::Path SettingsStore::defaultURL(const platform::Path& databasePath) {
    return databasePath.parent_path() / "settings.json";
}

LavenaSettings SettingsStore::load() {
    const std::lock_guard lock(mutex_);
    isUnreadable_ = false;
    try {
        if (const auto text = platform::files::readIfPresent(url_))
            return LavenaSettings::fromJson(
                platform::Json::parse(*text, platform::Json::RepeatedKeys::allowed));
    } catch (const platform::Error&) {
        isUnreadable_ = true; // the next `save` keeps it under another name
    }
    return {};
}

void SettingsStore::save(const LavenaSettings& settings) {
    const std::lock_guard lock(mutex_);
    if (url_.has_parent_path()) platform::files::createFolder(url_.parent_path());
    if (isUnreadable_ && platform::files::exists(url_)) moveAside(url_);
    isUnreadable_ = false;
    platform::files::write(
        url_, settings.toJson().write({.pretty = true, .sortedKeys = true, .escapeSlashes = true}));
}

} // namespace lavena
