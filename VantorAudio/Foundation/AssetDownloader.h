#pragma once

#include "Platform/System/Error.h"
#include "Platform/System/Path.h"

#include <functional>
#include <string>
#include <string_view>
#include <variant>

namespace platform {
class HttpClient;
}

namespace vantor {

class AppLogger;

/// Fetches single files and keeps them at a fixed place. One request a call, no retries. Throws Error,
/// platform::HttpError, platform::FileError and what the caller's functions throw.
namespace AssetDownloader {

class Error : public platform::Error {
public:
    Error(const std::string& description, int statusCode);
    int statusCode;
};

/// These replace what is at the destination in one step.
void defaultDataWriter(std::string_view bytes, const platform::Path& destination);
void defaultFileMover(const platform::Path& temporaryFile, const platform::Path& destination);

/// Received into memory, then stored by the writer.
struct DataTransfer {
    std::function<void(std::string_view bytes, const platform::Path& destination)> writer = defaultDataWriter;
};
/// Received into a temporary file, then put in its place by the mover.
struct FileTransfer {
    std::function<void(const platform::Path& temporaryFile, const platform::Path& destination)> mover =
        defaultFileMover;
};

struct Descriptor {
    std::string description; ///< names the file in messages
    std::string remoteURL;
    platform::Path destination;
    bool skipIfExists = true;
    std::variant<DataTransfer, FileTransfer> transferMode = {};
};

/// Returns the destination, where the file now is.
platform::Path ensure(const Descriptor& descriptor, platform::HttpClient& session, const AppLogger& logger);
std::string fetchData(const std::string& url, const std::string& description, platform::HttpClient& session,
                      const AppLogger& logger);

} // namespace AssetDownloader
} // namespace vantor
