#pragma once

#include "Platform/Net/Http.h"
#include "Platform/System/Error.h"

#include <optional>
#include <string>
#include <string_view>

namespace tensyl {

/// Thrown if a request to the hub fails or a configuration file is unusable. `what()` is for the user.
class HubClientError : public platform::Error {
public:
    enum class Case {
        authorizationRequired, ///< `statusCode` is set if there was a response
        httpStatusCode,        ///< any other status that means a failure
        jsonSerialization,     ///< a file isn't valid JSON; `text` is the whole message
        downloadError,
        fileNotFound,
        networkError,
        resourceNotFound, ///< never thrown by this library, but callers may throw it
        configurationMissing,
        fileSystemError,
        parseError, ///< never thrown by this library, but callers may throw it
        parse,      ///< a file is valid JSON, but its top level isn't an object
        unexpectedError,
    };
    /// `text` is a part of the message, such as the name of a file or the reason.
    explicit HubClientError(Case kind, std::string_view text = "");
    HubClientError(Case kind, int statusCode);
    explicit HubClientError(const platform::HttpError& error);

    Case kind;
    std::string text;
    std::optional<int> statusCode;
    std::optional<platform::HttpError::Case> network; ///< the cause, if a request failed
};

/// Thrown if the local copy of a repository can't be used or updated; not about environment variables.
class EnvironmentError : public platform::Error {
public:
    enum class Case { invalidMetadataError, offlineModeError, fileIntegrityError, fileWriteError };
    EnvironmentError(Case kind, std::string message);

    Case kind;
    std::string message; ///< the details; `what()` begins with the kind of error
};

} // namespace tensyl
