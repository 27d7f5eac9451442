#pragma once

#include "Platform/Net/Http.h"

#include <optional>
#include <string>
#include <string_view>

/// Helpers for requests to the model hub.
namespace vantor::HFClient {

/// While set, nothing here uses the network. Applies to the whole process; off by default.
bool offlineMode();
void setOfflineMode(bool offline);

/// Returns the first of the environment variables HF_TOKEN, HUGGING_FACE_HUB_TOKEN and
/// HUGGINGFACEHUB_API_TOKEN that is set, even if it is empty.
std::optional<std::string> huggingFaceToken();

/// Creates a GET request. Only requests to the hub itself contain the user's token.
platform::HttpRequest request(const std::string& url, double timeoutSeconds = 1800);

/// Returns the address of the next page, from the header "Link".
std::optional<std::string> nextPageURL(const platform::HttpResponse& response);
/// Returns how many seconds the server asks to wait. Its header may contain a number or a date.
std::optional<double> retryAfter(const platform::HttpResponse& response);

/// Throws DownloadError `htmlErrorResponse` if the body is markup.
void validateJSONResponse(std::string_view body, const std::string& path);

} // namespace vantor::HFClient
