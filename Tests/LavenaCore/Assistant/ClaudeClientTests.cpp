#include "LavenaCore/Assistant/ClaudeClient.h"

#include "LavenaCore/Assistant/ClaudeError.h"
#include "Platform/Net/Http.h"
#include "Platform/System/Date.h"
#include "Platform/Tasks/Stream.h"
#include "Platform/Tasks/Task.h"
#include "Tests/Support/HttpServer.h"

#include <gmock/gmock.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace lavena;
using testing::HasSubstr;
using testing::Not;

namespace {

const std::string secretKey = "sk-secret-0123456789";

// The events of an answer, with all the line breaks, comments and broken lines that the client must accept
const std::string begin =
    "event: message_start\r\ndata: {\"type\":\"message_start\",\"message\":{\"model\":\"m\"}}\r\n\r\n"
    "data:{\"type\":\"content_block_start\",\"index\":0,\"content_block\":{\"type\":\"text\",\"text\":\"\"}}"
    "\n\n";
const std::string text = "data: "
                         "{\"type\":\"content_block_delta\",\"index\":0,\"delta\":{\"type\":\"text_delta\","
                         "\"text\":\"Zażółć \"}}\r"
                         ": comment\ndata:\ndata: {broken\n"
                         "data: "
                         "\t{\"type\":\"content_block_delta\",\"index\":0,\"delta\":{\"type\":\"text_delta\","
                         "\"text\":\"gęślą\"}}\n\n";
const std::string cutOff =
    "data: {\"type\":\"message_delta\",\"delta\":{\"stop_reason\":\"max_tokens\"}}\n\n";
const std::string end = "data: {\"type\":\"message_stop\"}"; // the last line needs no line break

std::string errorEvent(const std::string& type, const std::string& message = "busy") {
    return R"(data: {"type":"error","error":{"type":")" + type + R"(","message":")" + message + "\"}}\n\n";
}

class ClaudeClientTests : public testing::Test {
protected:
    ClaudeClientTests() {
        client.config.endpoint = server.url("/v1/messages");
        client.retryBaseDelaySeconds = 0.02;
    }
    StreamAccumulator send(const std::string& apiKey = secretKey) {
        received.clear();
        return client.send("rules", {JSONValue::object({{"role", "user"}})}, apiKey,
                           [&](std::string_view piece) { received += piece; });
    }
    std::optional<ClaudeError> failure(const std::string& apiKey = secretKey) {
        try {
            send(apiKey);
        } catch (const ClaudeError& error) {
            return error;
        }
        return std::nullopt;
    }

    test::HttpServer server;
    ClaudeClient client;
    std::string received;
};

TEST_F(ClaudeClientTests, AcceptsPiecesOfAnySize) {
    constexpr std::size_t undivided = 0;
    for (const std::size_t pieceBytes : {std::size_t(1), std::size_t(7), undivided}) {
        server.on("/v1/messages", {.body = begin + text + end, .chunked = true, .pieceBytes = pieceBytes});
        EXPECT_EQ(send().text(), "Zażółć gęślą");
        EXPECT_EQ(received, "Zażółć gęślą");
    }
    const auto request = server.requests().front();
    EXPECT_EQ(request.method, "POST");
    EXPECT_EQ(request.header("x-api-key"), secretKey);
    EXPECT_EQ(request.header("authorization"), "");
    EXPECT_EQ(request.header("anthropic-version"), "2026-10-21");
    EXPECT_EQ(request.header("anthropic-beta"), "server-side-fallback-2026-07-01");
    EXPECT_EQ(*JSONValue::parse(request.body).find("stream"), JSONValue(true));
}

TEST_F(ClaudeClientTests, StreamsTheAnswerAsItArrives) {
    // The rest is only sent once the text has been received.
    platform::Stream<bool> wasReceived;
    server.on("/v1/messages", {.body = begin + text + end,
                               .chunked = true,
                               .pieceBytes = (begin + text).size(),
                               .beforePiece = [&](std::size_t sent) {
                                   if (sent > 0) wasReceived.next();
                               }});
    client.send("", {}, secretKey, [&](std::string_view piece) {
        if (piece == "gęślą") wasReceived.push(true);
    });
}

TEST_F(ClaudeClientTests, AcceptsACompleteAnswerHoweverTheConnectionEnds) {
    const std::string whole = begin + text + end + "\n\n";
    const std::string withError = whole + errorEvent("api_error"); // comes too late to matter
    for (const test::HttpServer::Answer& answer :
         {test::HttpServer::Answer{.body = withError, .chunked = true},
          {.body = withError, .cutAfter = whole.size()},
          {.body = withError, .cutAfter = (begin + text + end).size()},
          {.body = withError, .stallAfter = whole.size()}}) {
        server.on("/v1/messages", answer);
        EXPECT_EQ(send().text(), "Zażółć gęślą");
    }
    EXPECT_EQ(server.requests().size(), 4u);

    server.on("/v1/messages", {.body = begin + text + cutOff + end});
    EXPECT_EQ(send().text(), "Zażółć gęślą…");
}

TEST_F(ClaudeClientTests, RetriesTemporaryErrorsWithGrowingDelays) {
    std::vector<double> times;
    server.on("/v1/messages", [&](const auto&) {
        times.push_back(platform::clocks::steadySeconds());
        return test::HttpServer::Answer{.status = 529,
                                        .body = R"({"error":{"type":"overloaded_error","message":"busy"}})"};
    });
    EXPECT_EQ(failure(), ClaudeError::http(529, "overloaded_error", "busy"));
    ASSERT_EQ(times.size(), 3u);
    EXPECT_GE(times[1] - times[0], client.retryBaseDelaySeconds);
    EXPECT_GE(times[2] - times[1], client.retryBaseDelaySeconds * 3) << "tripled for each further try";

    server.onSequence("/v1/messages",
                      {{.status = 503}, {.body = errorEvent("api_error")}, {.body = begin + text + end}});
    EXPECT_EQ(send().text(), "Zażółć gęślą");
}

TEST_F(ClaudeClientTests, ReportsPermanentErrorsAtOnce) {
    const struct {
        test::HttpServer::Answer answer;
        ClaudeError expected;
        const char* received = "";
    } cases[] = {
        {{.status = 401, .body = R"({"error":{"type":"authentication_error","message":"no"}})"},
         ClaudeError::http(401, "authentication_error", "no")},
        {{.status = 400, .body = "\n bad\ngateway"}, ClaudeError::http(400, std::nullopt, "bad")},
        {{.status = 400, .body = "\uFEFF<html>"}, ClaudeError::http(400, std::nullopt, "")},
        {{.status = 400, .body = "{\n\"detail\": 7}"},
         ClaudeError::http(400, std::nullopt, "{\"detail\":7}")},
        {{.status = 400, .body = std::string(1 << 20, 'x')},
         ClaudeError::http(400, std::nullopt, std::string(200, 'x') + "…")},
        {{.body = errorEvent("invalid_request_error")}, ClaudeError::stream("invalid_request_error", "busy")},
        {{.body = begin + text + errorEvent("api_error")},
         ClaudeError::stream("interrupted", "Błąd strumienia api_error: busy"),
         "Zażółć gęślą"},
        {{.body = begin + text},
         ClaudeError::invalidResponse("stream ended before message_stop"),
         "Zażółć gęślą"},
        {{.body = begin + end}, ClaudeError::invalidResponse("no text in the answer")},
        {{.body = begin + cutOff + end}, ClaudeError::stream("max_tokens", "no text within the token limit")},
    };
    for (const auto& row : cases) {
        const std::size_t before = server.requests().size();
        server.on("/v1/messages", row.answer);
        EXPECT_EQ(failure(), row.expected) << row.expected.what();
        EXPECT_EQ(received, row.received);
        EXPECT_EQ(server.requests().size(), before + 1) << row.expected.what();
    }
    EXPECT_STREQ(ClaudeError::http(400, std::nullopt, "x").what(), "HTTP 400 : x");
    EXPECT_EQ(failure(""), ClaudeError::missingAPIKey());
    EXPECT_EQ(server.requests().size(), std::size(cases));

    server.on("/v1/messages", {.body = begin + text + end, .cutAfter = begin.size() + text.size()});
    EXPECT_THROW(send(), platform::HttpError);
}

TEST_F(ClaudeClientTests, ReportsAServerWithoutHttp) {
    const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    ASSERT_EQ(::bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
    ASSERT_EQ(::listen(listener, 1), 0);
    ::getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    const platform::Task<> service([listener] {
        const int peer = ::accept(listener, nullptr, nullptr);
        EXPECT_EQ(::send(peer, "SSH-2.0-x\r\n", 11, MSG_NOSIGNAL), 11);
        char request[4096]; // closing with unread bytes would lose the answer
        while (::recv(peer, request, sizeof request, 0) > 0) {
        }
        ::close(peer);
    });
    client.config.endpoint = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    EXPECT_EQ(failure(), ClaudeError::invalidResponse("no HTTP response"));
    service.wait();
    ::close(listener);
}

TEST_F(ClaudeClientTests, ARefusalIsAnAnswerWithoutText) {
    server.on("/v1/messages",
              {.body = "data: {\"type\":\"message_delta\",\"delta\":{\"stop_reason\":\"refusal\"}}\n" + end});
    EXPECT_TRUE(send().isRefusal());
}

TEST_F(ClaudeClientTests, NeverLeaksTheKey) {
    test::HttpServer elsewhere;
    server.on("/v1/messages", test::HttpServer::redirect(elsewhere.url("/v1/messages"), 307));
    EXPECT_THROW(send(), platform::HttpError);
    EXPECT_TRUE(elsewhere.requests().empty());

    for (const test::HttpServer::Answer& answer :
         {test::HttpServer::Answer{.status = 401,
         .body = R"({"error":{"message":"wrong key )" + secretKey + "\"}}"},
          {.status = 401, .body = "x-api-key: " + secretKey},
          {.body = errorEvent("authentication_error", "wrong key " + secretKey)},
          {.body = begin + errorEvent("authentication_error", "wrong key " + secretKey)}}) {
        server.on("/v1/messages", answer);
        const auto error = failure(secretKey + "\n"); // as pasted by the user
        EXPECT_THAT(error->what(), HasSubstr("key")) << "the rest of the message stays";
        EXPECT_THAT(error->what() + error->message, Not(HasSubstr(secretKey)));
    }
}

TEST_F(ClaudeClientTests, CancellingEndsStallsAndRetryDelays) {
    client.retryBaseDelaySeconds = 1000;
    for (const test::HttpServer::Answer& answer :
         {test::HttpServer::Answer{.body = begin + text + end, .stallAfter = begin.size()},
          {.status = 529}}) {
        const std::size_t before = server.requests().size();
        server.on("/v1/messages", answer);
        platform::Task<> task([&] { send(); });
        EXPECT_TRUE(server.waitForRequests(before + 1));
        EXPECT_FALSE(task.waitFor(0.02));
        task.cancel();
        EXPECT_THROW(task.value(), platform::Error);
        EXPECT_EQ(server.requests().size(), before + 1);
    }
}

} // namespace
