#pragma once

#include "LavenaCore/Texts/Text.h"

#include <fmt/format.h>

namespace lavena::L {

/// The text with its "{}" filled. Every language names their arguments in the same order.
template<class... Arguments>
std::string filled(const Text& text, const Arguments&... arguments) {
    return fmt::format(fmt::runtime(text.in(preferredLanguage())), arguments...);
}

} // namespace lavena::L
