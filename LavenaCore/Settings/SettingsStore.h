#pragma once

#include "LavenaCore/Settings/LavenaSettings.h"
#include "Platform/System/Path.h"

#include <mutex>

namespace lavena {

/// The settings file beside the database. Any thread.
class SettingsStore {
public:
    explicit SettingsStore(platform::Path url);
    static platform::Path defaultURL(const platform::Path& databasePath);

    const platform::Path& url() const { return url_; }

    /// The defaults when the file is missing or can't be used. Never throws.
    LavenaSettings load();
    /// Replaces the file in one step. One that the last `load` could not use is kept beside it under another
    /// name. Throws platform::FileError.
    void save(const LavenaSettings& settings);

private:
    const platform::Path url_;
    std::mutex mutex_;
    bool isLost_ = false; ///< the last `load` gave the defaults in place of a file
};

} // namespace lavena
