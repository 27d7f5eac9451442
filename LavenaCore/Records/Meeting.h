#pragma once

#include "Platform/System/Date.h"

#include <cstdint>
#include <optional>
#include <string>

namespace lavena {

/// One recorded call or manual recording.
struct Meeting {
    std::int64_t id = 0;
    std::string title;
    platform::Date startedAt;
    std::optional<platform::Date> endedAt; ///< nothing while it runs
    /// Of the clocks by which it is written down, east of UTC; nothing for this computer's. Isn't stored.
    std::optional<int> offsetSeconds;

    /// "2025-03-14T09:05:07" by those clocks.
    std::string clockTime(platform::Date date) const {
        if (!offsetSeconds) return platform::calendar::format(date, "yyyy-MM-ddTHH:mm:ss");
        std::string time = platform::calendar::iso8601Utc(date + *offsetSeconds);
        time.pop_back(); // the "Z"
        return time;
    }
    bool isOngoing() const { return !endedAt; }
    bool operator==(const Meeting&) const = default;
};

} // namespace lavena
