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

/// A version of dot-separated numbers. Missing ones count as 0, so 1.2 equals 1.2.0.
struct AppVersion {
    std::vector<std::int64_t> parts;

    /// Returns nothing if any part isn't a number from 0 up.
    static std::optional<AppVersion> parse(std::string_view text);
    std::string description() const;

    std::strong_ordering operator<=>(const AppVersion& other) const;
    bool operator==(const AppVersion& other) const { return (*this <=> other) == 0; }
};

/// The only entry of the update feed.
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

/// Asks the maker's web host for a newer version. Stateless.
class UpdateChecker {
public:
    /// Without a transport, uses the program's shared HTTP client.
    explicit UpdateChecker(std::string feed = defaultFeed(), HTTPTransport transport = {});
    static std::string defaultFeed();

    /// Throws platform::HttpError, `badAnswer` for any status but 200, and platform::JsonError.
    UpdateCheckResult check(std::string_view currentVersion,
                            platform::host::Version macOS = platform::host::systemVersion()) const;
    /// An unusable entry counts as up to date, and so does one with a link that isn't https.
    static UpdateCheckResult evaluate(const UpdateInfo& info, std::string_view currentVersion,
                                      platform::host::Version macOS);

private:
    std::string feed_;
    HTTPTransport transport_;
};

} // namespace lavena
