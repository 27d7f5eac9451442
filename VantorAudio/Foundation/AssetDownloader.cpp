#include "VantorAudio/Foundation/AssetDownloader.h"

#include "Platform/Net/Http.h"
#include "Platform/System/Files.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>

namespace vantor::AssetDownloader {

namespace files = platform::files;
using platform::Path;

namespace {

void requireSuccess(const platform::HttpResponse& response, const std::string& description) {
    if (response.status < 200 || response.status > 299) throw Error(description, response.status);
}

} // namespace

Error::Error(const std::string& description, int status)
    : platform::Error(
          fmt::format("Unexpected response (status {}) while downloading {}", status, description)),
      statusCode(status) {}

void defaultDataWriter(std::string_view bytes, const Path& destination) { files::write(destination, bytes); }

void defaultFileMover(const Path& temporaryFile, const Path& destination) {
    files::replace(temporaryFile, destination);
}

Path ensure(const Descriptor& asset, platform::HttpClient& session, const AppLogger& logger) {
    if (asset.skipIfExists && files::exists(asset.destination)) return asset.destination;
    if (asset.destination.has_parent_path()) files::createFolder(asset.destination.parent_path());
    logger.info("Downloading " + asset.description + "…");
    const platform::HttpRequest request{.url = asset.remoteURL};
    if (const auto* data = std::get_if<DataTransfer>(&asset.transferMode)) {
        const auto response = session.send(request);
        requireSuccess(response, asset.description);
        data->writer(response.body, asset.destination);
    } else {
        const platform::TemporaryFolder folder("vantoraudio");
        platform::File file(folder / "asset", platform::File::Mode::create);
        const auto response =
            session.stream(request, {.onResponse = {}, .onData = [&](std::string_view piece) {
                                         file.write(piece);
                                         return true;
                                     }});
        requireSuccess(response, asset.description);
        file.close();
        std::get<FileTransfer>(asset.transferMode).mover(folder / "asset", asset.destination);
    }
    logger.info("Cached " + asset.description + " at " + asset.destination.string());
    return asset.destination;
}

std::string fetchData(const std::string& url, const std::string& description, platform::HttpClient& session,
                      const AppLogger& logger) {
    logger.debug("Fetching " + description + " from " + url);
    auto response = session.send({.url = url});
    requireSuccess(response, description);
    return std::move(response.body);
}

} // namespace vantor::AssetDownloader
