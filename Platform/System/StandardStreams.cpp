#include "Platform/System/StandardStreams.h"

#include "Platform/System/Files.h"

#include <cerrno>
#include <poll.h>
#include <unistd.h>

namespace platform::streams {

namespace {

/// The errno of the failed call; 0 when all is written.
int write(int descriptor, std::string_view text) {
    while (!text.empty()) {
        const ssize_t count = ::write(descriptor, text.data(), text.size());
        if (count >= 0) {
            text.remove_prefix(static_cast<std::size_t>(count));
        } else if (errno == EAGAIN) { // whoever shares the terminal or pipe may have made it so
            pollfd wanted{descriptor, POLLOUT, 0};
            poll(&wanted, 1, -1);
        } else if (errno != EINTR) {
            return errno;
        }
    }
    return 0;
}

} // namespace

bool writeOutput(std::string_view text) {
    const int error = write(STDOUT_FILENO, text);
    if (error && error != EPIPE) throw FileError("write", "standard output", error);
    return error == 0;
}

bool isOutputAbandoned() {
    pollfd output{STDOUT_FILENO, 0, 0};
    return poll(&output, 1, 0) > 0 && (output.revents & POLLERR);
}

void writeErrors(std::string_view text) { write(STDERR_FILENO, text); }

} // namespace platform::streams
