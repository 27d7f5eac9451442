#include "LavenaCore/Assistant/CLIRunError.h"

#include "Platform/Text/Forms.h"
#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <algorithm>
#include <tuple>
#include <utility>

namespace lavena {

namespace {

/// Recognises lines such as "error: …", "Error loading …" and "TypeError: …".
bool isErrorLine(std::string_view line) {
    const auto isLetter = [](char byte) { return byte >= 'a' && byte <= 'z'; };
    const std::string text = platform::text::lowercased(line);
    const std::string_view firstWord(text.begin(), std::ranges::find_if_not(text, isLetter));
    return firstWord.ends_with("error");
}

/// Returns the lines of a program's error output that explain the failure; see CLIRunError::reason().
std::string reasonIn(std::string_view message) {
    constexpr std::ptrdiff_t maxLines = 3;
    auto lines = platform::text::split(message, "\n");
    const auto isHelp = [](std::string_view line) { return line.starts_with("Usage:"); };
    // Removes the usage text and everything after it, unless that's the whole output.
    if (const auto help = std::ranges::find_if(lines, isHelp); help != lines.begin())
        lines.erase(help, lines.end());
    if (const auto error = std::ranges::find_if(lines, isErrorLine); error != lines.end()) {
        const auto end = std::find(error, lines.end(), "");
        lines = {error, error + std::min(maxLines, end - error)};
    }
    std::erase(lines, "");
    const auto keptLines = std::min(maxLines, std::ssize(lines));
    lines.erase(lines.begin(), lines.end() - keptLines); // the last lines say most
    return platform::text::joined(lines, "\n");
}

std::string describe(CLIRunError::Case kind, int status, const std::string& message) {
    switch (kind) {
    case CLIRunError::Case::notFound: // `message` is the program's file name
        return "nie znaleziono programu " + message;
    case CLIRunError::Case::failed:
        return fmt::format("program zakończył się błędem ({}){}{}", status, message.empty() ? "" : ": ",
                           reasonIn(message));
    case CLIRunError::Case::answer: // the program has answered with an error message
        return "program zgłosił błąd: " + message;
    case CLIRunError::Case::emptyAnswer:
        break;
    }
    return "program nie zwrócił odpowiedzi";
}

} // namespace

CLIRunError::CLIRunError(Case kind, int status, std::string message)
    : Error(describe(kind, status, message)), kind(kind), status(status), message(std::move(message)) {}

CLIRunError CLIRunError::notFound(std::string program) { return {Case::notFound, 0, std::move(program)}; }
CLIRunError CLIRunError::failed(int status, std::string message) {
    return {Case::failed, status, std::move(message)};
}
CLIRunError CLIRunError::answer(std::string message) { return {Case::answer, 0, std::move(message)}; }
CLIRunError CLIRunError::emptyAnswer() { return {Case::emptyAnswer, 0, ""}; }

std::string CLIRunError::reason() const { return reasonIn(message); }

bool CLIRunError::operator==(const CLIRunError& other) const {
    return std::tie(kind, status, message) == std::tie(other.kind, other.status, other.message);
}

} // namespace lavena
