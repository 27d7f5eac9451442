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

    bool isOngoing() const { return !endedAt; }
    bool operator==(const Meeting&) const = default;
};

} // namespace lavena
