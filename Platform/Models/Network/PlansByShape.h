#pragma once

#include "Platform/Models/Network/PreparedPlan.h"

#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace platform::network {

/// The plans of one function for the input shapes that it was last used with. Safe to use from any thread.
///
/// A text decoder gets its text again and again, each time a word longer, and planning takes as long as a
/// good part of the prediction. So where inputs grow steadily, the next plan is made while the caller is
/// still busy with this one.
class PlansByShape {
public:
    /// `function` and `constants` must outlive the object.
    PlansByShape(const Function& function, DerivedConstants& constants);
    ~PlansByShape();
    PlansByShape(const PlansByShape&) = delete;

    /// Made now if there is none yet; throws `MLModelError` if it can't be. `shapes` are those of the inputs.
    std::shared_ptr<PreparedPlan> get(const std::vector<Shape>& shapes);
    /// Gives back all memory that no prediction is using, whatever its function.
    static void releaseIdle();

private:
    std::shared_ptr<PreparedPlan> known(const std::vector<Shape>& shapes);
    std::shared_ptr<PreparedPlan> make(const std::vector<Shape>& shapes);
    void lookAhead(const std::vector<Shape>& shapes);

    const Function& function_;
    DerivedConstants& constants_;
    std::vector<Kind> kinds_; ///< of the inputs

    std::mutex mutex_;                               ///< of all below
    std::list<std::shared_ptr<PreparedPlan>> plans_; ///< the last used first
    std::vector<Shape> last_;                        ///< asked for
    std::vector<Shape> expected_;                    ///< to follow, if inputs grow as they did last
    std::shared_future<void> ahead_;                 ///< waits for the thread that it stands for
};

} // namespace platform::network
