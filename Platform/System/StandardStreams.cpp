#include "Platform/System/StandardStreams.h"

#include "Platform/System/Files.h"

#include <algorithm>
#include <cerrno>
#include <poll.h>
#include <unistd.h>

namespace platform::streams {

namespace {

void waitFor(int descriptor, short event) {
    pollfd wanted{descriptor, event, 0};
    poll(&wanted, 1, -1);
}

/// Returns the errno of the failed call, or 0 if everything was written.
int write(int descriptor, std::string_view text) {
    while (!text.empty()) {
        const ssize_t count = ::write(descriptor, text.data(), text.size());
        if (count >= 0) {
            text.remove_prefix(static_cast<std::size_t>(count));
        } else if (errno == EAGAIN) {
            waitFor(descriptor, POLLOUT);
        } else if (errno != EINTR) {
            return errno;
        }
    }
    return 0;
}

} // namespace

std::optional<std::string> InputLines::next() {
    std::string line;
    // Moves bytes from read_ to the line. Drops what is too long, except for one byte that tells the caller.
    const auto moveToLine = [&](std::size_t count) {
        line.append(read_, 0, std::min(count, maxLength_ + 1 - line.size()));
        read_.erase(0, count);
    };
    while (true) {
        if (const std::size_t end = read_.find('\n'); end != read_.npos) {
            moveToLine(end);
            read_.erase(0, 1);
            return line;
        }
        moveToLine(read_.size());
        char buffer[16384];
        const ssize_t count = ::read(STDIN_FILENO, buffer, sizeof buffer);
        if (count > 0)
            read_.assign(buffer, static_cast<std::size_t>(count));
        else if (count == 0)
            return line.empty() ? std::nullopt : std::optional(line);
        else if (errno == EAGAIN)
            waitFor(STDIN_FILENO, POLLIN);
        else if (errno != EINTR)
            throw FileError("read", "standard input", errno);
    }
}

bool writeOutput(std::string_view text) {
    const int error = write(STDOUT_FILENO, text);
    if (error && error != EPIPE) throw FileError("write", "standard output", error);
    return error == 0;
}

bool isOutputPipeBroken() {
    pollfd output{STDOUT_FILENO, 0, 0};
    return poll(&output, 1, 0) > 0 && (output.revents & POLLERR);
}

void writeStandardError(std::string_view text) { write(STDERR_FILENO, text); }

} // namespace platform::streams
