#include "Platform/Tasks/Interruption.h"

#include <atomic>
#include <chrono>
#include <csignal>
#include <thread>

namespace platform::interruption {

namespace {

/// When a session or a process group ends, two signals may arrive almost at once. Within this time, they
/// count as one.
constexpr std::chrono::milliseconds duplicateWindow{500};

std::atomic<int> received{0};

/// Ends the process by this signal, as if the program didn't handle it.
void reraise(int signal) {
    std::signal(signal, SIG_DFL);
    sigset_t signalSet;
    sigemptyset(&signalSet);
    sigaddset(&signalSet, signal);
    pthread_sigmask(SIG_UNBLOCK, &signalSet, nullptr);
    std::raise(signal);
}

} // namespace

Cancellation startHandling() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
        struct sigaction action {};
        if (sigaction(signal, nullptr, &action) == 0 && action.sa_handler != SIG_IGN)
            sigaddset(&signals, signal);
    }
    // All threads inherit the mask, so only the thread that waits for these signals receives them.
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    Cancellation interrupted;
    std::thread([signals, interrupted] {
        using Clock = std::chrono::steady_clock;
        int signal = 0;
        if (sigwait(&signals, &signal) != 0) return;
        received = signal;
        interrupted.cancel();
        const auto firstSignalAt = Clock::now();
        while (sigwait(&signals, &signal) == 0)
            if (Clock::now() - firstSignalAt > duplicateWindow) reraise(signal);
    }).detach();
    return interrupted;
}

void finish() {
    if (const int signal = received) reraise(signal);
}

} // namespace platform::interruption
