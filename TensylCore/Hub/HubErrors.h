#pragma once

#include "Platform/Net/Http.h"
#include "Platform/System/Error.h"

#include <optional>
#include <string>
#include <string_view>

namespace tensyl {

/// A failed request to the model hub, or an unusable configuration file. `what()` is a message for the user.
class HubClientError : public platform::Error {
public:
    enum class Case {
        authorizationRequired, ///< with the status, if there was one
        httpStatusCode,
        jsonSerialization, ///< the text is the whole message
        downloadError,
        fileNotFound,
        networkError,
        resourceNotFound,
        configurationMissing,
        fileSystemError,
        parseError,
        parse,
        unexpectedError,
    };
    /// `text` is the file or reason that the message names.
    explicit HubClientError(Case kind, std::string_view text = "");
    HubClientError(Case kind, int statusCode);
    explicit HubClientError(const platform::HttpError& error);

    Case kind;
    std::string text;
    std::optional<int> statusCode;
    std::optional<platform::HttpError::Case> network; ///< the cause, if a request failed
};

/// The local mirror of the hub can't be used as it is.
class EnvironmentError : public platform::Error {
public:
    enum class Case { invalidMetadataError, offlineModeError, fileIntegrityError, fileWriteError };
    EnvironmentError(Case kind, std::string message);

    Case kind;
    std::string message; ///< `what()` without its beginning, which names the case
};

} // namespace tensyl
