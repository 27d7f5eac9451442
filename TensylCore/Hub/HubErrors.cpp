#include "TensylCore/Hub/HubErrors.h"

namespace tensyl {

namespace {

std::string describe(HubClientError::Case kind, std::string_view text) {
    using Case = HubClientError::Case;
    // Returns a message such as "File not found: config.json", which ends with `text`.
    const auto with = [&](const char* messagePrefix) { return messagePrefix + std::string(text); };
    switch (kind) {
    case Case::authorizationRequired:
        if (text.empty()) return "Authentication required. Please provide a valid Hugging Face token.";
        return with("Authentication failed with status code: ") + ". Please check your Hugging Face token.";
    case Case::httpStatusCode:
        return with("HTTP error with status code: ");
    case Case::jsonSerialization:
        return std::string(text);
    case Case::downloadError:
        return with("Download failed: ");
    case Case::fileNotFound:
        return with("File not found: ");
    case Case::networkError:
        return with("Network error: ");
    case Case::resourceNotFound:
        return with("Resource not found: ");
    case Case::configurationMissing:
        return with("Required configuration file missing: ");
    case Case::fileSystemError:
        return with("File system error: ");
    case Case::parseError:
        return with("Parse error: ");
    case Case::parse: // valid JSON, but not an object
        return "Failed to parse server response.";
    case Case::unexpectedError:
        break;
    }
    return "An unexpected error occurred.";
}

const char* messagePrefix(EnvironmentError::Case kind) {
    using Case = EnvironmentError::Case;
    switch (kind) {
    case Case::invalidMetadataError:
        return "Invalid metadata: ";
    case Case::offlineModeError:
        return "Offline mode error: ";
    case Case::fileIntegrityError:
        return "File integrity check failed: ";
    case Case::fileWriteError:
        break;
    }
    return "Failed to write file: ";
}

} // namespace

HubClientError::HubClientError(Case kind, std::string_view text)
    : Error(describe(kind, text)), kind(kind), text(text) {}

HubClientError::HubClientError(Case kind, int statusCode) : HubClientError(kind, std::to_string(statusCode)) {
    this->statusCode = statusCode;
}

HubClientError::HubClientError(const platform::HttpError& error)
    : HubClientError(Case::networkError, error.what()) {
    network = error.kind;
}

EnvironmentError::EnvironmentError(Case kind, std::string message)
    : Error(messagePrefix(kind) + message), kind(kind), message(std::move(message)) {}

} // namespace tensyl
