#pragma once

#include "Platform/Models/Network/Plan.h"

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace platform::network {

/// A plan and the memory that its predictions pass on to each other: workspaces, and results that later ones
/// can reuse. Thread-safe.
class PreparedPlan {
public:
    PreparedPlan(std::vector<Shape> shapes, Plan plan) : shapes_(std::move(shapes)), plan_(std::move(plan)) {}

    const std::vector<Shape>& shapes() const { return shapes_; } ///< the shapes of the inputs
    const Plan& plan() const { return plan_; }

    /// A workspace that is borrowed for one prediction. The destructor returns it.
    struct Loan {
        explicit Loan(PreparedPlan& from);
        ~Loan();
        Loan(const Loan&) = delete;
        Loan& operator=(const Loan&) = delete;

        PreparedPlan& owner;
        std::unique_ptr<Plan::Workspace> workspace;
    };

    /// Results that depend only on certain inputs. `fingerprints` are the hashes of these inputs. If
    /// `isFilled` isn't set, a run has yet to compute the results.
    struct Reusable {
        std::vector<std::uint64_t> fingerprints;
        Tensor results;
        bool isFilled = false;
    };
    /// Returns the results of a recent prediction with these inputs. If there was none, returns memory for
    /// the run to fill, which is then passed to `keep`.
    Reusable reusableFor(const std::vector<std::uint64_t>& fingerprints);
    void keep(Reusable reusable);

    /// Frees all memory that no prediction is using.
    void releaseIdleMemory();

private:
    const std::vector<Shape> shapes_;
    const Plan plan_;
    std::mutex mutex_;
    std::vector<std::unique_ptr<Plan::Workspace>> idle_;
    std::size_t workspaceCount_ = 0;            ///< number of workspaces, idle or in use
    std::uint64_t failedAllocationsBefore_ = 0; ///< `failedAllocations` when the last prediction ended
    std::list<Reusable> kept_;                  ///< most recently used first
};

} // namespace platform::network
