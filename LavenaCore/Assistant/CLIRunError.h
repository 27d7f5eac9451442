#pragma once

#include "Platform/System/Error.h"

#include <string>

namespace lavena {

/// A local AI program didn't answer. `what()` is in Polish.
class CLIRunError : public platform::Error {
public:
    enum class Case {
        notFound,    ///< `message` is the program's file name
        failed,      ///< `message` is the end of what it wrote to standard error
        answer,      ///< `message` is the error that it reported itself
        emptyAnswer, ///< success without any text
    };
    static CLIRunError notFound(std::string program);
    static CLIRunError failed(int status, std::string message);
    static CLIRunError answer(std::string message);
    static CLIRunError emptyAnswer();

    Case kind;
    int status = 0; ///< of `failed`: the exit code, or the signal that ended the program
    std::string message;

    /// Returns at most three lines of `message`: those that name the error, otherwise the last ones before
    /// the usage text.
    std::string reason() const;

    bool operator==(const CLIRunError& other) const;

private:
    CLIRunError(Case kind, int status, std::string message);
};

} // namespace lavena
