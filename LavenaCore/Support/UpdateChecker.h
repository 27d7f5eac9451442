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

/// A version of numbers with dots between them; missing ones count as 0, so 1.2 equals 1.2.0.
struct AppVersion {
    std::vector<std::int64_t> parts;

    /// Nothing for text that is no list of numbers from 0 up.
    static std::optional<AppVersion> parse(std::string_view text);
    std::string description() const;

    std::strong_ordering operator<=>(const AppVersion& other) const;
    bool operator==(const AppVersion& other) const { return (*this <=> other) == 0; }
};

/// The update feed's one entry.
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

/// Sends a request and waits for the answer, as platform::HttpClient::send does.
using HTTPTransport = std::function<platform::HttpResponse(const platform::HttpRequest&)>;

/// Asks the maker's web host for a newer version. Keeps nothing.
class UpdateChecker {
public:
    /// Without a transport it uses the client that the whole program shares.
    explicit UpdateChecker(std::string feed = defaultFeed(), HTTPTransport transport = {});
    static std::string defaultFeed();

    /// Throws platform::HttpError, `badAnswer` for any status but 200, and platform::JsonError.
    UpdateCheckResult check(std::string_view currentVersion,
                            platform::host::Version macOS = platform::host::systemVersion()) const;
    /// An entry that can't be used counts as up to date, and so does one with a link that isn't https.
    static UpdateCheckResult evaluate(const UpdateInfo& info, std::string_view currentVersion,
                                      platform::host::Version macOS);

private:
    std::string feed_;
    HTTPTransport transport_;
};

} // namespace lavena
