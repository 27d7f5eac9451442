#pragma once

#include "Platform/System/Date.h"

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

namespace platform {

/// The event loop of the UI thread. Everything that a window shows lives on that thread.
class MainLoop {
public:
    virtual ~MainLoop() = default;
    /// Runs the function on the loop's thread, after those posted before. Thread-safe.
    virtual void post(std::function<void()> function) = 0;
    /// Like `post`, but after a delay.
    virtual void after(double seconds, std::function<void()> function) = 0;
    /// The wall clock, for dates shown to people. It may be set forward or back. Thread-safe.
    virtual Date now() const { return Date::now(); }
    /// The clock that `after` uses, for measuring durations. It's never adjusted, and stops while the
    /// computer sleeps. Thread-safe.
    virtual double steadySeconds() const { return clocks::steadySeconds(); }
};

/// For tests: runs functions only on request, on the caller's thread, with a simulated clock.
class ManualMainLoop : public MainLoop {
public:
    void post(std::function<void()> function) override;
    void after(double seconds, std::function<void()> function) override;
    /// `start` plus the simulated seconds since then, and the changes made by adjustClock().
    Date now() const override;
    /// Returns the simulated seconds, which begin at 0.
    double steadySeconds() const override;
    /// Moves only the wall clock, by this number of seconds, as happens when the computer sleeps.
    void adjustClock(double seconds);

    Date start = Date::now(); ///< set it before the loop is used

    /// Runs all functions that are due, including those they post. Returns the number of functions run.
    std::size_t runDue();
    /// Advances the clock step by step, running each function at its time.
    void advance(double seconds);
    /// Runs functions that are due, including those posted by other threads, until the condition holds.
    /// Returns false if that takes longer than `realSeconds`.
    bool runUntil(const std::function<bool()>& condition, double realSeconds = 60);

private:
    bool isDue() const;
    bool runNext();

    mutable std::mutex mutex_;
    std::condition_variable posted_;
    double now_ = 0, clockAdjustment_ = 0;
    std::uint64_t nextId_ = 0;
    struct Position {
        double dueAt;
        std::uint64_t id; ///< keeps the order of posting
        auto operator<=>(const Position&) const = default;
    };
    std::map<Position, std::function<void()>> queue_;
};

} // namespace platform
