#pragma once

#include <compare>
#include <string>
#include <string_view>

namespace platform {

/// A point in time, in seconds since 1970-01-01 00:00:00 UTC.
struct Date {
    double secondsSince1970 = 0;

    static Date now();
    auto operator<=>(const Date&) const = default;
    Date operator+(double seconds) const { return {secondsSince1970 + seconds}; }
    Date operator-(double seconds) const { return {secondsSince1970 - seconds}; }
    double operator-(Date other) const { return secondsSince1970 - other.secondsSince1970; }
};

/// A date and time in the Gregorian calendar. Months and days count from 1; weekday 1 is Sunday.
struct CalendarTime {
    int year = 1970, month = 1, day = 1, hour = 0, minute = 0;
    double second = 0;
    int weekday = 5;       ///< 1 January 1970 was a Thursday
    int offsetSeconds = 0; ///< local time minus UTC
    bool operator==(const CalendarTime&) const = default;
};

/// Converts points in time to calendar dates and text, and back. Every call reads the time zone (TZ or the
/// system's), so a change takes effect immediately. A Date outside the years 1 to 9999 is clamped to them,
/// and NaN counts as 1970.
namespace calendar {

CalendarTime local(Date date);
/// Ignores `weekday` and `offsetSeconds`. Fields out of range carry over: 32 January is 1 February.
Date fromLocal(const CalendarTime& time);
Date fromUtc(const CalendarTime& time);

/// Formats the local time with a pattern such as "yyyy-MM-dd HH-mm-ss". Replaces yyyy, MM, dd, HH, mm, ss,
/// SSS, EEE and MMM (in English) and copies everything else. Truncates fractions of a second.
std::string format(Date date, std::string_view pattern);
/// Returns the local time as in "2025-03-14T10:15:07+01:00", or with "Z" at the end if the offset is 0.
std::string iso8601(Date date);
std::string iso8601Utc(Date date);

} // namespace calendar

namespace clocks {

/// Returns the seconds of a clock that is never adjusted, but stops while the machine sleeps.
double steadySeconds();
/// Returns the seconds since the machine started, including sleep.
double uptimeSeconds();

} // namespace clocks

} // namespace platform
