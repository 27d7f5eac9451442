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

/// Downloads single files to a fixed place. Sends one request per call, without retries. Throws Error,
/// platform::HttpError, platform::FileError and the exceptions of the caller's functions.
namespace AssetDownloader {

class Error : public platform::Error {
public:
    Error(const std::string& description, int statusCode);
    int statusCode;
};

/// These replace an existing file atomically.
void defaultDataWriter(std::string_view bytes, const platform::Path& destination);
void defaultFileMover(const platform::Path& temporaryFile, const platform::Path& destination);

/// Downloads into memory, then stores the data with `writer`.
struct DataTransfer {
    std::function<void(std::string_view bytes, const platform::Path& destination)> writer = defaultDataWriter;
};
/// Downloads into a temporary file, then moves that with `mover`.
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

/// Makes sure that the file is at its destination, and returns that.
platform::Path ensure(const Descriptor& descriptor, platform::HttpClient& session, const AppLogger& logger);
std::string fetchData(const std::string& url, const std::string& description, platform::HttpClient& session,
                      const AppLogger& logger);

} // namespace AssetDownloader
} // namespace vantor
