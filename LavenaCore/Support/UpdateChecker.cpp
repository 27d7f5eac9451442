#include "LavenaCore/Support/UpdateChecker.h"

#include "LavenaCore/Support/WebPages.h"
#include "Platform/Json/Json.h"
#include "Platform/Net/Http.h"
#include "Platform/Net/Url.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <algorithm>

namespace lavena {

std::optional<AppVersion> AppVersion::parse(std::string_view text) {
    AppVersion version;
    const auto trimmed = platform::text::trimmed(text, platform::text::Space::blanks);
    for (const std::string_view piece : platform::text::split(trimmed, ".")) {
        constexpr bool allowPlus = true; // harmless: "1.+2" means 1.2
        const auto part = platform::numbers::parseInteger(piece, allowPlus);
        if (!part || *part < 0) return std::nullopt;
        version.parts.push_back(*part);
    }
    return version;
}

std::string AppVersion::description() const { return fmt::format("{}", fmt::join(parts, ".")); }

std::strong_ordering AppVersion::operator<=>(const AppVersion& other) const {
    const auto at = [](const AppVersion& version, std::size_t index) {
        return index < version.parts.size() ? version.parts[index] : 0;
    };
    for (std::size_t index = 0; index < std::max(parts.size(), other.parts.size()); ++index)
        if (const auto order = at(*this, index) <=> at(other, index); order != 0) return order;
    return std::strong_ordering::equal;
}

UpdateInfo UpdateInfo::fromJson(const platform::Json& json) {
    const platform::JsonRecord record(json);
    return {record.required<std::string>("version"), record.required<std::string>("url"),
            record.optional<std::string>("notes"), record.optional<std::string>("minimumMacOS"),
            record.optional<std::string>("releaseDate")};
}

platform::Json UpdateInfo::toJson() const {
    auto json = platform::Json::object({{"version", version}, {"url", url}});
    if (notes) json.set("notes", *notes);
    if (minimumMacOS) json.set("minimumMacOS", *minimumMacOS);
    if (releaseDate) json.set("releaseDate", *releaseDate);
    return json;
}

UpdateChecker::UpdateChecker(std::string feed, HTTPTransport transport)
    : feed_(std::move(feed)), transport_(std::move(transport)) {}

std::string UpdateChecker::defaultFeed() { return WebPages::updateFeed(); }

UpdateCheckResult UpdateChecker::check(std::string_view currentVersion, platform::host::Version macOS) const {
    platform::HttpRequest request;
    request.url = feed_;
    request.idleTimeoutSeconds = 20;
    request.totalSeconds = 60;
    request.redirects = platform::HttpRequest::Redirects::followSecurely;
    request.maximumBodyBytes = 1 << 20;
    const auto response = transport_ ? transport_(request) : platform::HttpClient::shared().send(request);
    if (response.status != 200)
        throw platform::HttpError(platform::HttpError::Case::badAnswer,
                                  fmt::format("status {}", response.status));
    const auto json = platform::Json::parse(response.body, platform::Json::RepeatedKeys::allowed);
    return evaluate(UpdateInfo::fromJson(json), currentVersion, macOS);
}

UpdateCheckResult UpdateChecker::evaluate(const UpdateInfo& info, std::string_view currentVersion,
                                          platform::host::Version macOS) {
    using Case = UpdateCheckResult::Case;
    const auto offered = AppVersion::parse(info.version);
    const auto current = AppVersion::parse(currentVersion);
    if (!offered || !current || *current >= *offered) return {};
    const auto url = platform::Url::parse(info.url);
    if (!url || url->scheme != "https") return {};
    const auto needed = info.minimumMacOS ? AppVersion::parse(*info.minimumMacOS) : std::nullopt;
    const AppVersion running{{macOS.major, macOS.minor, macOS.patch}};
    return {needed && running < *needed ? Case::needsNewerMacOS : Case::available, info};
}

} // namespace lavena
