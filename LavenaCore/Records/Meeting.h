#pragma once

#include "Platform/System/Date.h"

#include <cstdint>
#include <optional>
#include <string>

namespace lavena {

/// One transcribed call, or a transcription that the user started.
struct Meeting {
    std::int64_t id = 0;
    std::string title;
    platform::Date startedAt;
    std::optional<platform::Date> endedAt; ///< empty while it is ongoing
    /// The UTC offset of the times in the meeting's transcript, in seconds. It is positive to the east. If
    /// empty, this computer's time zone applies. The database doesn't store it.
    std::optional<int> offsetSeconds;

    /// Returns a date and time in the meeting's UTC offset, such as "2025-03-14T09:05:07".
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
