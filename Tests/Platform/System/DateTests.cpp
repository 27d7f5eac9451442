#include "Platform/System/Date.h"
#include "Tests/Support/Environment.h"

#include <cmath>
#include <ctime>
#include <gtest/gtest.h>
#include <limits>

using namespace platform;
using test::ScopedTimeZone;

namespace {

/// Parses "2025-03-14T10:15:07Z" with the C library.
Date moment(const char* text) {
    std::tm fields{};
    strptime(text, "%Y-%m-%dT%H:%M:%SZ", &fields);
    return {static_cast<double>(timegm(&fields))};
}

} // namespace

TEST(Calendar, UsesTheOffsetOfEachTimeZone) {
    struct {
        const char *zone, *moment, *local;
    } cases[] = {
        {"Europe/Warsaw", "2025-01-15T12:00:00Z", "2025-01-15T13:00:00+01:00"},
        {"Europe/Warsaw", "2025-03-30T00:59:59Z", "2025-03-30T01:59:59+01:00"},
        {"Europe/Warsaw", "2025-03-30T01:00:00Z", "2025-03-30T03:00:00+02:00"},
        {"Europe/Warsaw", "2025-10-26T01:00:00Z", "2025-10-26T02:00:00+01:00"},
        {"Europe/Warsaw", "2055-07-01T12:00:00Z", "2055-07-01T14:00:00+02:00"}, // past the last listed change
        {"Europe/Warsaw", "1943-01-01T00:00:00Z", "1943-01-01T01:00:00+01:00"},
        {"Australia/Sydney", "2060-01-01T00:00:00Z", "2060-01-01T11:00:00+11:00"},
        {"Australia/Sydney", "2060-07-01T00:00:00Z", "2060-07-01T10:00:00+10:00"},
        {"America/St_Johns", "2025-01-01T00:00:00Z", "2024-12-31T20:30:00-03:30"},
        {"Asia/Kolkata", "2025-01-01T00:00:00Z", "2025-01-01T05:30:00+05:30"},
        {"UTC", "2024-02-29T23:59:59Z", "2024-02-29T23:59:59Z"},
        {"CET-1CEST,M3.5.0,M10.5.0/3", "2025-07-01T12:00:00Z", "2025-07-01T14:00:00+02:00"},
        {"<-03>3", "2025-07-01T12:00:00Z", "2025-07-01T09:00:00-03:00"},
        {"NZST-12NZDT,J273,J95/3", "2025-01-01T00:00:00Z", "2025-01-01T13:00:00+13:00"},
        {"", "2025-07-01T12:00:00Z", "2025-07-01T12:00:00Z"},
        {"Nowhere/AtAll", "2025-07-01T12:00:00Z", "2025-07-01T12:00:00Z"},
    };
    for (auto& row : cases) {
        ScopedTimeZone zone(row.zone);
        const Date date = moment(row.moment);
        EXPECT_EQ(calendar::iso8601(date), row.local) << row.zone;
        EXPECT_EQ(calendar::iso8601Utc(date), row.moment);
    }
}

TEST(Calendar, ConvertsLocalTimesAroundClockChanges) {
    ScopedTimeZone zone("Europe/Warsaw");
    auto at = [](int month, int day, int hour, int minute) {
        return calendar::iso8601(calendar::fromLocal({2025, month, day, hour, minute}));
    };
    EXPECT_EQ(at(3, 30, 1, 59), "2025-03-30T01:59:00+01:00");
    EXPECT_EQ(at(3, 30, 2, 30), "2025-03-30T03:30:00+02:00"); // does not exist
    EXPECT_EQ(at(3, 30, 3, 0), "2025-03-30T03:00:00+02:00");
    EXPECT_EQ(at(10, 26, 2, 30), "2025-10-26T02:30:00+02:00"); // exists twice
    EXPECT_EQ(at(10, 26, 3, 0), "2025-10-26T03:00:00+01:00");
    // Numbers out of range carry over.
    EXPECT_EQ(at(1, 32, 0, 0), "2025-02-01T00:00:00+01:00");
    EXPECT_EQ(at(14, 1, 0, 0), "2026-02-01T00:00:00+01:00");
    EXPECT_EQ(at(0, 31, 25, -1), "2025-01-01T00:59:00+01:00");
}

TEST(Calendar, FormatsWithoutRoundingUp) {
    ScopedTimeZone zone("Europe/Warsaw");
    Date date{1741943707.123};
    EXPECT_EQ(calendar::format(date, "EEE, dd MMM yyyy HH-mm-ss.SSS"), "Fri, 14 Mar 2025 10-15-07.123");
    EXPECT_EQ(calendar::format({1741943999.9999}, "yyyy-MM-dd HH:mm:ss.SSS"), "2025-03-14 10:19:59.999");
    EXPECT_EQ(calendar::format({-0.25}, "yyyy-MM-dd HH:mm:ss.SSS"), "1970-01-01 00:59:59.750");
    EXPECT_EQ(calendar::local(date).weekday, 6); // a Friday, as 1 is Sunday
    EXPECT_EQ(calendar::fromLocal(calendar::local(date)), date);
}

TEST(Calendar, ClampsDatesToTheSupportedYears) {
    ScopedTimeZone zone("Pacific/Kiritimati"); // UTC+14: the last hours of 9999 in UTC are in 10000 here
    for (double seconds : {1e300, std::numeric_limits<double>::infinity(), 253402300799.0})
        EXPECT_EQ(calendar::format({seconds}, "yyyy-MM-dd HH:mm:ss"), "9999-12-31 23:59:59");
    EXPECT_EQ(calendar::iso8601Utc({-1e300}), "0001-01-01T00:00:00Z");
    EXPECT_EQ(calendar::iso8601Utc({std::nan("")}), "1970-01-01T00:00:00Z");
    using Years = std::numeric_limits<int>;
    EXPECT_EQ(calendar::iso8601Utc(calendar::fromUtc({Years::max(), 5})), "9999-12-31T23:59:59Z");
    EXPECT_EQ(calendar::iso8601Utc(calendar::fromUtc({Years::min(), 5})), "0001-01-01T00:00:00Z");
}
