#pragma once

#include "Platform/System/Host.h"

#include <compare>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {
class Json;
struct HttpRequest;
struct HttpResponse;
} // namespace platform

namespace lavena {

/// A version number such as 1.2.3. Missing parts count as 0, so 1.2 equals 1.2.0.
struct AppVersion {
    std::vector<std::int64_t> parts;

    /// Returns nothing unless every part is a number.
    static std::optional<AppVersion> parse(std::string_view text);
    std::string description() const;

    std::strong_ordering operator<=>(const AppVersion& other) const;
    bool operator==(const AppVersion& other) const { return (*this <=> other) == 0; }
};

/// The newest version, as described by the update feed. `minimumMacOS` is the system that its edition for
/// macOS needs, so Lavena ignores it on Linux.
struct UpdateInfo {
    std::string version, url;
    std::optional<std::string> notes, minimumMacOS, releaseDate;

    bool operator==(const UpdateInfo&) const = default;

    /// Throws platform::JsonError.
    static UpdateInfo fromJson(const platform::Json& json);
    platform::Json toJson() const;
};

struct UpdateCheckResult {
    enum class Case { available, needsNewerMacOS, upToDate };
    Case kind = Case::upToDate;
    UpdateInfo info; ///< empty when up to date

    bool operator==(const UpdateCheckResult&) const = default;
};

/// Sends a request and waits for the response, as platform::HttpClient::send does.
using HTTPTransport = std::function<platform::HttpResponse(const platform::HttpRequest&)>;

/// Checks whether a newer version is available, by asking the maker's web host.
class UpdateChecker {
public:
    /// Without a transport, uses the program's shared HTTP client.
    explicit UpdateChecker(std::string feed = defaultFeed(), HTTPTransport transport = {});
    static std::string defaultFeed();

    /// Compares the newest version with the current one. `macOS` is the version of the running system. Throws
    /// platform::HttpError (`badAnswer` if the status isn't 200) and platform::JsonError.
    UpdateCheckResult check(std::string_view currentVersion,
                            platform::host::Version macOS = platform::host::systemVersion()) const;
    /// Compares a feed entry with the current version. An invalid entry counts as up to date, and so does one
    /// with a link that isn't https.
    static UpdateCheckResult evaluate(const UpdateInfo& info, std::string_view currentVersion,
                                      platform::host::Version macOS);

private:
    std::string feed_;
    HTTPTransport transport_;
};

} // namespace lavena
