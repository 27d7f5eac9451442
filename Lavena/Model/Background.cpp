#include "Lavena/Model/Background.h"

namespace lavena {

/// Returns a function that does nothing once the mailbox is closed. It can read `loop_` without the lock,
/// because it runs on the loop's thread, and only that thread closes the mailbox.
std::function<void()> Mailbox::whileOpen(std::function<void()> function) {
    return [self = shared_from_this(), function = std::move(function)] {
        if (self->loop_) function();
    };
}

void Mailbox::post(std::function<void()> function) {
    const std::lock_guard lock(mutex_);
    if (loop_) loop_->post(whileOpen(std::move(function)));
}

void Mailbox::after(double seconds, std::function<void()> function) {
    const std::lock_guard lock(mutex_);
    if (loop_) loop_->after(seconds, whileOpen(std::move(function)));
}

void Mailbox::close() {
    const std::lock_guard lock(mutex_);
    loop_ = nullptr;
}

void runDetached(const std::function<void()>& work, const platform::Cancellation& cancellation) {
    try {
        platform::Task<>(work, cancellation); // goes on after this object is destroyed
    } catch (const platform::Error&) {        // no thread could be started, so the caller waits for the work
        const platform::CancellationScope scope(cancellation);
        work();
    }
}

void SerialQueue::add(std::function<void()> function) {
    {
        const std::lock_guard lock(state_->mutex);
        state_->functions.push_back(std::move(function));
        if (state_->isRunning) return; // the running task takes this function, too
        state_->isRunning = true;
    }
    runDetached([state = state_] { state->run(); });
}

void SerialQueue::State::run() {
    std::unique_lock lock(mutex);
    while (!functions.empty()) {
        auto next = std::move(functions.front());
        functions.pop_front();
        lock.unlock();
        next();
        next = nullptr; // frees what the function holds while the queue is unlocked
        lock.lock();
    }
    isRunning = false;
}

Background::~Background() {
    mailbox->close();
    cancellation.cancel();
}

} // namespace lavena
