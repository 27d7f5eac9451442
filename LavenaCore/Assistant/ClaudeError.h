#pragma once

#include "Platform/System/Error.h"

#include <optional>
#include <string>

namespace lavena {

/// Thrown if the Messages API gives no complete answer. `what()` is in Polish, but quotes `message` as it is.
class ClaudeError : public platform::Error {
public:
    enum class Case {
        http,            ///< the response's status isn't 200
        stream,          ///< an error during the answer; `type` is "interrupted" if part of it had arrived
        refusal,         ///< the model refused to answer; `type` is the category, if known
        invalidResponse, ///< the response doesn't have the promised form
        missingAPIKey,
    };
    static ClaudeError http(int status, std::optional<std::string> type, std::string message);
    static ClaudeError stream(std::string type, std::string message);
    static ClaudeError refusal(std::optional<std::string> category, std::string explanation = "");
    static ClaudeError invalidResponse(std::string message);
    static ClaudeError missingAPIKey();

    Case kind;
    int status = 0;                  ///< HTTP status for `http`, otherwise 0
    std::optional<std::string> type; ///< the service's name for the error, such as "api_error"; may be empty
    std::string message;             ///< details, usually in the service's own words

    /// Returns whether the same request may succeed a little later.
    bool isRetryable() const;
    bool operator==(const ClaudeError& other) const;

private:
    ClaudeError(Case kind, int status, std::optional<std::string> type, std::string message);
};

} // namespace lavena
