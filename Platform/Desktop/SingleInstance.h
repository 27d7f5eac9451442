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

/// Allows one instance of a program per user session. A second instance asks the first to show itself.
///
/// The instance holds a lock in the user's runtime folder. The kernel releases it with the process, so a
/// killed instance is no obstacle. If two instances start at the same time, one gets the lock and receives
/// the other's request.
class SingleInstance {
public:
    /// A request from another instance. If it's destroyed without `confirm()`, that instance asks again, and
    /// takes the lock once this process has released it.
    class ShowRequest {
    public:
        ShowRequest(Descriptor connection, std::string activationToken)
            : activationToken(std::move(activationToken)), connection_(std::move(connection)) {}
        void confirm();

        const std::string activationToken; ///< allows a window to come to the front; may be empty

    private:
        const Descriptor connection_;
    };
    using ShowHandler = std::function<void(std::shared_ptr<ShowRequest>)>;

    struct Other {
        int processId = 0; ///< 0, with an empty `program`, if it could not be reached
        Path program;
    };

    /// Takes the lock, or asks the instance that holds it to show itself. Waits 3 seconds for an answer, or a
    /// minute if that one is about to exit. Throws FileError if the lock can't be created.
    SingleInstance(std::string_view name, std::string_view activationToken);
    /// Releases the lock.
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;

    /// The instance that holds the lock, or nullopt if it's this one.
    const std::optional<Other>& other() const;
    /// The handler is called for every request: on this thread for earlier ones, on another for later ones.
    void setShowHandler(ShowHandler handler);
    /// Call this between closing the last window and the end of the process: a new instance then waits for
    /// that end and takes the lock.
    void stopAnswering();

private:
    struct State;
    std::unique_ptr<State> state_;
};

/// Restarts the program as the last action of main, when everything is closed and saved. The new instance
/// replaces the current process, so the two never coexist.
namespace relaunch {

/// Whether the program's file, or a newer one in its place, can be run. Check this before quitting.
bool isPossible();
/// Returns only on failure.
void now(const std::vector<std::string>& arguments = {});

} // namespace relaunch

} // namespace platform
