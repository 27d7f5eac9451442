#pragma once

#include "LavenaCore/Texts/Text.h"

#include <fmt/format.h>

namespace lavena::L {

/// Fills in the "{}" of a text. The arguments are in the same order in every language.
template<class... Arguments>
std::string filled(const Text& text, const Arguments&... arguments) {
    return fmt::format(fmt::runtime(text.in(preferredLanguage())), arguments...);
}

} // namespace lavena::L
