#pragma once

#include "LavenaCore/Texts/Language.h"

#include <array>
#include <cstddef>
#include <string>
#include <string_view>

namespace lavena {

/// The same words in every language, in the order of `Language`. One without all of them doesn't compile.
class Text {
public:
    constexpr Text(auto... words) requires(sizeof...(words) == allLanguages.size())
        : words_{std::string_view(words)...} {}

    constexpr std::string_view in(Language language) const { return words_[std::size_t(language)]; }
    /// In the user's language.
    std::string operator()() const { return std::string(in(preferredLanguage())); }

private:
    std::array<std::string_view, allLanguages.size()> words_;
};

/// By which the system knows each language.
inline constexpr Text languageCode{"pl", "en"};

} // namespace lavena
