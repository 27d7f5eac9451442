#pragma once

#include "LavenaCore/Settings/LavenaSettings.h"
#include "Platform/System/Path.h"

#include <mutex>

namespace lavena {

/// Reads and writes the settings file, which lies beside the database. Thread-safe.
class SettingsStore {
public:
    explicit SettingsStore(platform::Path url);
    static platform::Path defaultURL(const platform::Path& databasePath);

    const platform::Path& url() const { return url_; }

    /// Returns the defaults if the file is missing or unusable. Never throws.
    LavenaSettings load();
    /// Replaces the file atomically. If the last `load` couldn't use the old one, it is kept under another
    /// name. Throws platform::FileError.
    void save(const LavenaSettings& settings);

private:
    const platform::Path url_;
    std::mutex mutex_;
    bool isUnreadable_ = false; ///< the last `load` couldn't use the file
};

} // namespace lavena
