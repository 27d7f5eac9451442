#include "lavena_cli/Arguments.h"

#include <algorithm>
#include <utility>

namespace lavena::cli {

Arguments::Arguments(std::vector<std::string> words) : words_(std::move(words)) {}

std::optional<std::string> Arguments::option(std::string_view name) {
    const auto found = std::ranges::find(words_, name);
    if (words_.end() - found < 2) return std::nullopt;
    std::string value = std::move(found[1]);
    words_.erase(found, found + 2);
    return value;
}

bool Arguments::has(std::string_view flag) const { return std::ranges::count(words_, flag) > 0; }

std::optional<std::string> Arguments::first() const {
    return words_.empty() ? std::nullopt : std::optional(words_.front());
}

std::optional<std::string> Arguments::firstWithoutDashes() const {
    const auto found = std::ranges::find_if(words_, [](const auto& word) { return !word.starts_with("--"); });
    return found == words_.end() ? std::nullopt : std::optional(*found);
}

} // namespace lavena::cli
