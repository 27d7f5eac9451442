#pragma once

#include <array>
#include <cstddef>

namespace lavena {

/// The languages that Lavena speaks to people. A new one stands before `count`: then nothing compiles until
/// every Text has its words.
enum class Language { polish, english, count };

inline constexpr auto allLanguages = [] {
    std::array<Language, std::size_t(Language::count)> all{};
    for (std::size_t index = 0; index < all.size(); ++index) all[index] = Language(index);
    return all;
}();

/// The first of the user's languages, read anew at every call: Polish when he has set none, English when it
/// is none of these. Any thread.
Language preferredLanguage();

} // namespace lavena
