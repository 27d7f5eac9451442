#include "Platform/Text/Languages.h"

#include "Platform/System/Environment.h"
#include "Platform/Text/Icu.h"
#include "Platform/Text/WhiteSpace.h"

#include <unicode/coll.h>
#include <unicode/datefmt.h>
#include <unicode/locid.h>

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>

namespace platform::languages {

namespace {

std::mutex testMutex;
std::optional<std::vector<std::string>> testTags;

/// Turns the name of a locale into a language tag: "pl_PL.UTF-8" into "pl-PL".
std::string tag(std::string_view locale) {
    std::string result(locale.substr(0, locale.find_first_of(".@")));
    std::replace(result.begin(), result.end(), '_', '-');
    return result == "C" || result == "POSIX" ? "en" : result;
}

icu::Locale locale(std::string_view tag) { return icu::Locale::createCanonical(std::string(tag).c_str()); }

const icu::Collator& collator(std::string_view language, bool numeric) {
    static std::mutex mutex;
    static std::map<std::pair<std::string, bool>, std::unique_ptr<const icu::Collator>> collators;
    std::lock_guard lock(mutex);
    auto& entry = collators[{std::string(language), numeric}];
    if (!entry) {
        UErrorCode status = U_ZERO_ERROR;
        std::unique_ptr<icu::Collator> made(icu::Collator::createInstance(locale(language), status));
        text::unicode::check(status);
        made->setAttribute(UCOL_NUMERIC_COLLATION, numeric ? UCOL_ON : UCOL_OFF, status);
        text::unicode::check(status);
        entry = std::move(made);
    }
    return *entry;
}

} // namespace

std::vector<std::string> preferred() {
    {
        std::lock_guard lock(testMutex);
        if (testTags) return *testTags;
    }
    std::string locale;
    for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"})
        if (locale.empty()) locale = environment::get(name).value_or("");

    std::vector<std::string> tags;
    const auto add = [&](std::string_view name) {
        if (name.empty()) return;
        auto found = tag(name);
        if (std::find(tags.begin(), tags.end(), found) == tags.end()) tags.push_back(std::move(found));
    };
    // The "C" locale takes precedence over LANGUAGE, as in every other program.
    const std::string list = environment::get("LANGUAGE").value_or("");
    if (locale != "C" && locale != "POSIX")
        for (std::string_view name : text::split(list, ":")) add(name);
    add(locale);
    if (tags.empty()) tags.push_back("en");
    return tags;
}

void setPreferredForTesting(std::optional<std::vector<std::string>> tags) {
    std::lock_guard lock(testMutex);
    testTags = std::move(tags);
}

std::string name(std::string_view code, std::string_view displayLanguage) {
    if (code.empty()) return "";
    icu::UnicodeString display;
    locale(code).getDisplayLanguage(locale(displayLanguage), display);
    std::string result;
    display.toUTF8String(result);
    return result;
}

std::string dateAndTime(Date date, std::string_view language) {
    const std::unique_ptr<icu::DateFormat> format(icu::DateFormat::createDateTimeInstance(
        icu::DateFormat::kMedium, icu::DateFormat::kShort, locale(language)));
    if (!format) throw std::bad_alloc();
    // ICU would keep the first time zone it found, so the local time is calculated here and passed off as
    // UTC.
    format->setTimeZone(*icu::TimeZone::getGMT());
    icu::UnicodeString text;
    format->format(calendar::fromUtc(calendar::local(date)).secondsSince1970 * 1000, text);
    std::string result;
    text.toUTF8String(result);
    return result;
}

int compare(std::string_view a, std::string_view b, std::string_view language, bool numeric) {
    UErrorCode status = U_ZERO_ERROR;
    const auto result =
        collator(language, numeric).compareUTF8(text::unicode::piece(a), text::unicode::piece(b), status);
    text::unicode::check(status);
    return result;
}

} // namespace platform::languages
