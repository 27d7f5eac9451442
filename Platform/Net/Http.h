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

/// Names compare without regard to letter case; order and repeated names are kept.
class HttpHeaders {
public:
    HttpHeaders() = default;
    HttpHeaders(std::initializer_list<std::pair<std::string, std::string>> fields) : fields_(fields) {}
    /// The first field of that name, without blanks around it.
    std::optional<std::string> get(std::string_view name) const;
    void set(std::string_view name, std::string value); ///< in place of all fields of that name
    void add(std::string name, std::string value) { fields_.emplace_back(std::move(name), std::move(value)); }
    void remove(std::string_view name);
    const std::vector<std::pair<std::string, std::string>>& fields() const { return fields_; }

private:
    std::vector<std::pair<std::string, std::string>> fields_;
};

/// No answer, or not all of it. An answer with any status is no HttpError.
class HttpError : public Error {
public:
    enum class Case {
        stopped,  ///< a callback said stop
        timedOut, ///< silence for longer than asked
        hostNotFound,
        refused,        ///< nobody listens there
        connectionLost, ///< also a body shorter than announced
        offline,        ///< no route or no network
        tls,
        certificate,
        badAddress, ///< not http or https, or no address at all; also after a redirect
        tooManyRedirects,
        badAnswer,    ///< not HTTP, or a broken encoding
        proxy,        ///< it, or a filter on the way, would not lead to the server
        proxyMissing, ///< nobody listens where it is said to be
        other,
    };
    /// `what()` is the fixed text of the case, with the detail in brackets. It never holds a proxy's address,
    /// in which a password may stand.
    explicit HttpError(Case kind, std::string_view detail = "");
    Case kind;
};

/// Which part of a file an answer holds, as in "bytes 500-999/1000".
struct ContentRange {
    std::uint64_t first = 0;
    std::optional<std::uint64_t> total; ///< the whole file's size, if told
    bool operator==(const ContentRange&) const = default;
};

struct HttpResponse {
    int status = 0;
    HttpHeaders headers;
    std::string url;                            ///< where the answer came from, after redirects
    std::optional<std::uint64_t> contentLength; ///< as announced
    std::string body;                           ///< from `send` only

    /// Whether the server is busy, or a gateway can't reach it at the moment: the same request may do later.
    bool failsForNow() const { return status == 429 || (status >= 502 && status <= 504); }
    /// The header "Content-Range"; nothing when it is missing or names no part.
    std::optional<ContentRange> contentRange() const;
};

struct HttpRequest {
    std::string url;
    std::string method = "GET";
    HttpHeaders headers;
    std::string body;

    double silenceSeconds = 60;              ///< the longest wait without a byte; the receiver may change it
    std::optional<double> totalSeconds = {}; ///< for everything, redirects too; else the total has no limit
    /// Followed requests lose "Authorization" when scheme, host or port change. Whoever sends a secret in
    /// another header asks for the redirect itself.
    enum class Redirects {
        follow,
        followSecurely, ///< from https to https only; else badAddress
        handBack,
    } redirects = Redirects::follow;
    /// Asks for and undoes gzip. Leave it off where sizes or ranges count.
    bool acceptCompressed = false;
    std::uint64_t maximumBodyBytes = std::uint64_t{1} << 30; ///< `send` gives up with badAnswer beyond it
};

/// One HTTP client with its open connections. No cookies, no cache; a proxy as `hasProxy` says. Any thread,
/// many requests at once. Every call blocks its thread and ends at once with CancellationError when the
/// current task is cancelled.
class HttpClient {
public:
    /// A connection whose other end confirms nothing for so long is lost. One that was kept is lost so when
    /// this machine's address changes; the request then takes a new one by itself.
    explicit HttpClient(double lostAfterSeconds = 30);
    ~HttpClient();
    HttpClient(const HttpClient&) = delete;
    /// The client that the whole program shares.
    static HttpClient& shared();

    /// The whole answer in memory.
    HttpResponse send(const HttpRequest& request);

    struct Receiver {
        /// Called once, before any data, with the final answer's status and headers. False stops.
        std::function<bool(const HttpResponse&)> onResponse;
        /// Called with each piece as it arrives. False stops. An exception stops too and is thrown on by
        /// `stream`.
        std::function<bool(std::string_view)> onData;
    };
    /// The answer in pieces, on the caller's thread; returns it without its body at the end.
    HttpResponse stream(const HttpRequest& request, const Receiver& receiver);

private:
    struct Pool;
    std::unique_ptr<Pool> pool_;
};

/// A date as headers hold it, like "Wed, 21 Oct 2015 07:28:00 GMT".
std::optional<Date> httpDate(const std::string& text);
/// Whether this machine has a network. 'Yes' when that can't be told.
bool networkIsReachable();
/// Whether a proxy leads to that address, by the environment or else by the desktop's settings.
bool hasProxy(const std::string& url);
/// What tells the desktop's proxy to a program that knows the environment only. Nothing where that names one.
std::map<std::string, std::string> proxyVariables();

} // namespace platform
