#pragma once

#include "LavenaCore/Settings/LavenaSettings.h"
#include "Platform/System/Path.h"

#include <mutex>

namespace lavena {

/// Reads and writes the settings file, which is in the same folder as the database. Thread-safe.
class SettingsStore {
public:
    explicit SettingsStore(platform::Path file);

    /// Despite their names, these functions return paths, not URLs: that of the settings file beside a
    /// database, and that of the file in use.
    static platform::Path defaultURL(const platform::Path& databasePath);
    const platform::Path& url() const { return file_; }

    /// Returns the defaults if the file is missing or unusable. Never throws.
    LavenaSettings load();
    /// Replaces the file atomically. If the last `load` couldn't use the old one, it is kept under another
    /// name. Throws platform::FileError.
    void save(const LavenaSettings& settings);

private:
    const platform::Path file_;
    std::mutex mutex_;
    bool isUnreadable_ = false; ///< the last `load` couldn't use the file
};

} // namespace lavena
