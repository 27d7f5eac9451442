#pragma once

#include "Platform/System/Descriptor.h"
#include "Platform/System/Path.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

/// Ensures that a program runs only once per user. A second instance asks the first one to show itself.
///
/// The running instance holds a lock on a file in the user's runtime folder. When its process ends, even if
/// it's killed, the system releases the lock. If two instances start at the same time, one gets the lock and
/// receives the other's request.
class SingleInstance {
public:
    /// A request from another instance to show a window. Call confirm() once the window is shown. If the
    /// request is destroyed without a confirmation, the other instance asks again. As soon as this process
    /// has released the lock, the other instance takes it.
    class ShowRequest {
    public:
        ShowRequest(Descriptor connection, std::string activationToken)
            : activationToken(std::move(activationToken)), connection_(std::move(connection)) {}
        void confirm();

        const std::string activationToken; ///< permission for a window to come to the front; may be empty

    private:
        const Descriptor connection_;
    };
    using ShowHandler = std::function<void(std::shared_ptr<ShowRequest>)>;

    /// The process that holds the lock. If it could not be reached, `processId` is 0 and `program` is empty.
    struct RunningInstance {
        int processId = 0;
        Path program;
    };

    /// Takes the lock, or asks the instance that holds it to show itself. Waits up to 3 seconds for its
    /// answer, or up to a minute if it's about to exit. Throws FileError.
    SingleInstance(std::string_view name, std::string_view activationToken);
    /// Releases the lock.
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;

    /// Returns the other instance that holds the lock, or nullopt if this one has it.
    const std::optional<RunningInstance>& runningInstance() const;
    /// Sets the function that handles requests. Calls it at once for all requests that have already arrived.
    /// Later requests are handled on another thread.
    void setShowHandler(ShowHandler handler);
    /// Call this after closing the last window. A new instance then waits for this process to end and takes
    /// the lock.
    void stopAnswering();

private:
    struct State;
    std::unique_ptr<State> state_;
};

/// Restarts the program. Do this as the last action of main, when everything is closed and saved. The new
/// instance replaces the current process, so the two never run at the same time.
namespace relaunch {

/// Returns whether the program's file, or a newer one in its place, can be run. Check this before quitting.
bool isPossible();
/// Starts the new instance. Returns only if that fails.
void now(const std::vector<std::string>& arguments = {});

} // namespace relaunch

} // namespace platform
