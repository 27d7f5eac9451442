#pragma once

#include "Platform/Models/Network/PreparedPlan.h"

#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace platform::network {

/// The plans of one function for the most recently used input shapes. Thread-safe.
///
/// A text decoder gets the same text again and again, one token longer each time. Each length needs its own
/// plan, and making it takes a good part of the time of a prediction. So if inputs grow steadily, the next
/// plan is made in the background while the caller is still using the current one.
class PlansByShape {
public:
    /// `function` and `constants` must outlive the object.
    PlansByShape(const Function& function, DerivedConstants& constants);
    ~PlansByShape();
    PlansByShape(const PlansByShape&) = delete;

    /// Returns the plan for these input shapes, and makes it if there is none yet. Throws `MLModelError` if
    /// that is impossible.
    std::shared_ptr<PreparedPlan> get(const std::vector<Shape>& shapes);
    /// Frees the memory that plans keep for their next predictions, for all functions of all models.
    static void releaseIdleMemory();

private:
    std::shared_ptr<PreparedPlan> known(const std::vector<Shape>& shapes);
    std::shared_ptr<PreparedPlan> make(const std::vector<Shape>& shapes);
    void lookAhead(const std::vector<Shape>& shapes);

    const Function& function_;
    DerivedConstants& constants_;
    std::vector<Kind> kinds_; ///< the element kinds of the inputs

    std::mutex mutex_;                               ///< guards everything below
    std::list<std::shared_ptr<PreparedPlan>> plans_; ///< most recently used first
    std::vector<Shape> last_;                        ///< the shapes of the last request
    std::vector<Shape> expected_;                    ///< the next shapes, if inputs keep growing like this
    std::shared_future<void> ahead_; ///< ready when the next plan is made; its destructor waits for that
};

} // namespace platform::network
