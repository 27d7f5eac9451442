#pragma once

#include "Platform/System/Date.h"

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

namespace platform {

/// The one thread on which everything that a window shows lives.
class MainLoop {
public:
    virtual ~MainLoop() = default;
    /// Runs the function on the loop's thread, after those posted before. Any thread.
    virtual void post(std::function<void()> function) = 0;
    /// Like `post`, once the time is over.
    virtual void after(double seconds, std::function<void()> function) = 0;
    /// The date: for what people read. Somebody may set it, ahead or back. Any thread.
    virtual Date now() const { return Date::now(); }
    /// The clock that `after` goes by, for how long things take: nobody sets it, and it stands still while
    /// the computer sleeps. Any thread.
    virtual double steadySeconds() const { return clocks::steadySeconds(); }
};

/// Runs only when told to, on the caller's thread, with a clock that jumps. For tests.
class ManualMainLoop : public MainLoop {
public:
    void post(std::function<void()> function) override;
    void after(double seconds, std::function<void()> function) override;
    /// `start` and the seconds passed since, unless the clock was set.
    Date now() const override;
    /// Begins at 0.
    double steadySeconds() const override;
    /// Moves the date alone, by so many seconds: what a sleep of the computer does, too.
    void setClock(double seconds);

    Date start = Date::now(); ///< set it before the loop is used

    /// Runs what is due, and what that posts, until nothing is due. Gives the number of functions run.
    std::size_t runDue();
    /// Moves the clock on step by step, running each function at its time.
    void advance(double seconds);
    /// Runs what is due, and what other threads post meanwhile, until the condition holds. False when that
    /// takes longer than so many seconds of real time.
    bool runUntil(const std::function<bool()>& condition, double realSeconds = 60);

private:
    bool isDue() const;
    bool runNext();

    mutable std::mutex mutex_;
    std::condition_variable posted_;
    double now_ = 0, clockSetBy_ = 0;
    std::uint64_t nextId_ = 0;
    std::map<std::pair<double, std::uint64_t>, std::function<void()>> queue_;
};

} // namespace platform
