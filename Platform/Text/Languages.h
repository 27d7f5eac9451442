#pragma once

#include "Platform/System/Date.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The languages that the user prefers, and the names, dates and sorting of each language.
namespace platform::languages {

/// Returns the user's languages as tags ("pl-PL", "en"), the preferred one first. Reads LANGUAGE, LC_ALL,
/// LC_MESSAGES and LANG at every call. Never empty: unset, "C" and "POSIX" count as English.
std::vector<std::string> preferred();
/// Overrides preferred() in tests; nullopt restores it.
void setPreferredForTesting(std::optional<std::vector<std::string>> tags);

/// Returns the name of a language ("de") in another one ("pl"): "niemiecki". Returns the code itself if
/// unknown.
std::string name(std::string_view code, std::string_view displayLanguage);
/// Returns the local date and time in that language's short notation: "14 mar 2025, 10:15".
std::string dateAndTime(Date date, std::string_view language);
/// Compares by that language's dictionary order, and numbers by their value if `numeric`. Returns a value
/// below, equal to or above zero.
int compare(std::string_view a, std::string_view b, std::string_view language, bool numeric = false);

} // namespace platform::languages
