#pragma once

#include "Platform/Net/Http.h"
#include "Platform/System/Error.h"

#include <optional>
#include <string>
#include <string_view>

namespace tensyl {

/// A failed request to the model hub, or a configuration file that can't be used. `what()` is a text for
/// people.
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
    /// `text` is what the case names: a file, a reason.
    explicit HubClientError(Case kind, std::string_view text = "");
    HubClientError(Case kind, int statusCode);
    explicit HubClientError(const platform::HttpError& error);

    Case kind;
    std::string text;
    std::optional<int> statusCode;
    std::optional<platform::HttpError::Case> network; ///< the failed request behind it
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
