#include "LavenaCore/Assistant/CLIRunError.h"

#include <fmt/format.h>

#include <tuple>
#include <utility>

namespace lavena {

namespace {

std::string describe(CLIRunError::Case kind, int status, const std::string& message) {
    switch (kind) {
    case CLIRunError::Case::notFound:
        return "nie znaleziono programu " + message;
    case CLIRunError::Case::failed:
        return fmt::format("program zakończył się błędem ({}){}{}", status, message.empty() ? "" : ": ",
                           message);
    case CLIRunError::Case::answer:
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

bool CLIRunError::operator==(const CLIRunError& other) const {
    return std::tie(kind, status, message) == std::tie(other.kind, other.status, other.message);
}

} // namespace lavena
