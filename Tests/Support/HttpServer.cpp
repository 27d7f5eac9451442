#include "Tests/Support/HttpServer.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>
#include <stdexcept>
#include <thread>

namespace test {

namespace {

std::string lowercased(std::string text) {
    for (char& c : text)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return text;
}

std::string trimmed(const std::string& text) {
    const auto begin = text.find_first_not_of(" \t");
    if (begin == std::string::npos) return "";
    return text.substr(begin, text.find_last_not_of(" \t") - begin + 1);
}

std::optional<std::size_t> number(std::string_view text) {
    std::size_t value = 0;
    const auto end = text.data() + text.size();
    const auto [rest, error] = std::from_chars(text.data(), end, value);
    if (error != std::errc() || rest != end) return std::nullopt;
    return value;
}

struct Connection {
    int socket;
    std::string received = {};
    std::thread thread = {};

    /// Returns false if the client has hung up or the server is ending.
    bool receive() {
        char buffer[65536];
        const auto count = ::recv(socket, buffer, sizeof buffer, 0);
        if (count <= 0) return false;
        received.append(buffer, std::size_t(count));
        return true;
    }
    bool send(std::string_view bytes) {
        while (!bytes.empty()) {
            const auto count = ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (count <= 0) return false;
            bytes.remove_prefix(std::size_t(count));
        }
        return true;
    }
    void waitUntilClientLeaves() {
        while (receive()) {
        }
    }

    std::optional<HttpServer::Request> readRequest() {
        std::size_t headEnd;
        while ((headEnd = received.find("\r\n\r\n")) == std::string::npos) {
            if (!receive()) return std::nullopt;
            if (received[0] < 'A' || received[0] > 'Z') { // a client that tries to connect securely
                send("HTTP/1.1 400 Bad Request\r\n\r\n");
                return std::nullopt;
            }
        }

        HttpServer::Request request;
        std::size_t lineStart = received.find("\r\n") + 2;
        const std::string requestLine = received.substr(0, lineStart - 2); // "GET /a?b=c HTTP/1.1"
        const auto methodEnd = requestLine.find(' ');
        const auto targetEnd = requestLine.find(' ', methodEnd + 1);
        if (methodEnd == std::string::npos || targetEnd == std::string::npos) return std::nullopt;
        request.method = requestLine.substr(0, methodEnd);
        request.target = requestLine.substr(methodEnd + 1, targetEnd - methodEnd - 1);
        request.path = request.target.substr(0, request.target.find('?'));
        const std::size_t linesEnd = headEnd + 2; // after the line break of the last header
        while (lineStart < linesEnd) {
            const auto lineEnd = received.find("\r\n", lineStart);
            const std::string line = received.substr(lineStart, lineEnd - lineStart);
            const auto colon = line.find(':');
            if (colon == std::string::npos) return std::nullopt;
            request.headers[lowercased(line.substr(0, colon))] = trimmed(line.substr(colon + 1));
            lineStart = lineEnd + 2;
        }
        const std::size_t length = number(request.header("content-length")).value_or(0);
        while (received.size() < headEnd + 4 + length)
            if (!receive()) return std::nullopt;
        request.body = received.substr(headEnd + 4, length);
        received.erase(0, headEnd + 4 + length);
        return request;
    }

    /// Sends the answer, with all the faults that it asks for. Returns false if the connection can't serve
    /// another request.
    bool sendAnswer(HttpServer::Answer answer, const HttpServer::Request& request) {
        if (answer.sendsNothing) {
            if (answer.stallAfter) waitUntilClientLeaves();
            return false;
        }
        if (answer.ranges && answer.status == 200) cutToRange(answer, request);

        std::string head = "HTTP/1.1 " + std::to_string(answer.status) + " Scripted\r\n";
        bool addsLength = !answer.chunked && answer.status != 204 && answer.status != 304;
        for (const auto& [name, value] : answer.headers) {
            head += name + ": " + value + "\r\n";
            if (lowercased(name) == "content-length") addsLength = false;
        }
        if (addsLength) head += "Content-Length: " + std::to_string(answer.body.size()) + "\r\n";
        if (answer.chunked) head += "Transfer-Encoding: chunked\r\n";
        if (!send(head + "\r\n")) return false;
        if (request.method == "HEAD") return true;

        const std::size_t end = std::min({answer.body.size(), answer.cutAfter.value_or(answer.body.size()),
                                          answer.stallAfter.value_or(answer.body.size())});
        for (std::size_t sent = 0; sent < end;) {
            if (sent > 0 && answer.pauseSeconds > 0)
                std::this_thread::sleep_for(std::chrono::duration<double>(answer.pauseSeconds));
            if (answer.beforePiece) answer.beforePiece(sent);
            const std::size_t size = std::min(end - sent, answer.pieceBytes ? answer.pieceBytes : end);
            std::string piece = answer.body.substr(sent, size);
            if (answer.chunked) {
                char digits[16];
                const auto [last, error] = std::to_chars(digits, digits + sizeof digits, size, 16);
                (void)error;
                piece = std::string(digits, last) + "\r\n" + piece + "\r\n";
            }
            if (!send(piece)) return false;
            sent += size;
        }
        if (answer.stallAfter) waitUntilClientLeaves();
        if (answer.stallAfter || answer.cutAfter) return false;
        return !answer.chunked || send("0\r\n\r\n");
    }

    static void cutToRange(HttpServer::Answer& answer, const HttpServer::Request& request) {
        const std::string range = request.header("range");
        const auto dash = range.find('-');
        if (range.rfind("bytes=", 0) != 0 || dash == std::string::npos) return;
        if (const std::string expected = request.header("if-range"); !expected.empty()) {
            const bool matches = std::any_of(answer.headers.begin(), answer.headers.end(), [&](auto& field) {
                const std::string name = lowercased(field.first);
                return (name == "etag" || name == "last-modified") && field.second == expected;
            });
            if (!matches) return;
        }
        const auto first = number(std::string_view(range).substr(6, dash - 6));
        if (!first) return;
        const std::size_t size = answer.body.size();
        if (*first >= size) {
            answer.status = 416;
            answer.body.clear();
            answer.headers.emplace_back("Content-Range", "bytes */" + std::to_string(size));
            return;
        }
        const std::size_t last =
            std::min(size - 1, number(std::string_view(range).substr(dash + 1)).value_or(size - 1));
        answer.status = 206;
        answer.body = answer.body.substr(*first, last - *first + 1);
        answer.headers.emplace_back("Content-Range", "bytes " + std::to_string(*first) + "-" +
                                                         std::to_string(last) + "/" + std::to_string(size));
    }
};

} // namespace

std::string HttpServer::Request::header(const std::string& name) const {
    const auto found = headers.find(name);
    return found == headers.end() ? "" : found->second;
}

struct HttpServer::State {
    int listener = -1;
    int port = 0;
    std::thread acceptor;

    mutable std::mutex mutex;
    mutable std::condition_variable arrived;
    std::list<Connection> connections;
    std::vector<Request> requests;
    std::map<std::string, std::function<Answer(const Request&)>> answers;
    std::function<Answer(const Request&)> defaultAnswer;
    std::function<void(const Request&, Answer&)> changeAnswer; ///< called before each answer is sent
    bool ended = false;

    void accept() {
        while (true) {
            const int socket = ::accept4(listener, nullptr, nullptr, SOCK_CLOEXEC);
            if (socket < 0 && (errno == EINTR || errno == ECONNABORTED)) continue;
            if (socket < 0) return;
            const int on = 1;
            ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
            std::lock_guard lock(mutex);
            if (ended) {
                ::close(socket);
                return;
            }
            Connection& connection = connections.emplace_back(Connection{socket});
            connection.thread = std::thread([this, &connection] { serve(connection); });
        }
    }

    void serve(Connection& connection) {
        while (const auto request = connection.readRequest()) {
            std::function<Answer(const Request&)> decide;
            std::function<void(const Request&, Answer&)> intercept;
            {
                std::lock_guard lock(mutex);
                requests.push_back(*request);
                const auto found = answers.find(request->path);
                decide = found == answers.end() ? defaultAnswer : found->second;
                intercept = changeAnswer;
                arrived.notify_all();
            }
            Answer answer = decide ? decide(*request) : Answer{.status = 404};
            if (intercept) intercept(*request, answer);
            if (!connection.sendAnswer(std::move(answer), *request)) break;
        }
        // Doesn't close the descriptor, because the destructor may be using it right now, and closes it
        // later.
        ::shutdown(connection.socket, SHUT_RDWR);
    }
};

HttpServer::HttpServer() : state_(std::make_unique<State>()) {
    state_->listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* generic = reinterpret_cast<sockaddr*>(&address);
    if (state_->listener < 0 || ::bind(state_->listener, generic, size) != 0 ||
        ::listen(state_->listener, 64) != 0 || ::getsockname(state_->listener, generic, &size) != 0) {
        if (state_->listener >= 0) ::close(state_->listener);
        throw std::runtime_error("The test server can't listen on 127.0.0.1");
    }
    state_->port = ntohs(address.sin_port);
    state_->acceptor = std::thread([state = state_.get()] { state->accept(); });
}

HttpServer::~HttpServer() {
    {
        std::lock_guard lock(state_->mutex);
        state_->ended = true;
        for (auto& connection : state_->connections) ::shutdown(connection.socket, SHUT_RDWR);
    }
    ::shutdown(state_->listener, SHUT_RDWR);
    state_->acceptor.join();
    ::close(state_->listener);
    for (auto& connection : state_->connections) {
        connection.thread.join();
        ::close(connection.socket);
    }
}

int HttpServer::port() const { return state_->port; }

std::string HttpServer::url(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(state_->port) + path;
}

HttpServer::Answer HttpServer::redirect(std::string location, int status) {
    return {.status = status, .headers = {{"Location", std::move(location)}}};
}

void HttpServer::on(const std::string& path, Answer answer) { onSequence(path, {std::move(answer)}); }

void HttpServer::onSequence(const std::string& path, std::vector<Answer> answers) {
    on(path,
       [answers = std::make_shared<std::vector<Answer>>(std::move(answers)),
        next = std::make_shared<std::size_t>(0), mutex = std::make_shared<std::mutex>()](const Request&) {
           std::lock_guard lock(*mutex);
           const std::size_t index = *next;
           if (index + 1 < answers->size()) ++*next;
           return (*answers)[index];
       });
}

void HttpServer::on(const std::string& path, std::function<Answer(const Request&)> decide) {
    std::lock_guard lock(state_->mutex);
    state_->answers[path] = std::move(decide);
}

void HttpServer::setDefaultAnswer(std::function<Answer(const Request&)> decide) {
    std::lock_guard lock(state_->mutex);
    state_->defaultAnswer = std::move(decide);
}

void HttpServer::interceptAnswers(std::function<void(const Request&, Answer&)> change) {
    std::lock_guard lock(state_->mutex);
    state_->changeAnswer = std::move(change);
}

std::vector<HttpServer::Request> HttpServer::requests() const {
    std::lock_guard lock(state_->mutex);
    return state_->requests;
}

std::vector<HttpServer::Request> HttpServer::requests(const std::string& path) const {
    auto found = requests();
    std::erase_if(found, [&](const Request& request) { return request.path != path; });
    return found;
}

bool HttpServer::waitForRequests(std::size_t count) const {
    std::unique_lock lock(state_->mutex);
    return state_->arrived.wait_for(lock, std::chrono::minutes(1),
                                    [&] { return state_->requests.size() >= count; });
}

std::size_t HttpServer::connections() const {
    std::lock_guard lock(state_->mutex);
    return state_->connections.size();
}

} // namespace test
