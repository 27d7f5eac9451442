#pragma once

#include <array>
#include <cstddef>

namespace lavena {

/// The languages in which Lavena addresses the user. Add a new one before `count`, which is the number of
/// languages. The code won't compile until every Text has a translation.
enum class Language { polish, english, count };

inline constexpr auto allLanguages = [] {
    std::array<Language, std::size_t(Language::count)> all{};
    for (std::size_t index = 0; index < all.size(); ++index) all[index] = Language(index);
    return all;
}();

/// Returns the first of the user's languages, or English if Lavena doesn't speak it. Reads the setting at
/// every call. Thread-safe.
Language preferredLanguage();

} // namespace lavena
