#include "Platform/System/Files.h"
#include "Platform/System/Log.h"
#include "Platform/System/LogTransport.h"

#include <cstring>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

using namespace platform;
using testing::AllOf;
using testing::HasSubstr;
using testing::StartsWith;

namespace {
/// Stands in for the journal or syslog.
class DatagramSocket {
public:
    DatagramSocket() : socket_(::socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        std::strcpy(address.sun_path, path.c_str());
        if (bind(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) ADD_FAILURE();
    }
    ~DatagramSocket() { close(socket_); }
    std::string next() {
        std::string datagram(200'000, '\0');
        datagram.resize(static_cast<std::size_t>(
            std::max<ssize_t>(0, recv(socket_, datagram.data(), datagram.size(), 0))));
        return datagram;
    }

private:
    TemporaryFolder folder_;

public:
    const std::string path = folder_ / "socket";

private:
    int socket_;
};
} // namespace

TEST(Log, SendsToTheJournalAndToSyslog) {
    DatagramSocket listener;
    LogCapture::Entry entry{LogLevel::warning, "com.example", "audio", "one\nMESSAGE=two"};
    ASSERT_TRUE(logTransport::sendToJournal(listener.path.c_str(), entry));
    // A value of several lines is sent with its length, so that none of them can pass for a field.
    EXPECT_THAT(listener.next(),
                AllOf(HasSubstr("PRIORITY=4\n"), HasSubstr("SUBSYSTEM=com.example\n"),
                      HasSubstr(std::string("MESSAGE\n\x0f\0\0\0\0\0\0\0one\nMESSAGE=two\n", 32))));
    ASSERT_TRUE(logTransport::sendToSyslog(listener.path.c_str(), entry));
    // 12 stands for a warning of an ordinary program.
    EXPECT_THAT(listener.next(), AllOf(StartsWith("<12>"), HasSubstr("]: [com.example:audio] one")));
    EXPECT_FALSE(logTransport::sendToJournal("/none", entry));
}

TEST(Log, GoesToTheInnermostCapture) {
    std::vector<std::string> outer, inner;
    LogCapture first([&](const LogCapture::Entry& entry) { outer.push_back(entry.message); });
    {
        LogCapture second([&](const LogCapture::Entry& entry) {
            inner.push_back(entry.category + entry.message);
            throw 1; // must not reach the code that logs
        });
        log(LogLevel::debug, "s", "c", "1");
    }
    log(LogLevel::fault, "s", "c", "2");
    EXPECT_THAT(inner, testing::ElementsAre("c1"));
    EXPECT_THAT(outer, testing::ElementsAre("2"));
}
