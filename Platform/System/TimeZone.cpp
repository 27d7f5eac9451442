#include "Platform/System/TimeZone.h"

#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <optional>

namespace platform {
namespace {

using namespace std::chrono;

std::int64_t secondsAt(sys_days day) { return duration_cast<seconds>(day.time_since_epoch()).count(); }

/// Whole numbers with the high byte first. The caller has checked the size.
std::int64_t number(std::string_view bytes, std::size_t at, std::size_t size) {
    std::int64_t value = static_cast<signed char>(bytes[at]);
    for (std::size_t i = 1; i < size; ++i) value = value * 256 + static_cast<unsigned char>(bytes[at + i]);
    return value;
}

} // namespace

/// Reads the text of a rule from left to right; each part gives false, or nothing, when it isn't there.
class TimeZone::RuleReader {
public:
    explicit RuleReader(std::string_view text) : rest_(text) {}
    bool atEnd() const { return rest_.empty(); }

    bool skip(char wanted) {
        if (!rest_.starts_with(wanted)) return false;
        rest_.remove_prefix(1);
        return true;
    }
    bool skipName() {
        bool quoted = skip('<');
        std::size_t length = 0;
        while (length < rest_.size() &&
               (quoted ? rest_[length] != '>' : (rest_[length] | 32) >= 'a' && (rest_[length] | 32) <= 'z'))
            ++length;
        rest_.remove_prefix(length);
        return length >= 3 && (!quoted || skip('>'));
    }
    std::optional<int> number() {
        if (!startsWithDigit()) return std::nullopt;
        int value = 0;
        for (int digits = 0; digits < 4 && startsWithDigit(); ++digits) {
            value = value * 10 + (rest_[0] - '0');
            rest_.remove_prefix(1);
        }
        return value;
    }
    /// hours[:minutes[:seconds]] with a sign
    std::optional<int> time() {
        int sign = skip('-') ? -1 : 1;
        if (sign > 0) skip('+');
        auto hours = number();
        if (!hours || *hours > 167) return std::nullopt;
        int seconds = *hours * 3600;
        for (int unit = 60; unit > 0 && skip(':'); unit /= 60) seconds += number().value_or(0) * unit;
        return sign * seconds;
    }
    bool changeDay(ChangeDay& result) {
        if (skip('M')) {
            auto month = number();
            auto week = skip('.') ? number() : std::nullopt;
            auto day = skip('.') ? number() : std::nullopt;
            if (!month || !week || !day || *month < 1 || *month > 12 || *week < 1 || *week > 5 || *day > 6)
                return false;
            result = {ChangeDay::Kind::weekdayOfMonth, *month, *week, *day};
        } else {
            auto kind = skip('J') ? ChangeDay::Kind::dayWithoutLeap : ChangeDay::Kind::dayWithLeap;
            auto day = number();
            if (!day || *day > 365) return false;
            result = {kind, 0, 0, *day};
        }
        if (skip('/')) {
            auto at = time();
            if (!at) return false;
            result.seconds = *at;
        }
        return true;
    }

private:
    bool startsWithDigit() const { return !rest_.empty() && rest_[0] >= '0' && rest_[0] <= '9'; }
    std::string_view rest_;
};

std::int64_t TimeZone::ChangeDay::in(int inYear) const {
    auto firstOfYear = sys_days(year(inYear) / January / 1);
    switch (kind) {
    case Kind::dayWithoutLeap: // counts from 1 and never February 29
        return secondsAt(firstOfYear + days(day - 1 + (year(inYear).is_leap() && day >= 60))) + seconds;
    case Kind::dayWithLeap:
        return secondsAt(firstOfYear + days(day)) + seconds;
    case Kind::weekdayOfMonth:
        break;
    }
    auto ofMonth = year(inYear) / std::chrono::month(static_cast<unsigned>(month));
    weekday wanted(static_cast<unsigned>(day));
    return secondsAt(week == 5 ? sys_days(ofMonth / wanted[last])
                               : sys_days(ofMonth / wanted[static_cast<unsigned>(week)])) +
           seconds;
}

bool TimeZone::readRule(std::string_view text) {
    RuleReader reader(text);
    if (!reader.skipName()) return false;
    auto west = reader.time();
    if (!west) return false;
    winterOffset_ = -*west;
    hasRule_ = true;
    if (reader.atEnd()) return true;
    if (!reader.skipName()) return false;
    summerOffset_ = winterOffset_ + 3600;
    if (!reader.atEnd() && !reader.skip(',')) {
        west = reader.time();
        if (!west) return false;
        summerOffset_ = -*west;
        reader.skip(',');
    }
    hasSummer_ = true;
    if (reader.atEnd()) reader = RuleReader("M3.2.0,M11.1.0"); // what the C library assumes
    return reader.changeDay(summerStart_) && reader.skip(',') && reader.changeDay(summerEnd_) &&
           reader.atEnd();
}

bool TimeZone::readFile(std::string_view bytes) {
    constexpr std::size_t headerSize = 44;
    // The file holds a block with times of 32 bits; since its second version one with 64 bits and a rule
    // follow.
    for (std::size_t timeSize = 4;; timeSize = 8) {
        if (bytes.size() < headerSize || !bytes.starts_with("TZif")) return false;
        std::size_t counts[6];
        for (std::size_t i = 0; i < 6; ++i) {
            auto count = number(bytes, 20 + 4 * i, 4);
            if (count < 0 || count > 100'000) return false;
            counts[i] = static_cast<std::size_t>(count);
        }
        auto [utcFlags, standardFlags, leapSeconds, times, types, letters] = counts;
        std::size_t typesAt = headerSize + times * (timeSize + 1);
        std::size_t end =
            typesAt + types * 6 + letters + leapSeconds * (timeSize + 4) + standardFlags + utcFlags;
        if (bytes.size() < end || types == 0) return false;
        if (timeSize == 4 && bytes[4] >= '2') {
            bytes.remove_prefix(end);
            continue;
        }
        auto offsetOf = [&](std::size_t type) {
            return static_cast<int>(number(bytes, typesAt + type * 6, 4));
        };
        firstOffset_ = offsetOf(0);
        for (std::size_t i = 0; i < times; ++i) {
            auto type = static_cast<unsigned char>(bytes[headerSize + times * timeSize + i]);
            if (type >= types) return false;
            changes_.push_back({number(bytes, headerSize + i * timeSize, timeSize), offsetOf(type)});
        }
        if (timeSize == 8 && bytes.size() > end + 2) {
            auto rule = bytes.substr(end + 1);
            rule = rule.substr(0, rule.find('\n'));
            if (!rule.empty()) return readRule(rule);
        }
        return true;
    }
}

int TimeZone::offsetAt(std::int64_t utcSeconds) const {
    bool afterChanges = changes_.empty() || utcSeconds >= changes_.back().from;
    if (!afterChanges || !hasRule_) {
        auto next =
            std::upper_bound(changes_.begin(), changes_.end(), utcSeconds,
                             [](std::int64_t time, const Change& change) { return time < change.from; });
        return next == changes_.begin() ? firstOffset_ : std::prev(next)->offset;
    }
    if (!hasSummer_) return winterOffset_;
    auto day = sys_days(floor<days>(seconds(utcSeconds + winterOffset_)));
    int thisYear = static_cast<int>(year_month_day(day).year());
    auto start = summerStart_.in(thisYear)-winterOffset_, end = summerEnd_.in(thisYear)-summerOffset_;
    bool summer = start < end ? utcSeconds >= start && utcSeconds < end
                              : utcSeconds >= start || utcSeconds < end; // south of the equator
    return summer ? summerOffset_ : winterOffset_;
}

std::shared_ptr<const TimeZone> TimeZone::current() {
    std::string name = environment::get("TZ").value_or("/etc/localtime");
    if (name.starts_with(':')) name.erase(0, 1);
    Path file = name.starts_with('/') ? Path(name) : Path("/usr/share/zoneinfo") / name;
    auto info = name.empty() ? std::nullopt : files::info(file);
    if (info && !info->isFile) info.reset();

    // Reading the file for every date would be slow, looking whether it is still the same one isn't.
    struct Known {
        std::string name;
        std::optional<files::Info> info;
        std::shared_ptr<const TimeZone> zone;
    };
    static std::mutex mutex;
    static Known known;
    std::lock_guard lock(mutex);
    auto same = [](const files::Info& a, const files::Info& b) {
        return a.device == b.device && a.inode == b.inode && a.size == b.size && a.modified == b.modified;
    };
    if (known.zone && known.name == name && known.info.has_value() == info.has_value() &&
        (!info || same(*known.info, *info)))
        return known.zone;

    TimeZone zone;
    bool understood = false;
    try {
        understood = info ? zone.readFile(files::read(file)) : zone.readRule(name);
    } catch (const FileError&) {
        // a zone that can't be read is UTC, as for the C library
    }
    known = {name, info, std::make_shared<const TimeZone>(understood ? std::move(zone) : TimeZone())};
    return known.zone;
}

} // namespace platform
