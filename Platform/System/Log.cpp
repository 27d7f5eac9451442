#include "Platform/System/Log.h"

#include "Platform/System/Date.h"
#include "Platform/System/LogTransport.h"

#include <atomic>
#include <cerrno>
#include <cstdint>
#include <cstring>
#include <fmt/format.h>
#include <mutex>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

namespace platform {
namespace {

std::atomic<LogCapture*> activeCapture{nullptr};
std::recursive_mutex captureMutex; // recursive: a receiver may call log()

/// Messages are truncated to this length. A whole datagram may have about 200 kB, so they are sure to fit.
constexpr std::size_t maxMessageSize = 100'000;

int syslogPriority(LogLevel level) {
    constexpr int priorities[] = {7, 6, 5, 4, 3, 2}; // from LOG_DEBUG to LOG_CRIT
    return priorities[static_cast<int>(level)];
}

bool send(const char* socketPath, std::string_view datagram) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    if (std::strlen(socketPath) >= sizeof address.sun_path) return false;
    std::strcpy(address.sun_path, socketPath);
    static const int descriptor = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ssize_t sent;
    do {
        sent = sendto(descriptor, datagram.data(), datagram.size(), MSG_NOSIGNAL,
                      reinterpret_cast<const sockaddr*>(&address), sizeof address);
    } while (sent < 0 && errno == EINTR);
    return sent >= 0;
}

void appendField(std::string& datagram, std::string_view name, std::string_view value) {
    datagram += name;
    if (value.find('\n') == value.npos) {
        datagram.append("=").append(value);
    } else { // a value of several lines follows its length: 64 bits, little-endian
        datagram += '\n';
        for (int shift = 0; shift < 64; shift += 8)
            datagram += static_cast<char>(static_cast<std::uint64_t>(value.size()) >> shift & 255);
        datagram += value;
    }
    datagram += '\n';
}

void writeToStandardError(const LogCapture::Entry& entry) {
    constexpr const char* names[] = {"debug", "info", "notice", "warning", "error", "fault"};
    std::string line =
        fmt::format("{} {} [{}:{}] {}\n", calendar::format(Date::now(), "HH:mm:ss.SSS"),
                    names[static_cast<int>(entry.level)], entry.subsystem, entry.category, entry.message);
    // Writes the line in one call, so that lines from several threads don't mix. There is nowhere to report a
    // failure.
    [[maybe_unused]] ssize_t ignored = ::write(STDERR_FILENO, line.data(), line.size());
}

} // namespace

bool logTransport::sendToJournal(const char* socketPath, const LogCapture::Entry& entry) {
    std::string datagram;
    appendField(datagram, "PRIORITY", fmt::format("{}", syslogPriority(entry.level)));
    appendField(datagram, "SYSLOG_IDENTIFIER", program_invocation_short_name);
    appendField(datagram, "SUBSYSTEM", entry.subsystem);
    appendField(datagram, "CATEGORY", entry.category);
    appendField(datagram, "MESSAGE", entry.message);
    return send(socketPath, datagram);
}

bool logTransport::sendToSyslog(const char* socketPath, const LogCapture::Entry& entry) {
    // Syslog's code for messages from ordinary programs. The lowest three bits are the priority.
    constexpr int userFacility = 1 << 3;
    const Date now = Date::now();
    CalendarTime time = calendar::local(now);
    return send(socketPath, fmt::format("<{}>{} {:2} {:02}:{:02}:{:02} {}[{}]: [{}:{}] {}",
                                        userFacility | syslogPriority(entry.level),
                                        calendar::format(now, "MMM"), time.day, time.hour, time.minute,
                                        static_cast<int>(time.second), program_invocation_short_name,
                                        getpid(), entry.subsystem, entry.category, entry.message));
}

void log(LogLevel level, std::string_view subsystem, std::string_view category, std::string_view message,
         bool callerPrints) {
    try {
        LogCapture::Entry entry{level, std::string(subsystem), std::string(category),
                                std::string(message.substr(0, maxMessageSize))};
        if (activeCapture) {
            std::lock_guard lock(captureMutex);
            if (LogCapture* capture = activeCapture) return capture->receiver_(entry);
        }
        if (logTransport::sendToJournal("/run/systemd/journal/socket", entry)) return;
        if (logTransport::sendToSyslog("/dev/log", entry)) return;
        if (level >= LogLevel::notice && !callerPrints) writeToStandardError(entry);
    } catch (...) {
        // Out of memory, or a receiver that throws: logging must not make the caller fail.
    }
}

LogCapture::LogCapture(std::function<void(const Entry&)> receiver) : receiver_(std::move(receiver)) {
    std::lock_guard lock(captureMutex);
    previous_ = activeCapture.exchange(this);
}

LogCapture::~LogCapture() {
    std::lock_guard lock(captureMutex);
    activeCapture = previous_;
}

} // namespace platform
