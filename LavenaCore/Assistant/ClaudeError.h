#pragma once

#include "Platform/System/Error.h"

#include <optional>
#include <string>

namespace lavena {

/// The Messages API didn't answer. `what()` is in Polish.
class ClaudeError : public platform::Error {
public:
    enum class Case {
        http,            ///< a status other than 200
        stream,          ///< an error during the answer; `type` is "interrupted" if text had begun
        refusal,         ///< the model refused to answer; `type` is the category, if known
        invalidResponse, ///< not what the API promises
        missingAPIKey,
    };
    static ClaudeError http(int status, std::optional<std::string> type, std::string message);
    static ClaudeError stream(std::string type, std::string message);
    static ClaudeError refusal(std::optional<std::string> category, std::string explanation = "");
    static ClaudeError invalidResponse(std::string message);
    static ClaudeError missingAPIKey();

    Case kind;
    int status = 0; ///< of `http`
    std::optional<std::string> type;
    std::string message; ///< as the service worded it

    /// Returns whether the same request may succeed a little later.
    bool isRetryable() const;
    bool operator==(const ClaudeError& other) const;

private:
    ClaudeError(Case kind, int status, std::optional<std::string> type, std::string message);
};

} // namespace lavena
