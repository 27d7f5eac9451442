#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

/// The rules of one place, read from the system's time zone files or from a text like
/// "CET-1CEST,M3.5.0,M10.5.0/3". The C library's own functions keep the zone they found first, in a state
/// that all threads share.
class TimeZone {
public:
    /// TZ, else the system's zone, as they are now; UTC when they name none that exists.
    static std::shared_ptr<const TimeZone> current();

    /// Seconds east of UTC.
    int offsetAt(std::int64_t utcSeconds) const;

private:
    /// The day of a year on which the clocks change, and the local time, in seconds.
    struct ChangeDay {
        enum class Kind { dayWithoutLeap, dayWithLeap, weekdayOfMonth } kind = Kind::weekdayOfMonth;
        int month = 0, week = 0, day = 0;
        int seconds = 2 * 3600;
        std::int64_t in(int year) const;
    };
    struct Change {
        std::int64_t from;
        int offset;
    };
    class RuleReader;

    bool readFile(std::string_view bytes);
    bool readRule(std::string_view text);

    std::vector<Change> changes_; ///< in the order of time
    int firstOffset_ = 0;         ///< before them
    /// After them.
    bool hasRule_ = false, hasSummer_ = false;
    int winterOffset_ = 0, summerOffset_ = 0;
    ChangeDay summerStart_, summerEnd_;
};

} // namespace platform
