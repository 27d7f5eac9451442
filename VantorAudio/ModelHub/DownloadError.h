#pragma once

#include "Platform/System/Error.h"

#include <string>
#include <vector>

namespace vantor {

/// Thrown by the model hub's client, in addition to platform::HttpError, platform::FileError and
/// platform::CancellationError.
class DownloadError : public platform::Error {
public:
    enum class Case {
        rateLimited,
        downloadFailed,    ///< a response with an unexpected status
        modelNotFound,     ///< the hub has no such file, or the file is still missing after the download
        htmlErrorResponse, ///< a web page instead of a listing
        invalidArtifact,   ///< the received data can't be the file
        wrongContent,      ///< twice in a row, a file had the right size but the wrong content
        stalled,
        networkDisabled, ///< a request that offline mode forbids
        modelMissing,    ///< the hub may have the files, but offline mode forbids their download
        invalidResponse,
    };

    // Each function creates an error of the case with the same name.
    static DownloadError rateLimited(int statusCode, const std::string& activity);
    static DownloadError downloadFailed(const std::string& path, int statusCode);
    static DownloadError modelNotFound(const std::string& path);
    static DownloadError htmlErrorResponse(const std::string& path, const std::string& snippet);
    static DownloadError invalidArtifact(const std::string& path, const std::string& reason);
    static DownloadError wrongContent(const std::string& path, const std::string& reason);
    static DownloadError stalled(const std::string& path, double windowSeconds);
    static DownloadError networkDisabled(const std::string& operation);
    static DownloadError modelMissing(const std::string& repository, const std::vector<std::string>& missing);
    static DownloadError invalidResponse();

    Case kind;
    int statusCode = 0; ///< status of the rejected response; 0 if unknown

private:
    DownloadError(Case kind, const std::string& text, int statusCode = 0)
        : Error(text), kind(kind), statusCode(statusCode) {}
};

} // namespace vantor
