#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace test {

/// An HTTP server on its own port of 127.0.0.1 that sends the answers it is given and records the requests.
/// Several can run at once. Thread-safe. The destructor closes all connections.
///
///     test::HttpServer server;
///     server.onSequence("/model.bin", {{.body = bytes, .cutAfter = 1000}, {.body = bytes}});
///     download(server.url("/model.bin"));
///     EXPECT_EQ(server.requests().at(1).header("range"), "bytes=1000-");
class HttpServer {
public:
    struct Request {
        std::string method;
        std::string target;                         ///< as sent: "/a%20b?c=d"
        std::string path;                           ///< the target without its query, not decoded
        std::map<std::string, std::string> headers; ///< names in lower case
        std::string body;

        /// Returns the value of a header, or "" if there is none. `name` is in lower case.
        std::string header(const std::string& name) const;
    };

    struct Answer {
        int status = 200;
        /// "Content-Length" is added unless it is given here or `chunked` is set.
        std::vector<std::pair<std::string, std::string>> headers = {};
        std::string body = {};
        /// Answers "Range: bytes=N-" or "bytes=N-M" with 206 and that part, or with 416 past the end. If
        /// false, or if an "If-Range" matches neither "ETag" nor "Last-Modified" of the answer, sends all.
        bool ranges = true;

        std::optional<std::size_t> cutAfter = {};   ///< hangs up after this many bytes of the body
        std::optional<std::size_t> stallAfter = {}; ///< stalls after this many, until the client hangs up
        bool sendsNothing = false;                  ///< hangs up at once, or stalls if `stallAfter` is set

        /// Uses chunked encoding, so that each piece reaches the client's callback separately.
        bool chunked = false;
        std::size_t pieceBytes = 0; ///< the size of a piece; 0 sends all at once
        double pauseSeconds = 0;    ///< before each piece but the first
        /// Called before each piece, with the number of body bytes already sent; may block.
        std::function<void(std::size_t)> beforePiece = {};
    };
    static Answer redirect(std::string location, int status = 302);

    HttpServer();
    ~HttpServer();
    HttpServer(const HttpServer&) = delete;
    HttpServer& operator=(const HttpServer&) = delete;

    int port() const;
    /// Returns "http://127.0.0.1:PORT" and the path.
    std::string url(const std::string& path = "") const;

    /// Answers every request for that path, whatever its query.
    void on(const std::string& path, Answer answer);
    /// Sends each of these answers once, then keeps repeating the last one.
    void onSequence(const std::string& path, std::vector<Answer> answers);
    /// Calls `decide` for each request, on the connection's thread; several calls may run at once.
    void on(const std::string& path, std::function<Answer(const Request&)> decide);
    /// Sets the answer for all other paths. The default is 404.
    void setDefaultAnswer(std::function<Answer(const Request&)> decide);
    /// Calls `change` with every answer before it is sent, so that it can alter it.
    void interceptAnswers(std::function<void(const Request&, Answer&)> change);

    /// Returns the requests in order of arrival.
    std::vector<Request> requests() const;
    std::vector<Request> requests(const std::string& path) const;
    /// Blocks until this many requests have arrived. Returns false after a minute.
    bool waitForRequests(std::size_t count) const;
    /// Returns the number of connections opened so far.
    std::size_t connections() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace test
