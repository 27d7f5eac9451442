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

/// Names are case-insensitive. Keeps the order of fields and repeated names.
class HttpHeaders {
public:
    HttpHeaders() = default;
    HttpHeaders(std::initializer_list<std::pair<std::string, std::string>> fields) : fields_(fields) {}
    /// Returns the first field with that name, without surrounding white space.
    std::optional<std::string> get(std::string_view name) const;
    void set(std::string_view name, std::string value); ///< replaces all fields with that name
    void add(std::string name, std::string value) { fields_.emplace_back(std::move(name), std::move(value)); }
    void remove(std::string_view name);
    const std::vector<std::pair<std::string, std::string>>& fields() const { return fields_; }

private:
    std::vector<std::pair<std::string, std::string>> fields_;
};

/// There was no complete answer. An answer with an error status isn't an HttpError.
class HttpError : public Error {
public:
    enum class Case {
        stopped,  ///< by a callback
        timedOut, ///< took longer than the request allows
        hostNotFound,
        refused,        ///< nothing listens there
        connectionLost, ///< also if the body is shorter than announced
        offline,        ///< no route or no network
        tls,
        certificate,
        badAddress, ///< not a valid http or https URL; also after a redirect
        tooManyRedirects,
        badAnswer,    ///< not HTTP, or a broken encoding
        proxy,        ///< the proxy, or a filter on the way, refused to connect to the server
        proxyMissing, ///< nothing listens at the proxy's address
        other,
    };
    /// `what()` is a fixed text for each case, with the detail in brackets. It never contains a proxy's
    /// address, which may include a password.
    explicit HttpError(Case kind, std::string_view detail = "");
    Case kind;
};

/// The part of a file that an answer contains, as in "bytes 500-999/1000".
struct ContentRange {
    std::uint64_t first = 0;
    std::optional<std::uint64_t> total; ///< size of the whole file, if known
    bool operator==(const ContentRange&) const = default;
};

struct HttpResponse {
    int status = 0;
    HttpHeaders headers;
    std::string url;                            ///< where the answer came from, after redirects
    std::optional<std::uint64_t> contentLength; ///< as announced
    std::string body;                           ///< only from `send`

    /// Whether the server is busy or unreachable from its gateway: the same request may succeed later.
    bool isTemporaryFailure() const { return status == 429 || (status >= 502 && status <= 504); }
    /// Parses the header "Content-Range". Returns nullopt if it's missing or doesn't specify a part.
    std::optional<ContentRange> contentRange() const;
};

struct HttpRequest {
    std::string url;
    std::string method = "GET";
    HttpHeaders headers;
    std::string body;

    double idleTimeoutSeconds = 60;          ///< longest wait without data; the receiver may change it
    std::optional<double> totalSeconds = {}; ///< limit including redirects; none by default
    /// Redirected requests lose "Authorization" if the scheme, host or port changes. If another header
    /// contains a secret, use `manual` and follow redirects yourself.
    enum class Redirects {
        follow,
        followSecurely, ///< throws badAddress instead of leaving https
        manual,
    } redirects = Redirects::follow;
    /// Requests gzip and decompresses it. Leave this off if sizes or ranges matter.
    bool acceptCompressed = false;
    std::uint64_t maximumBodyBytes = std::uint64_t{1} << 30; ///< beyond it, `send` throws badAnswer
};

/// An HTTP client with its open connections. Has no cookies and no cache; uses a proxy if `hasProxy` says so.
/// Thread-safe, even for many requests at once. Every call blocks its thread, but throws CancellationError as
/// soon as the current task is cancelled.
class HttpClient {
public:
    /// A connection is lost if the other end acknowledges nothing for this long. This happens to kept ones
    /// when this machine's address changes; the request then uses a new one automatically.
    explicit HttpClient(double lostAfterSeconds = 30);
    ~HttpClient();
    HttpClient(const HttpClient&) = delete;
    /// The client shared by the whole program.
    static HttpClient& shared();

    /// Returns the whole answer, including its body.
    HttpResponse send(const HttpRequest& request);

    struct Receiver {
        /// Called once, before any data, with the final answer's status and headers. Returns false to stop.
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

/// Parses a date from a header, such as "Wed, 21 Oct 2015 07:28:00 GMT".
std::optional<Date> httpDate(const std::string& text);
/// Returns whether this machine has a network, or true if that can't be determined.
bool isNetworkReachable();
/// Whether a proxy is used for this URL, according to the environment or, failing that, the desktop.
bool hasProxy(const std::string& url);
/// Environment variables that pass on the desktop's proxy. Empty if the environment already names one.
std::map<std::string, std::string> proxyVariables();

} // namespace platform
