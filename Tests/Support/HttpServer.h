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

/// An HTTP server on 127.0.0.1 with a port of its own that plays the answers it is given and remembers what
/// it was asked. Any number at once; any thread. Its destructor ends all connections.
///
///     test::HttpServer server;
///     server.inTurn("/model.bin", {{.body = bytes, .cutAfter = 1000}, {.body = bytes}});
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

        /// Empty when the header is missing. `name` in lower case.
        std::string header(const std::string& name) const;
    };

    struct Answer {
        int status = 200;
        /// "Content-Length" is added unless it stands here, or `chunked` is set.
        std::vector<std::pair<std::string, std::string>> headers = {};
        std::string body = {};
        /// Answers "Range: bytes=N-" or "bytes=N-M" with 206 and that part, or 416 behind the end. Off: sends
        /// everything. An "If-Range" other than the answer's "ETag" or "Last-Modified" gets everything too.
        bool ranges = true;

        std::optional<std::size_t> cutAfter = {};   ///< hangs up after so many bytes of the body
        std::optional<std::size_t> stallAfter = {}; ///< falls silent after so many, until the client leaves
        bool withoutHead = false;                   ///< cuts or stalls before the status line

        /// With `chunked`, each piece reaches the client's callback by itself.
        bool chunked = false;
        std::size_t pieceBytes = 0; ///< sends pieces of so many bytes; 0: all at once
        double pauseSeconds = 0;    ///< before each piece but the first
        /// Called before each piece, with the number of body bytes already sent; may wait.
        std::function<void(std::size_t)> beforePiece = {};
    };
    static Answer redirect(std::string location, int status = 302);

    HttpServer();
    ~HttpServer();
    HttpServer(const HttpServer&) = delete;
    HttpServer& operator=(const HttpServer&) = delete;

    int port() const;
    /// "http://127.0.0.1:PORT" and the path.
    std::string url(const std::string& path = "") const;

    /// Answers every request for that path, whatever its query.
    void on(const std::string& path, Answer answer);
    /// Each of these once, the last one from then on.
    void inTurn(const std::string& path, std::vector<Answer> answers);
    /// Decides anew for each request. Called on a connection's thread, several at once.
    void on(const std::string& path, std::function<Answer(const Request&)> decide);
    /// For every path that has no answer of its own; without it they get 404.
    void otherwise(std::function<Answer(const Request&)> decide);
    /// Gets every answer before it is played, and may change it.
    void meddle(std::function<void(const Request&, Answer&)> change);

    /// In the order of their arrival.
    std::vector<Request> requests() const;
    std::vector<Request> requests(const std::string& path) const;
    /// Blocks until so many have arrived; false when that takes longer than a minute.
    bool waitForRequests(std::size_t count) const;
    /// How many connections were opened so far.
    std::size_t connections() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace test
