#include "VantorAudio/ModelHub/HFClient.h"

#include "Platform/Net/Download.h"
#include "Platform/Net/Url.h"
#include "Platform/System/Date.h"
#include "Platform/System/Environment.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "VantorAudio/ModelHub/DownloadError.h"
#include "VantorAudio/ModelHub/ModelRegistry.h"

#include <algorithm>
#include <atomic>

namespace vantor::HFClient {

namespace numbers = platform::numbers;
namespace text = platform::text;
using platform::Url;

namespace {

std::atomic<bool> offline = false;

constexpr std::size_t inspectedBytes = 512;    ///< how much of a response is checked for a web page
constexpr std::size_t snippetCharacters = 100; ///< how much of a web page is quoted in the error

/// Returns whether a link leads to the next page. Its parameters then contain rel="next".
bool linksToNextPage(std::string_view parameters) {
    const std::string lowered = text::lowercased(parameters);
    const auto start = lowered.find("rel=");
    if (start == std::string::npos) return false;
    std::string_view relation = std::string_view(lowered).substr(start + 4); // after "rel="
    relation = text::trimmed(relation.substr(0, relation.find(';')), text::Space::blanks);
    while (relation.starts_with('"')) relation.remove_prefix(1);
    while (relation.ends_with('"')) relation.remove_suffix(1);
    const auto relations = text::split(relation, " ");
    return std::find(relations.begin(), relations.end(), "next") != relations.end();
}

} // namespace

bool offlineMode() { return offline; }
void setOfflineMode(bool isOffline) { offline = isOffline; }

std::optional<std::string> huggingFaceToken() {
    for (const char* name : {"HF_TOKEN", "HUGGING_FACE_HUB_TOKEN", "HUGGINGFACEHUB_API_TOKEN"})
        if (auto token = platform::environment::get(name)) return token;
    return std::nullopt;
}

platform::HttpRequest request(const std::string& url, double timeoutSeconds) {
    platform::HttpRequest request{.url = url, .idleTimeoutSeconds = timeoutSeconds};
    const auto target = Url::parse(url);
    const auto hub = Url::parse(ModelRegistry::baseURL());
    const auto token = huggingFaceToken();
    if (token && hub && target && target->sameOrigin(*hub))
        request.headers.set("Authorization", "Bearer " + *token);
    return request;
}

std::optional<std::string> nextPageURL(const platform::HttpResponse& response) {
    // The header contains links such as <https://example.com/files?page=2>; rel="next", separated by commas.
    const std::string link = response.headers.get("Link").value_or("");
    for (std::size_t position = 0;;) {
        const auto open = link.find('<', position);
        const auto close = link.find('>', open);
        if (open == link.npos || close == link.npos) return std::nullopt;
        const auto end = std::min(link.find(',', close), link.size());
        if (linksToNextPage(std::string_view(link).substr(close + 1, end - close - 1))) {
            const std::string target = link.substr(open + 1, close - open - 1);
            const auto page = Url::parse(response.url);
            const auto url = page ? page->resolving(target) : Url::parse(target);
            return url ? std::optional(url->text()) : std::nullopt;
        }
        position = end;
    }
}

std::optional<double> retryAfter(const platform::HttpResponse& response) {
    const auto value = response.headers.get("Retry-After");
    if (!value) return std::nullopt;
    if (const auto seconds = numbers::parseDecimal(*value, /*allowPlus=*/true))
        return std::max(*seconds, 0.0);
    const auto date = platform::httpDate(*value);
    return date ? std::optional(std::max(*date - platform::Date::now(), 0.0)) : std::nullopt;
}

void validateJSONResponse(std::string_view body, const std::string& path) {
    std::string_view start = platform::utf8::prefixOfBytes(body, inspectedBytes);
    if (!platform::utf8::isValid(start)) start = {}; // can't be quoted, but may still be a web page
    start = text::trimmed(start, text::Space::blanksAndBreaks);
    if (start.starts_with('<') || platform::looksLikeWebPage(body))
        throw DownloadError::htmlErrorResponse(path, std::string(text::prefix(start, snippetCharacters)));
}

} // namespace vantor::HFClient
