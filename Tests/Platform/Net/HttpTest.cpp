#include "Platform/Net/Http.h"

#include "Platform/System/Date.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/HttpServer.h"
#include "Tests/Support/Namespaces.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>
#include <thread>

using namespace platform;
using test::HttpServer;
using Case = HttpError::Case;
using testing::ElementsAre;

namespace {

/// Returns the request's error, or nothing if it succeeds.
std::optional<Case> failureOf(const HttpRequest& request) {
    try {
        HttpClient().send(request);
        return std::nullopt;
    } catch (const HttpError& error) {
        return error.kind;
    }
}

constexpr auto ignoreData = [](std::string_view) { return true; };

} // namespace

TEST(Http, ReturnsTheWholeResponse) {
    HttpServer server;
    server.on("/a", {.status = 404, .headers = {{"X-Twice", "1"}, {"x-twice", "2"}}, .body = "gone"});
    const auto answer = HttpClient().send(
        {.url = server.url("/a?b=c"), .method = "PUT", .headers = {{"X-Mine", " v \n"}}, .body = "sent"});
    EXPECT_EQ(answer.status, 404);
    EXPECT_EQ(answer.body, "gone");
    EXPECT_EQ(answer.contentLength, 4u);
    EXPECT_EQ(answer.url, server.url("/a?b=c"));
    EXPECT_EQ(answer.headers.get("X-TWICE"), "1");

    const auto request = server.requests().at(0);
    EXPECT_EQ(request.method, "PUT");
    EXPECT_EQ(request.target, "/a?b=c");
    EXPECT_EQ(request.body, "sent");
    EXPECT_EQ(request.header("x-mine"), "v");
    for (const char* unwanted : {"content-type", "expect", "cookie"}) // curl might add them on its own
        EXPECT_FALSE(request.headers.contains(unwanted)) << unwanted;
}

TEST(Http, HeadHasALengthAndNoBody) {
    HttpServer server;
    server.on("/a", {.body = "12345"});
    const auto answer = HttpClient().send({.url = server.url("/a"), .method = "HEAD"});
    EXPECT_EQ(answer.contentLength, 5u);
    EXPECT_EQ(answer.body, "");
}

TEST(Http, UsesTheProxyFromTheEnvironment) {
    HttpServer proxy, server;
    proxy.setDefaultAnswer([](const HttpServer::Request&) { return HttpServer::Answer{.body = "by proxy"}; });
    server.on("/a", {.body = "direct"});
    const std::string port = std::to_string(proxy.port());
    const test::ScopedEnvironment http("http_proxy", "http://me:secret@127.0.0.1:" + port),
        exceptions("no_proxy", "unknown.invalid,.far.invalid");
    for (const auto& url : {server.url("/a"), "http://localhost:" + std::to_string(server.port()) + "/a"})
        EXPECT_EQ(HttpClient().send({.url = url}).body, "direct") << "this computer is always an exception";
    EXPECT_EQ(HttpClient().send({.url = "http://example.invalid/a"}).body, "by proxy");
    EXPECT_EQ(proxy.requests().at(0).target, "http://example.invalid/a");
    EXPECT_EQ(proxy.requests().at(0).header("proxy-authorization"), "Basic bWU6c2VjcmV0"); // "me:secret"

    EXPECT_NE(failureOf({.url = "http://a.far.invalid/"}), std::nullopt);
    EXPECT_EQ(proxy.requests().size(), 1u);
}

TEST(Http, ProxyErrorsDoNotRevealThePassword) {
    HttpServer proxy;
    proxy.setDefaultAnswer([](const HttpServer::Request&) { return HttpServer::Answer{.status = 407}; });
    proxy.on("far.invalid:443", {.status = 503});
    const std::string port = std::to_string(proxy.port());
    // A "#" ends the address, so the first two seem to mean a host "anna", in the second case with port 17.
    const Case unknownHost = isNetworkReachable() ? Case::proxyMissing : Case::offline;
    const std::tuple<std::string, Case> cases[] = {
        {"http://anna:taj#ne@127.0.0.1:" + port, unknownHost},
        {"http://anna:17#ne@127.0.0.1:" + port, unknownHost},
        {"ftp://anna:tajne@127.0.0.1:" + port, Case::proxyMissing},
        {"http://anna:tajne@127.0.0.1:" + port, Case::proxy},
    };
    for (const auto& [address, expected] : cases) {
        const test::ScopedEnvironment https("https_proxy", address);
        try {
            HttpClient().send({.url = "https://example.invalid/"});
            FAIL() << address;
        } catch (const HttpError& error) {
            EXPECT_EQ(error.kind, expected) << error.what();
            for (const char* secret : {"anna", "taj", "17", "ne@"})
                EXPECT_THAT(error.what(), testing::Not(testing::HasSubstr(secret)));
        }
    }
    const test::ScopedEnvironment https("https_proxy", "127.0.0.1:" + port);
    EXPECT_EQ(failureOf({.url = "https://far.invalid/"}), Case::refused);
}

TEST(Http, ParsesContentRange) {
    const auto range = [](const std::string& field) {
        return platform::HttpResponse{.headers = {{"Content-Range", field}}}.contentRange();
    };
    EXPECT_EQ(range("bytes 500-999/1000"), (platform::ContentRange{500, 1000}));
    EXPECT_EQ(range("bytes 0-9/*"), (platform::ContentRange{0, std::nullopt}));
    for (const char* nonsense : {"", "bytes */1000", "bytes 5", "bytes -5-9/10", "500-999/1000"})
        EXPECT_EQ(range(nonsense), std::nullopt) << nonsense;
}

TEST(Http, FollowsRedirectsButSendsTheTokenOnlyToItsOrigin) {
    HttpServer other;
    other.on("/the%20end", {.body = "end"});
    HttpServer server;
    server.on("/start", HttpServer::redirect("next?x"));
    server.on("/next", HttpServer::redirect(other.url("/the end"), 307));

    HttpRequest request{.url = server.url("/start"), .headers = {{"authorization", "Bearer t"}, {"X", "y"}}};
    const auto answer = HttpClient().send(request);
    EXPECT_EQ(answer.body, "end");
    EXPECT_EQ(answer.url, other.url("/the%20end"));
    EXPECT_EQ(server.requests().at(1).target, "/next?x");
    EXPECT_EQ(server.requests().at(1).header("authorization"), "Bearer t");
    EXPECT_FALSE(other.requests().at(0).headers.contains("authorization"));
    EXPECT_EQ(other.requests().at(0).header("x"), "y");

    request.redirects = HttpRequest::Redirects::manual;
    EXPECT_EQ(HttpClient().send(request).headers.get("Location"), "next?x");
}

TEST(Http, OnlySomeRedirectsRepeatThePost) {
    const std::tuple<int, std::string, std::string, std::string> cases[] = {
        {302, "POST", "GET", ""},     {303, "PUT", "GET", ""},      {303, "HEAD", "HEAD", ""},
        {307, "POST", "POST", "abc"}, {308, "POST", "POST", "abc"}, {302, "PUT", "PUT", "abc"},
    };
    for (const auto& [status, method, expected, body] : cases) {
        HttpServer server;
        server.on("/a", HttpServer::redirect("/b", status));
        server.on("/b", HttpServer::Answer{});
        HttpClient().send({.url = server.url("/a"), .method = method, .body = "abc"});
        EXPECT_EQ(server.requests().at(1).method, expected) << status << method;
        EXPECT_EQ(server.requests().at(1).body, body) << status << method;
    }
}

TEST(Http, DistinguishesFailures) {
    HttpServer server;
    server.on("/cut", {.body = "abcdef", .cutAfter = 3});
    server.on("/cutChunk", {.body = "abcdef", .cutAfter = 3, .chunked = true});
    server.on("/hangUp", {.sendsNothing = true});
    server.on("/silent", {.stallAfter = 0, .sendsNothing = true}); // stalls instead of hanging up
    server.on("/stall", {.body = "abcdef", .stallAfter = 3});
    server.on("/circle", HttpServer::redirect("/circle"));
    server.on("/toFile", HttpServer::redirect("file:///etc/passwd"));
    server.on("/toFtp", HttpServer::redirect("ftp://127.0.0.1/x"));
    server.on("/badGzip", {.headers = {{"Content-Encoding", "gzip"}}, .body = "no gzip"});
    const std::string closedServer = HttpServer().url(); // nobody listens there any more
    const std::pair<std::string, Case> cases[] = {
        {server.url("/cut"), Case::connectionLost},
        {server.url("/cutChunk"), Case::connectionLost},
        {server.url("/hangUp"), Case::connectionLost},
        {server.url("/silent"), Case::timedOut},
        {server.url("/stall"), Case::timedOut},
        {server.url("/circle"), Case::tooManyRedirects},
        {server.url("/toFile"), Case::badAddress},
        {server.url("/toFtp"), Case::badAddress},
        {server.url("/badGzip"), Case::badAnswer},
        {closedServer, Case::refused},
        {"file:///etc/passwd", Case::badAddress},
        {"", Case::badAddress},
        {"https" + server.url("/cut").substr(4), Case::tls},
    };
    for (const auto& [url, expected] : cases) {
        HttpRequest request{.url = url, .idleTimeoutSeconds = expected == Case::timedOut ? 0.3 : 60};
        request.acceptCompressed = true;
        EXPECT_EQ(failureOf(request), expected) << url;
    }
    server.on("/slow", {.body = std::string(1000, 'x'), .pieceBytes = 1, .pauseSeconds = 0.05});
    EXPECT_EQ(failureOf({.url = server.url("/slow"), .totalSeconds = 0.3}), Case::timedOut);
    EXPECT_EQ(failureOf({.url = server.url("/cut"), .headers = {{"X", "a\r\nY: b"}}}), Case::other);
}

TEST(Http, IdleTimeoutDoesNotLimitTheTotalTime) {
    HttpServer server;
    server.on("/slow", {.body = std::string(8, 'x'), .pieceBytes = 1, .pauseSeconds = 0.25});
    HttpRequest request{.url = server.url("/slow"), .idleTimeoutSeconds = 1.5};
    EXPECT_EQ(HttpClient().send(request).body.size(), 8u);

    // The time that the receiver takes doesn't count either.
    server.on("/two", {.body = "ab", .chunked = true, .pieceBytes = 1});
    request = {.url = server.url("/two"), .idleTimeoutSeconds = 1};
    const auto slowly = [](std::string_view piece) {
        if (piece == "a") std::this_thread::sleep_for(std::chrono::milliseconds(1200));
        return true;
    };
    EXPECT_EQ(HttpClient().stream(request, {.onResponse = {}, .onData = slowly}).status, 200);
}

TEST(Http, DeliversEachPieceAsItArrives) {
    HttpServer server;
    std::atomic<std::size_t> seen = 0;
    // The server waits until the client has seen each piece, so a client that gathers them never finishes.
    server.on("/a",
              {.body = "abcdefgh", .chunked = true, .pieceBytes = 3, .beforePiece = [&](std::size_t sent) {
                   while (seen < sent) std::this_thread::yield();
               }});
    std::vector<std::string> pieces;
    HttpClient::Receiver receiver;
    receiver.onResponse = [&](const HttpResponse& response) {
        EXPECT_EQ(response.status, 200);
        EXPECT_TRUE(pieces.empty());
        return true;
    };
    receiver.onData = [&](std::string_view piece) {
        pieces.emplace_back(piece);
        seen += piece.size();
        return true;
    };
    const auto answer = HttpClient().stream({.url = server.url("/a")}, receiver);
    EXPECT_THAT(pieces, ElementsAre("abc", "def", "gh"));
    EXPECT_EQ(answer.contentLength, std::nullopt);
}

TEST(Http, ReceiversCanStop) {
    HttpServer server;
    server.on("/a", {.body = "abc"});
    const HttpRequest request{.url = server.url("/a")};
    HttpClient client;
    const auto kindOf = [&](const HttpClient::Receiver& receiver) {
        try {
            client.stream(request, receiver);
        } catch (const HttpError& error) {
            return error.kind;
        }
        return Case::other;
    };
    EXPECT_EQ(kindOf({.onResponse = [](auto&) { return false; }, .onData = ignoreData}), Case::stopped);
    EXPECT_EQ(kindOf({.onResponse = {}, .onData = [](auto) { return false; }}), Case::stopped);
    EXPECT_THROW(client.stream(request, {.onResponse = {}, .onData = [](auto) -> bool { throw 7; }}), int);
    EXPECT_EQ(client.send(request).body, "abc");

    HttpRequest small = request;
    small.maximumBodyBytes = 2;
    EXPECT_EQ(failureOf(small), Case::badAnswer);
}

TEST(Http, CancellingEndsEveryWaitAtOnce) {
    HttpServer server;
    server.on("/silent", {.stallAfter = 0, .sendsNothing = true});
    server.on("/stall", {.body = "abcdef", .stallAfter = 3});
    for (const char* path : {"/silent", "/stall"}) {
        const HttpRequest request{.url = server.url(path), .idleTimeoutSeconds = 60};
        const std::size_t before = server.requests().size();
        const double start = clocks::steadySeconds();
        Task<std::optional<Case>> task([&] { return failureOf(request); });
        ASSERT_TRUE(server.waitForRequests(before + 1));
        task.cancel();
        EXPECT_THROW(task.value(), CancellationError) << path;
        EXPECT_LT(clocks::steadySeconds() - start, request.idleTimeoutSeconds / 4);
    }
    Task<std::optional<Case>> late([&] {
        while (!isCancelled()) std::this_thread::yield();
        return failureOf({.url = server.url("/never")});
    });
    late.cancel();
    EXPECT_THROW(late.value(), CancellationError);
    EXPECT_TRUE(server.requests("/never").empty());
}

TEST(Http, DecompressesOnlyOnRequest) {
    // "hello, compressed world", compressed by gzip.
    const std::string packed(
        "\x1f\x8b\x08\x00\x00\x00\x00\x00\x02\x03\xcb\x48\xcd\xc9\xc9\xd7\x51\x48\xce\xcf\x2d"
        "\x28\x4a\x2d\x2e\x4e\x4d\x51\x28\xcf\x2f\xca\x49\x01\x00\x08\x9e\x34\x35\x17\x00\x00"
        "\x00",
        43);
    HttpServer server;
    server.on("/a", {.headers = {{"Content-Encoding", "gzip"}}, .body = packed});
    HttpRequest request{.url = server.url("/a")};
    EXPECT_EQ(HttpClient().send(request).body, packed);
    request.acceptCompressed = true;
    EXPECT_EQ(HttpClient().send(request).body, "hello, compressed world");
    EXPECT_EQ(server.requests().at(0).header("accept-encoding"), "identity");
    EXPECT_EQ(server.requests().at(1).header("accept-encoding"), "gzip");
}

TEST(Http, ReusesConnectionsAndServesManyThreads) {
    HttpServer server;
    server.on("/a", {.body = std::string(100'000, 'x')});
    HttpClient client;
    for (int i = 0; i < 5; ++i) client.send({.url = server.url("/a")});
    EXPECT_EQ(server.connections(), 1u);

    TaskGroup<std::size_t> group;
    for (int i = 0; i < 20; ++i)
        group.add([&] { return client.send({.url = server.url("/a")}).body.size(); });
    EXPECT_THAT(group.results(), testing::Each(100'000u));
}

void ip(const std::string& command) { ASSERT_EQ(std::system(("ip " + command).c_str()), 0) << command; }

// Like a laptop that was taken home from the office.
TEST(Http, ReportsAnUnreachableProxy) {
    test::runInNamespace(CLONE_NEWNET, [] {
        ip("route add default dev lo"); // so 10.0.0.2 never answers
        ip("route add unreachable 10.0.0.3");
        for (const char* address : {"10.0.0.2", "10.0.0.3"}) {
            const test::ScopedEnvironment proxy("http_proxy", "http://" + std::string(address) + ":3128");
            HttpClient client(/*connectionTimeoutSeconds=*/0.1);
            try {
                client.send({.url = "http://example.invalid/"});
                ADD_FAILURE() << address;
            } catch (const HttpError& error) {
                EXPECT_EQ(error.kind, Case::proxyMissing) << error.what();
            }
        }
    });
}

// After a change from one network to another, the computer has another address.
TEST(Http, ReplacesAConnectionWhoseAddressHasGone) {
    test::runInNamespace(CLONE_NEWNET, [&] {
        // Lets the client connect from an address that is deleted later.
        ip("address add 10.0.0.2/32 dev lo");
        ip("route replace local 127.0.0.1 dev lo table local src 10.0.0.2");
        HttpServer server;
        server.on("/a", {.body = "abc"});
        HttpClient client(/*connectionTimeoutSeconds=*/1);
        client.send({.url = server.url("/a")});
        ip("address delete 10.0.0.2/32 dev lo");
        ip("route replace local 127.0.0.1 dev lo table local src 127.0.0.1");
        EXPECT_EQ(client.send({.url = server.url("/a"), .method = "POST", .body = "b"}).body, "abc");
        EXPECT_EQ(server.connections(), 2u);
        EXPECT_EQ(server.requests().size(), 2u);
    });
}
