#pragma once

#include "LavenaCore/Texts/Text.h"

#include <fmt/format.h>

namespace lavena::L {

/// Returns the text in the user's language.
inline std::string translated(const Text& text) { return text(); }

/// Returns the text in the user's language, with each "{}" replaced by an argument. The arguments have the
/// same order in every language.
template<class... Arguments>
std::string filled(const Text& text, const Arguments&... arguments) {
    return fmt::format(fmt::runtime(text.in(preferredLanguage())), arguments...);
}

} // namespace lavena::L
