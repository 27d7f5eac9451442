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

/// Lets one copy of a program live in a user's session. A second start asks the first copy to show itself.
///
/// The place is a lock in the user's run-time folder that the kernel drops with the process, so a copy that
/// was killed leaves no obstacle. Of two copies that start together one lives, and the other's request
/// reaches it.
class SingleInstance {
public:
    /// Another start's request. When it is dropped without `shown()`, that copy asks again, and takes the
    /// place once this process has left it.
    class ShowRequest {
    public:
        ShowRequest(Descriptor connection, std::string activationToken)
            : activationToken(std::move(activationToken)), connection_(std::move(connection)) {}
        void shown();

        const std::string activationToken; ///< lets a window come forward; may be empty

    private:
        const Descriptor connection_;
    };
    using ShowHandler = std::function<void(std::shared_ptr<ShowRequest>)>;

    struct Other {
        int processId = 0; ///< 0 and no program when nobody could be asked
        Path program;
    };

    /// Takes the place, or asks its holder to show himself. One who is there but says nothing is waited for 3
    /// seconds, one who is about to end a minute. Throws FileError when there is no place for the lock.
    SingleInstance(std::string_view name, std::string_view activationToken);
    /// Leaves the place.
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;

    /// The copy that has the place; nothing when it is this one.
    const std::optional<Other>& other() const;
    /// Called for every request: on this thread for those that came before, on another for the rest.
    void setShowHandler(ShowHandler handler);
    /// For the time between the last window and the end of the process: whoever starts now waits for that
    /// end, then takes the place.
    void stopAnswering();

private:
    struct State;
    std::unique_ptr<State> state_;
};

/// A program that starts anew does it as the last act of main, when all is closed and written. The new copy
/// takes over this very process, so the two never meet.
namespace relaunch {

/// The program's file is there and can be run, be it a newer one. Ask before you quit.
bool isPossible();
/// Returns only when it failed.
void now(const std::vector<std::string>& arguments = {});

} // namespace relaunch

} // namespace platform
