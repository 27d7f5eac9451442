#include "VantorAudio/ModelHub/DownloadError.h"

#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <cmath>

namespace vantor {

DownloadError DownloadError::rateLimited(int statusCode, const std::string& activity) {
    return {Case::rateLimited,
            fmt::format("Hugging Face rate limit encountered: Rate limited while {} (HTTP {})", activity,
                        statusCode),
            statusCode};
}

DownloadError DownloadError::downloadFailed(const std::string& path, int statusCode) {
    return {Case::downloadFailed, fmt::format("Failed to download {}: HTTP error {}", path, statusCode),
            statusCode};
}

DownloadError DownloadError::modelNotFound(const std::string& path) {
    return {Case::modelNotFound, "Model file not found: " + path};
}

DownloadError DownloadError::htmlErrorResponse(const std::string& path, const std::string& snippet) {
    return {Case::htmlErrorResponse,
            fmt::format("HuggingFace returned HTML instead of JSON for {} (rate limit or server issue): {}",
                        path, snippet)};
}

DownloadError DownloadError::invalidArtifact(const std::string& path, const std::string& reason) {
    return {Case::invalidArtifact,
            fmt::format("Downloaded artifact for {} is invalid ({}); refusing to cache it.", path, reason)};
}

DownloadError DownloadError::wrongContent(const std::string& path, const std::string& reason) {
    return {Case::wrongContent, invalidArtifact(path, reason).what()}; // the user needn't know the difference
}

DownloadError DownloadError::stalled(const std::string& path, double windowSeconds) {
    return {Case::stalled,
            fmt::format("Download of {} stalled (no meaningful progress for {:.0f}s); cancelled for retry.",
                        path, std::trunc(windowSeconds))};
}

DownloadError DownloadError::networkDisabled(const std::string& operation) {
    return {Case::networkDisabled, "VantorAudio offline mode: " + operation + " blocked"};
}

DownloadError DownloadError::modelMissing(const std::string& repository,
                                          const std::vector<std::string>& missing) {
    return {Case::modelMissing, fmt::format("VantorAudio offline mode: required models missing for {}: {}",
                                            repository, platform::text::joined(missing, ", "))};
}

DownloadError DownloadError::invalidResponse() {
    return {Case::invalidResponse, "Received an invalid response from Hugging Face."};
}

} // namespace vantor
