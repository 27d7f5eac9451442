#include "Platform/System/Date.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <ctime>
#include <fmt/format.h>

namespace platform {
namespace {

using namespace std::chrono;

constexpr double firstMoment = -62135596800;     // 0001-01-01T00:00:00Z
constexpr double lastMoment = 253402300799.9999; // 9999-12-31T23:59:59Z

double clamped(double seconds) {
    return std::isnan(seconds) ? 0 : std::clamp(seconds, firstMoment, lastMoment);
}

int localOffset(double utcSeconds) {
    tzset(); // localtime_r() alone keeps using the first time zone it found
    const auto seconds = static_cast<std::time_t>(std::floor(utcSeconds));
    std::tm local;
    return localtime_r(&seconds, &local) ? static_cast<int>(local.tm_gmtoff) : 0;
}

CalendarTime toCalendarTime(double utcSeconds, int offset) {
    double local = clamped(utcSeconds + offset);
    double dayNumber = std::floor(local / 86400);
    sys_days day{days(static_cast<int>(dayNumber))};
    year_month_day date(day);
    double secondOfDay = local - dayNumber * 86400;
    int whole = static_cast<int>(secondOfDay);
    return {.year = static_cast<int>(date.year()),
            .month = static_cast<int>(static_cast<unsigned>(date.month())),
            .day = static_cast<int>(static_cast<unsigned>(date.day())),
            .hour = whole / 3600,
            .minute = whole / 60 % 60,
            .second = whole % 60 + (secondOfDay - whole),
            .weekday = static_cast<int>(weekday(day).c_encoding()) + 1,
            .offsetSeconds = offset};
}

std::string text(Date date, int offset, std::string_view pattern) {
    double seconds = clamped(date.secondsSince1970);
    CalendarTime time = toCalendarTime(seconds, offset);
    // A time that ends in .123 may be stored as slightly less. The multiplication rounds the result to .123
    // again, so truncate only after it.
    int thousandths = static_cast<int>(std::floor(seconds * 1000) - std::floor(seconds) * 1000);
    static constexpr const char* weekdays[] = {"Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"};
    static constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                             "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    const std::pair<std::string_view, std::string> parts[] = {
        {"yyyy", fmt::format("{:04}", time.year)},
        {"MMM", months[time.month - 1]},
        {"MM", fmt::format("{:02}", time.month)},
        {"dd", fmt::format("{:02}", time.day)},
        {"HH", fmt::format("{:02}", time.hour)},
        {"mm", fmt::format("{:02}", time.minute)},
        {"SSS", fmt::format("{:03}", std::clamp(thousandths, 0, 999))},
        {"ss", fmt::format("{:02}", static_cast<int>(time.second))},
        {"EEE", weekdays[time.weekday - 1]},
    };
    std::string result;
    while (!pattern.empty()) {
        auto part = std::find_if(std::begin(parts), std::end(parts),
                                 [&](const auto& candidate) { return pattern.starts_with(candidate.first); });
        if (part != std::end(parts)) {
            result += part->second;
            pattern.remove_prefix(part->first.size());
        } else {
            result += pattern[0];
            pattern.remove_prefix(1);
        }
    }
    return result;
}

double secondsOn(clockid_t clock) {
    timespec time;
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
}

} // namespace

Date Date::now() { return {secondsOn(CLOCK_REALTIME)}; }

namespace calendar {

CalendarTime local(Date date) {
    double seconds = clamped(date.secondsSince1970);
    return toCalendarTime(seconds, localOffset(seconds));
}

Date fromUtc(const CalendarTime& time) {
    // A month out of range changes the year: month 13 is January of the next one. The division must round
    // down, even if the result is negative.
    const std::int64_t months = std::int64_t{time.year} * 12 + time.month - 1;
    const std::int64_t years = months >= 0 ? months / 12 : (months - 11) / 12;
    const auto inMonth = static_cast<unsigned>(months - years * 12) + 1;
    // The result is clamped to the years 1 to 9999, so 0 and 10000 stand for all others.
    const auto inYear = static_cast<int>(std::clamp<std::int64_t>(years, 0, 10000));
    sys_days firstOfMonth = year(inYear) / month(inMonth) / 1;
    double dayNumber = static_cast<double>(firstOfMonth.time_since_epoch().count()) + time.day - 1;
    return {clamped(dayNumber * 86400 + time.hour * 3600.0 + time.minute * 60.0 + time.second)};
}

Date fromLocal(const CalendarTime& time) {
    const double localSeconds = fromUtc(time).secondsSince1970; // as if the local time were UTC
    // The offsets one day earlier and one day later only differ around a clock change.
    const int oldOffset = localOffset(localSeconds - 86400), newOffset = localOffset(localSeconds + 86400);
    const bool oldFits = localOffset(localSeconds - oldOffset) == oldOffset;
    const bool newFits = localOffset(localSeconds - newOffset) == newOffset;
    // When the clock is set back, an hour occurs twice, and both offsets fit. When it's set forward, an hour
    // is left out, and neither offset fits. In both cases, uses the old one.
    return {localSeconds - (newFits && !oldFits ? newOffset : oldOffset)};
}

std::string format(Date date, std::string_view pattern) {
    return text(date, localOffset(clamped(date.secondsSince1970)), pattern);
}

std::string iso8601(Date date) {
    int offset = localOffset(clamped(date.secondsSince1970)) / 60;
    std::string end = "Z";
    if (offset != 0)
        end = fmt::format("{}{:02}:{:02}", offset < 0 ? '-' : '+', std::abs(offset) / 60,
                          std::abs(offset) % 60);
    return text(date, offset * 60, "yyyy-MM-ddTHH:mm:ss") + end;
}
std::string iso8601Utc(Date date) { return text(date, 0, "yyyy-MM-ddTHH:mm:ssZ"); }

} // namespace calendar

namespace clocks {

double steadySeconds() { return secondsOn(CLOCK_MONOTONIC); }
double uptimeSeconds() { return secondsOn(CLOCK_BOOTTIME); }

} // namespace clocks

} // namespace platform
