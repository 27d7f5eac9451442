#pragma once

#include "Platform/Net/Http.h"

#include <optional>
#include <string>
#include <string_view>

/// Helpers for requests to the model hub, the server from which the toolkit downloads its models.
namespace vantor::HFClient {

/// While this is set, the toolkit sends no requests to the hub. Applies to the whole process; off by default.
bool offlineMode();
void setOfflineMode(bool offline);

/// Returns the first of the environment variables HF_TOKEN, HUGGING_FACE_HUB_TOKEN and
/// HUGGINGFACEHUB_API_TOKEN that is set, even if it is empty.
std::optional<std::string> huggingFaceToken();

/// Creates a GET request. Only requests to the hub itself contain the user's token.
platform::HttpRequest request(const std::string& url, double timeoutSeconds = 1800);

/// Returns the address of a list's next page, from the header "Link", or nothing after the last page.
std::optional<std::string> nextPageURL(const platform::HttpResponse& response);
/// Returns how many seconds the server asks to wait before the next request, or nothing if it doesn't. Its
/// header "Retry-After" contains a number of seconds or a date.
std::optional<double> retryAfter(const platform::HttpResponse& response);

/// Throws DownloadError `htmlErrorResponse`, which names `path`, if the body is a web page instead of JSON.
/// Doesn't check whether the JSON is valid.
void validateJSONResponse(std::string_view body, const std::string& path);

} // namespace vantor::HFClient
