#include "Platform/Models/Network/PlansByShape.h"

#include "Platform/Models/Network/Evaluation.h"

#include <algorithm>
#include <chrono>
#include <set>
#include <system_error>
#include <utility>

namespace platform::network {
namespace {

constexpr std::size_t maxPlans = 8; // per function; few callers alternate between more shapes

/// Returns the next shapes if inputs keep growing: a size that went from 10 to 12 becomes 14. Returns nothing
/// if a size shrinks, because the next one may be too small for the model.
std::vector<Shape> extrapolated(const std::vector<Shape>& before, const std::vector<Shape>& now) {
    std::vector<Shape> next = now;
    for (std::size_t i = 0; i < next.size() && i < before.size(); ++i)
        for (std::size_t j = 0; j < next[i].size() && j < before[i].size(); ++j) {
            if (now[i][j] < before[i][j]) return {};
            next[i][j] += now[i][j] - before[i][j];
        }
    return next;
}

/// The plans of all models, so that `releaseIdleMemory` finds them.
struct Registry {
    std::mutex mutex;
    std::set<PlansByShape*> plans;
};

// Never destroyed, because models may still be destroyed while the process exits.
Registry& registry() {
    static auto& shared = *new Registry;
    return shared;
}

} // namespace

PlansByShape::PlansByShape(const Function& function, DerivedConstants& constants)
    : function_(function), constants_(constants) {
    for (const ValueIndex index : function.body.parameters)
        if (const ValueType& type = function.values[index].type; !type.isState)
            kinds_.push_back(type.isReadAsHalf ? Kind::half : kindOf(type.element));
    const std::lock_guard lock(registry().mutex);
    registry().plans.insert(this);
}

PlansByShape::~PlansByShape() {
    const std::lock_guard lock(registry().mutex);
    registry().plans.erase(this);
}

void PlansByShape::releaseIdleMemory() {
    const std::lock_guard lock(registry().mutex);
    for (PlansByShape* each : registry().plans) {
        const std::lock_guard ownLock(each->mutex_);
        for (const auto& plan : each->plans_) plan->releaseIdleMemory();
    }
}

std::shared_ptr<PreparedPlan> PlansByShape::get(const std::vector<Shape>& shapes) {
    auto plan = existing(shapes);
    if (!plan) {
        std::shared_future<void> planning;
        {
            const std::lock_guard lock(mutex_);
            if (shapes == expectedShapes_) planning = planningAhead_; // may be making this plan
        }
        if (planning.valid()) {
            planning.wait();
            plan = existing(shapes);
        }
    }
    if (!plan) plan = make(shapes);
    planAhead(shapes); // for the next request, if its shapes can be foreseen
    return plan;
}

std::shared_ptr<PreparedPlan> PlansByShape::existing(const std::vector<Shape>& shapes) {
    const std::lock_guard lock(mutex_);
    const auto found =
        std::ranges::find_if(plans_, [&](const auto& candidate) { return candidate->shapes() == shapes; });
    if (found == plans_.end()) return nullptr;
    plans_.splice(plans_.begin(), plans_, found);
    return plans_.front();
}

std::shared_ptr<PreparedPlan> PlansByShape::make(const std::vector<Shape>& shapes) {
    // The plan is made without holding the lock, so that other threads can use the existing plans meanwhile.
    std::vector<TensorType> types;
    for (std::size_t i = 0; i < shapes.size(); ++i) types.push_back({kinds_[i], shapes[i]});
    auto made = std::make_shared<PreparedPlan>(shapes, Plan::make(function_, types, constants_));
    // Another thread may have made the same plan meanwhile. If it stores its plan right after this check,
    // there are two, which only wastes some memory.
    if (auto other = existing(shapes)) return other;
    const std::lock_guard lock(mutex_);
    // Other shapes may never come back, so free their memory before the new plan needs its own.
    for (const auto& other : plans_) other->releaseIdleMemory();
    plans_.push_front(std::move(made));
    if (plans_.size() > maxPlans) plans_.pop_back();
    return plans_.front();
}

void PlansByShape::planAhead(const std::vector<Shape>& shapes) {
    const std::lock_guard lock(mutex_);
    if (shapes == lastShapes_) return;
    const bool isAsExpected = shapes == expectedShapes_;
    expectedShapes_ = extrapolated(lastShapes_, shapes);
    lastShapes_ = shapes;
    // Plans ahead only if the last expectation came true, and never two plans at a time.
    constexpr std::chrono::seconds noWait{0};
    const bool isPlanning =
        planningAhead_.valid() && planningAhead_.wait_for(noWait) != std::future_status::ready;
    if (!isAsExpected || isPlanning) return;
    try {
        // Errors in the background are ignored. If these shapes are really requested, `get` throws the error.
        planningAhead_ = std::async(std::launch::async, [this, next = expectedShapes_] {
            if (!existing(next)) make(next);
        });
    } catch (const std::system_error&) {
        // The system refused another thread, so the plan is made when it is needed.
    }
}

} // namespace platform::network
