#pragma once

#include <compare>
#include <string>
#include <string_view>

namespace platform {

/// A moment, in seconds since 1970-01-01 00:00:00 UTC.
struct Date {
    double secondsSince1970 = 0;

    static Date now();
    auto operator<=>(const Date&) const = default;
    Date operator+(double seconds) const { return {secondsSince1970 + seconds}; }
    Date operator-(double seconds) const { return {secondsSince1970 - seconds}; }
    double operator-(Date other) const { return secondsSince1970 - other.secondsSince1970; }
};

/// Days and hours of the Gregorian calendar. Months and days count from 1; weekday 1 is Sunday.
struct CalendarTime {
    int year = 1970, month = 1, day = 1, hour = 0, minute = 0;
    double second = 0;
    int weekday = 5;
    int offsetSeconds = 0; ///< east of UTC
    bool operator==(const CalendarTime&) const = default;
};

/// The time zone is read anew at each call (TZ, else the system's), so a change takes effect at once.
/// A Date outside the years 1 to 9999 counts as the nearest moment inside, one that is not a number as 1970.
namespace calendar {

CalendarTime local(Date date);
/// Reads the fields but `weekday` and `offsetSeconds`; fields out of range carry over, as in "day 32".
Date fromLocal(const CalendarTime& time);
Date fromUtc(const CalendarTime& time);

/// Fixed patterns of yyyy MM dd HH mm ss SSS, EEE and MMM (English), with all else copied: "yyyy-MM-dd
/// HH-mm-ss". Fractions of a second are cut, never rounded up.
std::string format(Date date, std::string_view pattern);
/// "2025-03-14T10:15:07+01:00"; at offset 0 the end is "Z".
std::string iso8601(Date date);
std::string iso8601Utc(Date date);

} // namespace calendar

namespace clocks {

/// Seconds on a clock that never jumps; it stands still while the machine sleeps.
double steadySeconds();
/// Seconds since the machine started, sleep included.
double uptimeSeconds();

} // namespace clocks

} // namespace platform
