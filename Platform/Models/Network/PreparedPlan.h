#pragma once

#include "Platform/Models/Network/Plan.h"

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace platform::network {

/// A plan with what its predictions leave for each other: memory to work in, and results that later ones can
/// reuse. Safe to use from any thread.
class PreparedPlan {
public:
    PreparedPlan(std::vector<Shape> shapes, Plan plan) : shapes_(std::move(shapes)), plan_(std::move(plan)) {}

    const std::vector<Shape>& shapes() const { return shapes_; } ///< of the inputs
    const Plan& plan() const { return plan_; }

    /// A workspace for the time of one prediction.
    struct Loan {
        explicit Loan(PreparedPlan& from);
        ~Loan();
        Loan(const Loan&) = delete;
        Loan& operator=(const Loan&) = delete;

        PreparedPlan& owner;
        std::unique_ptr<Plan::Workspace> workspace;
    };

    /// What the plan works out from inputs with these fingerprints alone.
    struct Reusable {
        std::vector<std::uint64_t> fingerprints;
        Tensor results;
        bool isFilled = false;
    };
    /// Filled if some recent prediction had these inputs; otherwise to be filled by a run, and kept.
    Reusable reusableFor(const std::vector<std::uint64_t>& fingerprints);
    void keep(Reusable reusable);

    /// Gives back all memory that no prediction is using.
    void releaseIdle();

private:
    const std::vector<Shape> shapes_;
    const Plan plan_;
    std::mutex mutex_;
    std::vector<std::unique_ptr<Plan::Workspace>> idle_;
    std::size_t workspaces_ = 0;      ///< the idle ones and those at work
    std::uint64_t refusedBefore_ = 0; ///< `refusedAllocations` when the last prediction ended
    std::list<Reusable> kept_;        ///< the last used first
};

} // namespace platform::network
