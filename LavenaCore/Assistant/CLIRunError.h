#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace lavena {

/// Thrown if a local AI program doesn't answer the question. `what()` is in Polish.
class CLIRunError : public platform::Error {
public:
    enum class Case {
        notFound,    ///< the program wasn't found; `message` is its file name
        failed,      ///< the program failed; `message` is the end of its standard error
        answer,      ///< the program answered with an error message, which is in `message`
        emptyAnswer, ///< the program succeeded, but gave no text
    };
    static CLIRunError notFound(std::string program);
    static CLIRunError failed(int status, std::string message);
    static CLIRunError answer(std::string message);
    static CLIRunError emptyAnswer();

    Case kind;
    int status = 0; ///< for `failed`: the exit code, or the number of the signal that ended the program
    std::string message;

    /// Returns the lines of `message` that explain the failure, at most three. They start at the first line
    /// that names an error, such as "TypeError: …". If there is no such line, they are the last ones before
    /// the program's usage text.
    std::string reason() const;

    bool operator==(const CLIRunError& other) const;

private:
    CLIRunError(Case kind, int status, std::string message);
};

} // namespace lavena
