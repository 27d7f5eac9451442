#pragma once

#include "LavenaCore/Texts/Language.h"

#include <array>
#include <cstddef>
#include <string>
#include <string_view>

namespace lavena {

/// A text in every language, in the order of `Language`. Without all translations, the code doesn't compile.
class Text {
public:
    constexpr Text(auto... words) requires(sizeof...(words) == allLanguages.size())
        : words_{std::string_view(words)...} {}

    constexpr std::string_view in(Language language) const { return words_[std::size_t(language)]; }
    /// Returns the text in the user's language.
    std::string operator()() const { return std::string(in(preferredLanguage())); }

private:
    std::array<std::string_view, allLanguages.size()> words_;
};

/// The code by which the system names each language.
inline constexpr Text languageCode{"pl", "en"};

} // namespace lavena
