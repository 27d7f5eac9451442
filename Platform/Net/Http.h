#pragma once

#include "Platform/System/Date.h"
#include "Platform/System/Error.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace platform {

/// The header fields of a request or an answer. Names are case-insensitive, and may occur more than once. The
/// fields keep their order.
class HttpHeaders {
public:
    HttpHeaders() = default;
    HttpHeaders(std::initializer_list<std::pair<std::string, std::string>> fields) : fields_(fields) {}
    /// Returns the value of the first field with that name, without surrounding white space, or nullopt.
    std::optional<std::string> get(std::string_view name) const;
    void set(std::string_view name, std::string value); ///< replaces all fields with that name
    void add(std::string name, std::string value) { fields_.emplace_back(std::move(name), std::move(value)); }
    void remove(std::string_view name);
    const std::vector<std::pair<std::string, std::string>>& fields() const { return fields_; }

private:
    std::vector<std::pair<std::string, std::string>> fields_;
};

/// Thrown if a request gets no complete answer. An answer with an error status, such as 404, isn't an
/// HttpError.
class HttpError : public Error {
public:
    enum class Case {
        stopped,  ///< a callback ended the request
        timedOut, ///< it took too long
        hostNotFound,
        refused,        ///< the server accepts no connections
        connectionLost, ///< the connection broke, or the body is shorter than announced
        offline,        ///< this machine has no network, or no route to the server
        tls,            ///< no secure connection could be made
        certificate,    ///< the server's certificate isn't trusted
        badAddress,     ///< the URL, or one that it redirects to, isn't valid or allowed
        tooManyRedirects,
        badAnswer,    ///< not HTTP, badly encoded or too long
        proxy,        ///< the proxy, or a filter on the way, refused to connect to the server
        proxyMissing, ///< nothing listens at the proxy's address
        other,
    };
    /// `what()` is a fixed text for each case, with the detail in brackets. It never contains a proxy's
    /// address, which may include a password.
    explicit HttpError(Case kind, std::string_view detail = "");
    Case kind;
};

/// The part of a file that an answer contains, from a header such as "bytes 500-999/1000".
struct ContentRange {
    std::uint64_t first = 0;            ///< position of the first byte
    std::optional<std::uint64_t> total; ///< size of the whole file, if known
    bool operator==(const ContentRange&) const = default;
};

/// The server's answer to a request.
struct HttpResponse {
    int status = 0;
    HttpHeaders headers;
    std::string url;                            ///< the address that answered, after redirects
    std::optional<std::uint64_t> contentLength; ///< size of the body, if announced
    std::string body;                           ///< empty in an answer from HttpClient::stream()

    /// Returns whether the same request may succeed later: the server is busy, or its gateway can't reach it.
    bool isTemporaryFailure() const { return status == 429 || (status >= 502 && status <= 504); }
    /// Parses the header "Content-Range". Returns nullopt if it's missing or doesn't specify a part.
    std::optional<ContentRange> contentRange() const;
};

/// A request for HttpClient to send.
struct HttpRequest {
    std::string url;
    std::string method = "GET";
    HttpHeaders headers;
    std::string body;

    double idleTimeoutSeconds = 60;          ///< longest wait for more data; callbacks may change it
    std::optional<double> totalSeconds = {}; ///< limit for the whole request, including redirects
    /// What to do if the server redirects the request. The header "Authorization" isn't sent to another
    /// scheme, host or port, but all other headers are. If one of those contains a secret, use `manual` and
    /// follow redirects yourself.
    enum class Redirects {
        follow,
        followSecurely, ///< throws badAddress instead of leaving https
        manual,
    } redirects = Redirects::follow;
    /// Allows the server to compress the body, which is decompressed on arrival. Leave this off if sizes or
    /// ranges matter.
    bool acceptCompressed = false;
    std::uint64_t maximumBodyBytes = std::uint64_t{1} << 30; ///< `send` throws badAnswer for a longer one
};

/// Sends HTTP requests, and keeps connections open for the next ones. Uses the proxy in the environment
/// variables or, without them, in the desktop's settings, but none for hosts in NO_PROXY. Uses no cookies and
/// no cache. Calls block their thread. They throw HttpError, or CancellationError as soon as the current task
/// is cancelled. Thread-safe, even for many requests at once.
class HttpClient {
public:
    /// A connection counts as lost if the other end acknowledges nothing for this long. Open connections are
    /// lost, for example, when this machine's address changes. A request that was to use a lost connection
    /// gets a new connection automatically.
    explicit HttpClient(double connectionTimeoutSeconds = 30);
    ~HttpClient();
    HttpClient(const HttpClient&) = delete;
    /// The client shared by the whole program.
    static HttpClient& shared();

    /// Returns the whole answer, including its body.
    HttpResponse send(const HttpRequest& request);

    /// Functions that receive an answer in pieces.
    struct Receiver {
        /// Called once, before any data, with the answer's status and headers, but not for redirects that are
        /// followed. Returns false to stop.
        std::function<bool(const HttpResponse&)> onResponse;
        /// Called with each piece as it arrives. Returns false to stop. An exception also stops, and `stream`
        /// rethrows it.
        std::function<bool(std::string_view)> onData;
    };
    /// Passes the answer to the receiver in pieces, on the caller's thread. Returns it without its body.
    HttpResponse stream(const HttpRequest& request, const Receiver& receiver);

private:
    struct Pool;
    std::unique_ptr<Pool> pool_;
};

/// Parses a date from a header, such as "Wed, 21 Oct 2015 07:28:00 GMT". Returns nullopt if it isn't valid.
std::optional<Date> httpDate(const std::string& text);
/// Returns whether this machine has a route to the internet, or true if that can't be determined.
bool isNetworkReachable();
/// Returns whether there is a proxy for this URL, ignoring NO_PROXY. The environment variables decide, or the
/// desktop's settings if there are none.
bool hasProxy(const std::string& url);
/// Returns environment variables that tell child processes the desktop's proxy. Empty if there is no HTTP
/// proxy, or if they inherit such variables anyway.
std::map<std::string, std::string> proxyVariables();

} // namespace platform
