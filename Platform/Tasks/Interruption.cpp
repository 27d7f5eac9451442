#include "Platform/Tasks/Interruption.h"

#include <atomic>
#include <csignal>
#include <thread>

namespace platform::interruption {

namespace {

std::atomic<int> received{0};

void endBy(int signal) {
    std::signal(signal, SIG_DFL);
    sigset_t one;
    sigemptyset(&one);
    sigaddset(&one, signal);
    pthread_sigmask(SIG_UNBLOCK, &one, nullptr);
    std::raise(signal);
}

} // namespace

Cancellation flag() {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGINT, SIGTERM, SIGHUP}) {
        struct sigaction action {};
        if (sigaction(signal, nullptr, &action) == 0 && action.sa_handler != SIG_IGN)
            sigaddset(&signals, signal);
    }
    // Threads inherit the mask, so that only the one below hears of these signals.
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    Cancellation flag;
    std::thread([signals, flag] {
        while (true) {
            int signal = 0;
            if (sigwait(&signals, &signal) != 0) return;
            if (received.exchange(signal) != 0) endBy(signal);
            flag.cancel();
        }
    }).detach();
    return flag;
}

void finish() {
    if (const int signal = received) endBy(signal);
}

} // namespace platform::interruption
