#pragma once

#include "Lavena/Texts/L.h"

#include <fmt/format.h>

namespace lavena::L {

/// The text with its "{}" filled. Both languages name their arguments in the same order.
template<class... Arguments>
std::string filled(const Text& text, const Arguments&... arguments) {
    return fmt::format(fmt::runtime(isPolish() ? text.polish : text.english), arguments...);
}

} // namespace lavena::L
