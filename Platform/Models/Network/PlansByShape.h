#pragma once

#include "Platform/Models/Network/PreparedPlan.h"

#include <future>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace platform::network {

/// Keeps the plans of one function of a model. A plan is the function, prepared for inputs of certain shapes.
/// There is one for each of the most recently used shapes. Thread-safe.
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

    /// Returns the plan for these input shapes, and makes it if necessary. Throws `MLModelError` if it can't.
    std::shared_ptr<PreparedPlan> get(const std::vector<Shape>& shapes);
    /// Frees the memory that plans keep for their next predictions, for all functions of all models.
    static void releaseIdleMemory();

private:
    std::shared_ptr<PreparedPlan> existing(const std::vector<Shape>& shapes);
    std::shared_ptr<PreparedPlan> make(const std::vector<Shape>& shapes);
    void planAhead(const std::vector<Shape>& shapes);

    const Function& function_;
    DerivedConstants& constants_;
    std::vector<Kind> kinds_; ///< the element kinds of the inputs

    std::mutex mutex_;                               ///< guards everything below
    std::list<std::shared_ptr<PreparedPlan>> plans_; ///< most recently used first
    std::vector<Shape> lastShapes_;                  ///< of the last request
    std::vector<Shape> expectedShapes_;              ///< of the next request, if inputs grow steadily
    /// Makes the plan for the expected shapes in the background. The destructor waits until that is done.
    std::shared_future<void> planningAhead_;
};

} // namespace platform::network
