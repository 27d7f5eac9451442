#pragma once

#include "Platform/System/Path.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace platform {

/// Lets one copy of a program live in a user's session. A second start asks the first copy to show itself.
///
/// The place is a lock in the user's run-time folder that the kernel drops with the process, so a copy that
/// was killed leaves no obstacle. Two copies that start together: one lives, the other's request reaches it.
class SingleInstance {
public:
    /// Another start's request. When it is dropped without `shown()`, that copy asks again, and takes the
    /// place once this process has left it.
    class ShowRequest {
    public:
        ~ShowRequest();
        ShowRequest(const ShowRequest&) = delete;
        void shown();
        const std::string activationToken; ///< lets a window come forward; may be empty

    private:
        friend class SingleInstance;
        ShowRequest(int connection, std::string token);
        int connection_;
    };
    using ShowHandler = std::function<void(std::shared_ptr<ShowRequest>)>;

    struct Other {
        int processId = 0;
        Path program; ///< empty when the system does not tell
    };

    /// Takes the place, or asks its holder to show itself and waits for his answer, 3 seconds at most if he
    /// is there but says nothing. Throws FileError when there is no folder for the lock.
    SingleInstance(std::string_view name, std::string_view activationToken);
    /// Leaves the place.
    ~SingleInstance();
    SingleInstance(const SingleInstance&) = delete;

    /// The copy that has the place; none when it is this one.
    const std::optional<Other>& other() const;
    /// Called on another thread for every request, those that came before this call included.
    void setShowHandler(ShowHandler handler);

private:
    struct State;
    std::unique_ptr<State> state_;
};

/// A program that starts anew: the last act of main, when all is closed and written. The new copy takes over
/// this very process, so the two never meet.
namespace relaunch {

/// The program's file is there and can be run, be it a newer one. Ask before you quit.
bool isPossible();
/// Returns only when it failed.
void now(const std::vector<std::string>& arguments = {});

} // namespace relaunch

} // namespace platform
