#include "Platform/Net/Http.h"

#include "Platform/Desktop/Gnome.h"
#include "Platform/Desktop/Proxy.h"
#include "Platform/Net/Url.h"
#include "Platform/System/Environment.h"
#include "Platform/Tasks/Cancellation.h"

#include <curl/curl.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <limits>
#include <mutex>

namespace platform {

namespace {

using Case = HttpError::Case;

/// The body of a redirect is read and ignored, so that the connection can be reused. If the body has more
/// bytes than this, the connection is closed instead.
constexpr std::size_t maxIgnoredBytes = 64 * 1024;
constexpr int maxRedirects = 20;

bool equalsIgnoringCase(std::string_view a, std::string_view b) {
    return a.size() == b.size() && curl_strnequal(a.data(), b.data(), a.size());
}

std::string_view trimmed(std::string_view text) {
    const auto begin = text.find_first_not_of(" \t\r\n");
    if (begin == std::string_view::npos) return {};
    return text.substr(begin, text.find_last_not_of(" \t\r\n") - begin + 1);
}

/// Replaces spaces by "%20": some servers don't encode file names in redirects.
std::string encodeSpaces(std::string_view address) {
    std::string result;
    for (const char c : address) result += c == ' ' ? "%20" : std::string(1, c);
    return result;
}

std::string describe(Case kind, std::string_view detail) {
    const auto text = [kind] {
        switch (kind) {
        case Case::stopped:
            return "The request was stopped.";
        case Case::timedOut:
            return "The server did not answer in time.";
        case Case::hostNotFound:
            return "The server was not found.";
        case Case::refused:
            return "The server refused the connection.";
        case Case::connectionLost:
            return "The connection was lost.";
        case Case::offline:
            return "There is no network connection.";
        case Case::tls:
            return "No secure connection could be made.";
        case Case::certificate:
            return "The server's certificate is not trusted.";
        case Case::badAddress:
            return "The address is invalid.";
        case Case::tooManyRedirects:
            return "The server redirected too many times.";
        case Case::badAnswer:
            return "The server sent an invalid response.";
        case Case::proxy: // also for isBlockedByNetwork(), which may mean a rejected token
            return "The network blocked the connection, or the server rejected the access token.";
        case Case::proxyMissing:
            return "The proxy was not found.";
        case Case::other:
            break;
        }
        return "The request failed.";
    }();
    return detail.empty() ? text : std::string(text).append(" (").append(detail).append(")");
}

Case kindOf(CURLcode code, long systemError) {
    switch (code) {
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_RESOLVE_PROXY:
        return isNetworkReachable() ? Case::hostNotFound : Case::offline;
    case CURLE_COULDNT_CONNECT:
        if (systemError == ENETUNREACH || systemError == ENETDOWN || systemError == EHOSTUNREACH)
            return Case::offline;
        return systemError == ETIMEDOUT ? Case::timedOut : Case::refused;
    case CURLE_OPERATION_TIMEDOUT:
        return Case::timedOut;
    case CURLE_PARTIAL_FILE:
    case CURLE_GOT_NOTHING:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
        return Case::connectionLost;
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_ISSUER_ERROR:
    case CURLE_SSL_CACERT_BADFILE:
        return Case::certificate;
    case CURLE_SSL_CONNECT_ERROR:
    case CURLE_SSL_CERTPROBLEM:
    case CURLE_SSL_CIPHER:
    case CURLE_SSL_ENGINE_NOTFOUND:
    case CURLE_SSL_ENGINE_SETFAILED:
    case CURLE_USE_SSL_FAILED:
        return Case::tls;
    case CURLE_URL_MALFORMAT:
        return Case::badAddress;
    case CURLE_PROXY:
        return Case::proxy;
    case CURLE_UNSUPPORTED_PROTOCOL: // what curl calls an answer without headers
    case CURLE_WEIRD_SERVER_REPLY:
    case CURLE_BAD_CONTENT_ENCODING:
        return Case::badAnswer;
    default:
        return Case::other;
    }
}

/// Returns whether the host is this machine: "localhost", "a.localhost", "127.0.0.1" or "[::1]", for example.
bool isLocalhost(std::string_view host) {
    if (host == "[::1]" || host.starts_with("127.")) return true;
    constexpr std::string_view local = "localhost";
    if (host.size() < local.size()) return false;
    const std::string_view subdomain = host.substr(0, host.size() - local.size());
    return equalsIgnoringCase(host.substr(subdomain.size()), local) &&
           (subdomain.empty() || subdomain.ends_with('.'));
}

std::optional<std::string> firstVariable(std::initializer_list<const char*> names) {
    for (const char* name : names)
        if (auto value = environment::get(name)) return value;
    return std::nullopt;
}

/// Returns the proxy from the environment, by the same rules as other programs: lower case first, and never
/// HTTP_PROXY, as a web server may set that for its child processes. An empty text turns the proxy off, while
/// nullopt leaves the choice to the desktop.
std::optional<std::string> environmentProxy(const Url& url) {
    return equalsIgnoringCase(url.scheme, "https")
               ? firstVariable({"https_proxy", "HTTPS_PROXY", "all_proxy", "ALL_PROXY"})
               : firstVariable({"http_proxy", "all_proxy", "ALL_PROXY"});
}

/// Returns the proxy for a URL, or "" if there is none. Programs started in a terminal find the desktop's
/// proxy in their environment, but those started from the menu have to ask the desktop.
std::string proxyFor(const Url& url) {
    if (isLocalhost(url.host)) return "";
    if (auto named = environmentProxy(url)) return *std::move(named);
    // A proxy script doesn't get the path, which may contain secrets.
    return desktopProxy(Url{.scheme = url.scheme, .host = url.host, .port = url.port, .path = "/"}.text());
}

/// The parts of a request that a redirect may change.
struct Hop {
    Url url;
    std::string method;
    HttpHeaders headers;
    bool sendsBody;

    /// Moves on to the target of a redirect, like a browser: a POST becomes a GET, unless the status is 307
    /// or 308.
    void redirect(int status, Url to) {
        if (!url.sameOrigin(to)) headers.remove("Authorization");
        if (method != "HEAD" && (status == 303 || ((status == 301 || status == 302) && method == "POST"))) {
            method = "GET";
            sendsBody = false;
            headers.remove("Content-Type");
        }
        url = std::move(to);
    }
};

/// Opens a socket for curl that notices when its connection is lost.
curl_socket_t openSocket(void* connectionTimeoutSeconds, curlsocktype, curl_sockaddr* address) {
    const int socket = ::socket(address->family, address->socktype | SOCK_CLOEXEC, address->protocol);
    if (socket < 0) return CURL_SOCKET_BAD;
    // If the system doesn't know one of these options, a lost connection is only noticed later.
    const auto set = [socket](int level, int option, int value) {
        ::setsockopt(socket, level, option, &value, sizeof value);
    };
    const double seconds = *static_cast<const double*>(connectionTimeoutSeconds);
    set(IPPROTO_TCP, TCP_USER_TIMEOUT, int(seconds * 1000));
    // While waiting for an answer, there is nothing to acknowledge. So lets the system send probes, the
    // second of which is due when the time is up.
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    for (const int option : {TCP_KEEPIDLE, TCP_KEEPINTVL})
        set(IPPROTO_TCP, option, std::max(1, int(seconds / 2)));
    return socket;
}

/// One request and its answer, on one connection.
class Transfer {
public:
    Transfer(CURLM* multi, const double& connectionTimeoutSeconds, const HttpRequest& request,
             double deadline, const Hop& hop, const HttpClient::Receiver& receiver)
        : multi_(multi), request_(request), deadline_(deadline), receiver_(receiver) {
        if (!easy_) throw std::bad_alloc();
        response_.url = hop.url.text();
        set(CURLOPT_URL, response_.url.c_str());
        set(CURLOPT_ERRORBUFFER, detail_);
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_QUICK_EXIT, 1L); // abandons a name look-up instead of waiting for it
        set(CURLOPT_OPENSOCKETFUNCTION, openSocket);
        set(CURLOPT_OPENSOCKETDATA, &connectionTimeoutSeconds);
        // Connecting takes several answers: for the name look-up, the connection itself and the TLS
        // handshake. So allows twice as long as for one. Curl's default is five minutes.
        set(CURLOPT_CONNECTTIMEOUT_MS, long(2000 * connectionTimeoutSeconds));
        set(CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
        set(CURLOPT_USERAGENT, "Lavena");
        // Sets these two options even if they're empty: otherwise curl would read the environment, which
        // other threads may be changing.
        const std::string proxy = proxyFor(hop.url);
        const std::string hostsWithoutProxy = firstVariable({"no_proxy", "NO_PROXY"}).value_or("");
        usesProxy_ = !proxy.empty();
        mayBypassProxy_ = !hostsWithoutProxy.empty();
        set(CURLOPT_PROXY, proxy.c_str());
        set(CURLOPT_NOPROXY, hostsWithoutProxy.c_str());
        set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1L);

        if (hop.method == "HEAD") {
            set(CURLOPT_NOBODY, 1L);
        } else if (hop.method != "GET" || hop.sendsBody) {
            set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(hop.sendsBody ? request.body.size() : 0));
            set(CURLOPT_POSTFIELDS, request.body.c_str());
            set(CURLOPT_CUSTOMREQUEST, hop.method.c_str());
        }
        for (const auto& [name, value] : hop.headers.fields()) addHeader(name, trimmed(value));
        if (request.acceptCompressed)
            set(CURLOPT_ACCEPT_ENCODING, "gzip");
        else if (!hop.headers.get("Accept-Encoding"))
            addHeader("Accept-Encoding", "identity");
        // A line without a value removes a header that curl would add.
        addLine("Expect:"); // otherwise curl waits a second before sending a long body
        if (!hop.headers.get("Content-Type")) addLine("Content-Type:");
        set(CURLOPT_HTTPHEADER, headers_.get());

        set(CURLOPT_HEADERFUNCTION, onHeader);
        set(CURLOPT_HEADERDATA, this);
        set(CURLOPT_WRITEFUNCTION, onData);
        set(CURLOPT_WRITEDATA, this);
        set(CURLOPT_XFERINFOFUNCTION, onProgress);
        set(CURLOPT_XFERINFODATA, this);
        set(CURLOPT_NOPROGRESS, 0L);
    }
    Transfer(const Transfer&) = delete;
    ~Transfer() { curl_multi_remove_handle(multi_, easy_.get()); }

    HttpResponse run() {
        lastByteSeconds_ = clocks::steadySeconds();
        if (curl_multi_add_handle(multi_, easy_.get()) != CURLM_OK) throw HttpError(Case::other);
        while (true) {
            int running = 0;
            curl_multi_perform(multi_, &running);
            int waiting = 0;
            if (const CURLMsg* message = curl_multi_info_read(multi_, &waiting)) {
                finish(message->data.result);
                return std::move(response_);
            }
            checkCancellation();
            const double left =
                std::min(lastByteSeconds_ + request_.idleTimeoutSeconds, deadline_) - clocks::steadySeconds();
            if (left <= 0) throw HttpError(Case::timedOut);
            // Waits for more data. If the task is cancelled, curl_multi_wakeup() ends this; see stream(). The
            // limit of a minute keeps the milliseconds from overflowing.
            curl_multi_poll(multi_, nullptr, 0, int(std::ceil(std::min(left, 60.0) * 1000)), nullptr);
        }
    }

    /// The target of a redirect that is to be followed.
    const std::optional<std::string>& redirectTarget() const { return redirectTarget_; }

private:
    template<class T>
    void set(CURLoption option, T value) {
        if (const CURLcode code = curl_easy_setopt(easy_.get(), option, value); code != CURLE_OK)
            throw HttpError(kindOf(code, 0), curl_easy_strerror(code));
    }
    void addLine(const std::string& line) {
        curl_slist* longer = curl_slist_append(headers_.get(), line.c_str());
        if (!longer) throw std::bad_alloc();
        headers_.release();
        headers_.reset(longer);
    }
    void addHeader(const std::string& name, std::string_view value) {
        // A line break would start another header.
        if (value.find_first_of(std::string_view("\r\n\0", 3)) != std::string_view::npos)
            throw HttpError(Case::other, "line break in the header " + name);
        // Curl sends an empty header only if it's written with a semicolon.
        addLine(value.empty() ? name + ";" : name + ": " + std::string(value));
    }

    void finish(CURLcode code) {
        if (thrown_) std::rethrow_exception(thrown_);
        if (stopped_) throw HttpError(Case::stopped);
        // If the body of a redirect is too long, onData() ends the transfer, which curl reports as a write
        // error.
        if (code == CURLE_OK || (redirectTarget_ && code == CURLE_WRITE_ERROR)) return;
        // `tunnelStatus` is the proxy's answer when it was asked to connect to the server.
        long systemError = 0, tunnelStatus = 0;
        curl_easy_getinfo(easy_.get(), CURLINFO_OS_ERRNO, &systemError);
        curl_easy_getinfo(easy_.get(), CURLINFO_HTTP_CONNECTCODE, &tunnelStatus);
        if (tunnelStatus >= 300) // from 500 on, the proxy can't reach the server
            throw HttpError(tunnelStatus < 500 ? Case::proxy : Case::refused,
                            "proxy status " + std::to_string(tunnelStatus));
        Case kind = kindOf(code, systemError);
        double connectSeconds = 0; // stays 0 until the proxy has accepted the connection
        curl_easy_getinfo(easy_.get(), CURLINFO_CONNECT_TIME, &connectSeconds);
        const bool reachedNobody =
            code == CURLE_COULDNT_CONNECT || (code == CURLE_OPERATION_TIMEDOUT && connectSeconds == 0);
        const bool isAboutProxy =
            code == CURLE_COULDNT_RESOLVE_PROXY || (reachedNobody && usesProxy_ && !mayBypassProxy_);
        // Without a network, a proxy can't be reached either. That doesn't mean that it's missing.
        if (isAboutProxy && (kind != Case::offline || isNetworkReachable())) kind = Case::proxyMissing;
        // With a proxy, the detailed text may contain its address, or even a part of its password.
        throw HttpError(kind, *detail_ && !usesProxy_ ? detail_ : curl_easy_strerror(code));
    }

    /// Runs the body of a callback and catches exceptions, which must not pass through curl.
    template<class Step>
    std::size_t guarded(std::size_t size, Step step) {
        try {
            stopped_ = !step();
        } catch (...) {
            thrown_ = std::current_exception();
        }
        lastByteSeconds_ = clocks::steadySeconds(); // time spent in the receiver doesn't count as silence
        return callbackResult(size, !stopped_ && !thrown_);
    }
    /// Returns what tells curl whether to go on: any number but `size` ends the transfer.
    static std::size_t callbackResult(std::size_t size, bool goesOn) { return goesOn ? size : size + 1; }

    static std::size_t onHeader(char* text, std::size_t, std::size_t size, void* self) {
        auto& transfer = *static_cast<Transfer*>(self);
        return transfer.guarded(size, [&] { return transfer.parseHeader({text, size}); });
    }

    /// Returns false if the receiver wants to stop.
    bool parseHeader(std::string_view line) {
        if (hasAllHeaders_) return true; // trailers, which follow the body
        if (line.starts_with("HTTP/")) {
            response_.headers = {};
            const auto digits = trimmed(line.substr(std::min(line.find(' '), line.size())));
            std::from_chars(digits.data(), digits.data() + digits.size(), response_.status);
        } else if (const auto text = trimmed(line); !text.empty()) {
            const auto colon = text.find(':');
            if (colon != std::string_view::npos)
                response_.headers.add(std::string(text.substr(0, colon)),
                                      std::string(trimmed(text.substr(colon + 1))));
        } else if (response_.status >= 200) { // a 1xx status isn't the final answer
            return finishHeaders();
        }
        return true;
    }

    /// Returns false if the receiver wants to stop.
    bool finishHeaders() {
        hasAllHeaders_ = true;
        if (const auto length = response_.headers.get("Content-Length")) {
            std::uint64_t bytes = 0;
            const char* end = length->data() + length->size();
            if (std::from_chars(length->data(), end, bytes).ptr == end) response_.contentLength = bytes;
        }
        // The status 304 means "not modified" and isn't a redirect.
        if (request_.redirects != HttpRequest::Redirects::manual && response_.status >= 300 &&
            response_.status < 400 && response_.status != 304)
            redirectTarget_ = response_.headers.get("Location");
        return redirectTarget_ || !receiver_.onResponse || receiver_.onResponse(response_);
    }

    static std::size_t onData(char* bytes, std::size_t, std::size_t size, void* self) {
        auto& transfer = *static_cast<Transfer*>(self);
        if (transfer.redirectTarget_) {
            transfer.ignoredBytes_ += size;
            return callbackResult(size, transfer.ignoredBytes_ <= maxIgnoredBytes);
        }
        return transfer.guarded(size, [&] {
            return !transfer.receiver_.onData || transfer.receiver_.onData({bytes, size});
        });
    }

    static int onProgress(void* self, curl_off_t, curl_off_t received, curl_off_t, curl_off_t sent) {
        auto& transfer = *static_cast<Transfer*>(self);
        const curl_off_t transferred = received + sent;
        if (transferred != transfer.transferred_) transfer.lastByteSeconds_ = clocks::steadySeconds();
        transfer.transferred_ = transferred;
        return 0;
    }

    CURLM* multi_;
    const HttpRequest& request_;
    const double deadline_;
    const HttpClient::Receiver& receiver_;
    bool usesProxy_ = false, mayBypassProxy_ = false;
    char detail_[CURL_ERROR_SIZE] = "";
    std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers_{nullptr, curl_slist_free_all};
    std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> easy_{curl_easy_init(), curl_easy_cleanup};

    HttpResponse response_;
    bool hasAllHeaders_ = false;
    std::optional<std::string> redirectTarget_;
    std::size_t ignoredBytes_ = 0; ///< of a redirect's body
    double lastByteSeconds_ = 0;
    curl_off_t transferred_ = 0;
    bool stopped_ = false;
    std::exception_ptr thrown_;
};

} // namespace

HttpError::HttpError(Case kind, std::string_view detail) : Error(describe(kind, detail)), kind(kind) {}

std::optional<std::string> HttpHeaders::get(std::string_view name) const {
    for (const auto& field : fields_)
        if (equalsIgnoringCase(field.first, name)) return std::string(trimmed(field.second));
    return std::nullopt;
}

void HttpHeaders::set(std::string_view name, std::string value) {
    remove(name);
    add(std::string(name), std::move(value));
}

void HttpHeaders::remove(std::string_view name) {
    std::erase_if(fields_, [&](const auto& field) { return equalsIgnoringCase(field.first, name); });
}

std::optional<ContentRange> HttpResponse::contentRange() const {
    const std::string field = headers.get("Content-Range").value_or("");
    // Returns the number at `start`, or nullopt if it isn't followed by `end`. There, '\0' stands for the end
    // of the text.
    const auto numberAt = [&](std::size_t start, char end) -> std::optional<std::uint64_t> {
        std::uint64_t value = 0;
        const char* last = field.data() + field.size();
        const auto [rest, error] = std::from_chars(field.data() + start, last, value);
        if (error != std::errc() || (rest == last ? '\0' : *rest) != end) return std::nullopt;
        return value;
    };
    // The header is like "bytes 500-999/1000", or "bytes 500-999/*" if the size of the file is unknown.
    if (!field.starts_with("bytes ")) return std::nullopt;
    const auto first = numberAt(6, '-');
    if (!first) return std::nullopt;
    const auto slash = field.find('/');
    return ContentRange{*first, slash == field.npos ? std::nullopt : numberAt(slash + 1, '\0')};
}

/// The open connections. Each running request has a curl multi handle of its own, as connections can't be
/// shared between threads. The most recently used handle is taken first, as its connection is the freshest.
struct HttpClient::Pool {
    const double connectionTimeoutSeconds;
    std::mutex mutex;
    std::vector<CURLM*> idle;

    ~Pool() {
        for (CURLM* multi : idle) curl_multi_cleanup(multi);
    }

    /// Takes a handle out of the pool, or creates one, and puts it back at the end of the request.
    class Lease {
    public:
        explicit Lease(Pool& pool) : pool_(pool) {
            {
                std::lock_guard lock(pool_.mutex);
                if (!pool_.idle.empty()) {
                    multi_ = pool_.idle.back();
                    pool_.idle.pop_back();
                }
            }
            if (!multi_) multi_ = curl_multi_init();
            if (!multi_) throw std::bad_alloc();
        }
        Lease(const Lease&) = delete;
        ~Lease() {
            std::lock_guard lock(pool_.mutex);
            pool_.idle.push_back(multi_);
        }
        CURLM* get() const { return multi_; }

    private:
        Pool& pool_;
        CURLM* multi_ = nullptr;
    };
};

HttpClient::HttpClient(double connectionTimeoutSeconds) : pool_(new Pool{connectionTimeoutSeconds, {}, {}}) {
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (ready != CURLE_OK) throw HttpError(Case::other, curl_easy_strerror(ready));
}

HttpClient::~HttpClient() = default;

HttpClient& HttpClient::shared() {
    static HttpClient client;
    return client;
}

std::optional<Date> httpDate(const std::string& text) {
    const std::time_t seconds = curl_getdate(text.c_str(), nullptr);
    return seconds >= 0 ? std::optional(Date{double(seconds)}) : std::nullopt;
}

bool hasProxy(const std::string& url) {
    const auto parsed = Url::parse(url);
    return parsed && !proxyFor(*parsed).empty();
}

std::map<std::string, std::string> proxyVariables() {
    const Url remoteUrl = *Url::parse("https://example.com");
    if (environmentProxy(remoteUrl)) return {};
    const std::string proxy = desktopProxy(remoteUrl.text());
    if (!proxy.starts_with("http")) return {}; // many programs fail with other kinds of proxy
    // The proxy can't reach servers on this machine. Some desktops' settings don't say so, or only with
    // "127.0.0.0/8", which some programs don't understand. So NO_PROXY always has this machine's names.
    return {{"HTTPS_PROXY", proxy}, {"NO_PROXY", "localhost,127.0.0.1,::1," + gnome::hostsWithoutProxy()}};
}

HttpResponse HttpClient::send(const HttpRequest& request) {
    std::string body;
    Receiver receiver;
    receiver.onData = [&](std::string_view piece) {
        if (piece.size() > request.maximumBodyBytes - body.size())
            throw HttpError(Case::badAnswer, "too long");
        body += piece;
        return true;
    };
    HttpResponse response = stream(request, receiver);
    response.body = std::move(body);
    return response;
}

HttpResponse HttpClient::stream(const HttpRequest& request, const Receiver& receiver) {
    const auto requireHttp = [](std::optional<Url> url) {
        if (!url || !(equalsIgnoringCase(url->scheme, "http") || equalsIgnoringCase(url->scheme, "https")))
            throw HttpError(Case::badAddress);
        return *std::move(url);
    };
    Hop hop{.url = requireHttp(Url::parse(request.url)),
            .method = request.method,
            .headers = request.headers,
            .sendsBody = !request.body.empty()};

    Pool::Lease multi(*pool_);
    CancellationHandler wake([&] { curl_multi_wakeup(multi.get()); });
    const double deadline =
        clocks::steadySeconds() + request.totalSeconds.value_or(std::numeric_limits<double>::infinity());
    for (int redirects = 0; redirects <= maxRedirects; ++redirects) {
        checkCancellation();
        Transfer transfer(multi.get(), pool_->connectionTimeoutSeconds, request, deadline, hop, receiver);
        HttpResponse response = transfer.run();
        if (!transfer.redirectTarget()) return response;
        Url to = requireHttp(hop.url.resolving(encodeSpaces(*transfer.redirectTarget())));
        if (request.redirects == HttpRequest::Redirects::followSecurely &&
            equalsIgnoringCase(hop.url.scheme, "https") && !equalsIgnoringCase(to.scheme, "https"))
            throw HttpError(Case::badAddress, to.text());
        hop.redirect(response.status, std::move(to));
    }
    throw HttpError(Case::tooManyRedirects);
}

} // namespace platform
