#pragma once

#include "Platform/System/Date.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform::languages {

/// The user's languages as tags, best first ("pl-PL", "en"), read at every call from LANGUAGE, LC_ALL,
/// LC_MESSAGES and LANG. Never empty: unset, "C" and "POSIX" count as English.
std::vector<std::string> preferred();
/// Replaces the answer for tests; nothing gives it back to the environment.
void setPreferredForTesting(std::optional<std::vector<std::string>> tags);

/// The name of a language ("de") in another ("pl"): "niemiecki". The code itself when unknown.
std::string name(std::string_view code, std::string_view in);
/// The local date and time, short, as that language writes them: "14 mar 2025, 10:15".
std::string dateAndTime(Date date, std::string_view in);
/// Below, equal or above zero, in the order of that language's dictionaries; digits by value if `numeric`.
int compare(std::string_view a, std::string_view b, std::string_view language, bool numeric = false);

} // namespace platform::languages
