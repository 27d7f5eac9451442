#pragma once

#include "Platform/Net/Http.h"

#include <optional>
#include <string>
#include <string_view>

/// What every request to the model hub shares.
namespace vantor::HFClient {

/// While set, nothing here asks the network. For the whole process, off at first.
bool offlineMode();
void setOfflineMode(bool offline);

/// The first of HF_TOKEN, HUGGING_FACE_HUB_TOKEN and HUGGINGFACEHUB_API_TOKEN that the environment has, even
/// an empty one.
std::optional<std::string> huggingFaceToken();

/// A GET request. The hub's own addresses get the user's token, others never do.
platform::HttpRequest request(const std::string& url, double timeoutSeconds = 1800);

/// The target of the header "Link" with the relation "next".
std::optional<std::string> nextPageURL(const platform::HttpResponse& response);
/// Seconds that the server asks to wait: a number, or the time until a date.
std::optional<double> retryAfter(const platform::HttpResponse& response);

/// Throws DownloadError `htmlErrorResponse` for a body that is markup.
void validateJSONResponse(std::string_view body, const std::string& path);

} // namespace vantor::HFClient
