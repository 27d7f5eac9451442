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

/// Downloads single files, each to a given place. Sends one request per file, without retries. Throws Error,
/// platform::HttpError, platform::FileError, platform::CancellationError, and whatever the caller's own
/// `writer` or `mover` throws.
namespace AssetDownloader {

/// Thrown if the server responds with a status other than 200 to 299.
class Error : public platform::Error {
public:
    Error(const std::string& description, int statusCode);
    int statusCode;
};

/// These functions store the downloaded file at its destination. An existing file is replaced atomically:
/// other programs see either the old file or the complete new one.
void defaultDataWriter(std::string_view bytes, const platform::Path& destination);
void defaultFileMover(const platform::Path& temporaryFile, const platform::Path& destination);

/// Downloads the file into memory, then stores its content with `writer`.
struct DataTransfer {
    std::function<void(std::string_view bytes, const platform::Path& destination)> writer = defaultDataWriter;
};
/// Downloads the file to a temporary one, then moves that to the destination with `mover`. For large files.
struct FileTransfer {
    std::function<void(const platform::Path& temporaryFile, const platform::Path& destination)> mover =
        defaultFileMover;
};

struct Descriptor {
    std::string description; ///< names the file in messages
    std::string remoteURL;
    platform::Path destination;
    bool skipIfExists = true; ///< doesn't download a file that is already there
    std::variant<DataTransfer, FileTransfer> transferMode = {};
};

/// Downloads a file, unless it already exists and `skipIfExists` is set. Returns the destination.
platform::Path ensure(const Descriptor& descriptor, platform::HttpClient& session, const AppLogger& logger);
/// Downloads a small file into memory, and returns its content. `description` names it in messages.
std::string fetchData(const std::string& url, const std::string& description, platform::HttpClient& session,
                      const AppLogger& logger);

} // namespace AssetDownloader
} // namespace vantor
