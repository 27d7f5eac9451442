#include "lavena_cli/Arguments.h"

#include "lavena_cli/Session.h"

#include <algorithm>
#include <utility>

namespace lavena::cli {

Arguments::Arguments(std::vector<std::string> words) : words_(std::move(words)) {}

std::optional<std::string> Arguments::option(std::string_view name) {
    std::optional<std::string> value;
    while (true) { // until the option and its repetitions are removed
        const auto found = std::ranges::find(words_, name);
        const bool isMissing = found == words_.end();
        if (isMissing || found + 1 == words_.end()) return value;
        if (!value) value = std::move(found[1]);
        words_.erase(found, found + 2);
    }
}

bool Arguments::flag(std::string_view name) { return std::erase(words_, name) > 0; }

std::optional<std::string> Arguments::first() const {
    return words_.empty() ? std::nullopt : std::optional(words_.front());
}

std::optional<std::string> Arguments::remainingWord() {
    std::optional<std::string> result;
    const auto found = std::ranges::find_if(words_, [](const auto& word) { return !word.starts_with("--"); });
    if (found != words_.end()) {
        result = std::move(*found);
        words_.erase(found);
    }
    rejectRemaining();
    return result;
}

void Arguments::rejectRemaining() {
    if (words_.empty()) return;
    const auto isOption = [](const std::string& word) {
        return word.starts_with("-") || word.starts_with("–"); // a word processor turns "--" into a dash
    };
    if (const auto unknown = std::ranges::find_if(words_, isOption); unknown != words_.end())
        throw CommandError("nieznana opcja albo brak jej wartości: " + *unknown);
    throw CommandError("za dużo słów: " + words_.front() +
                       " (podaj jeden plik albo jedno pytanie, w cudzysłowie)");
}

} // namespace lavena::cli
