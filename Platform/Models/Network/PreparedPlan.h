#pragma once

#include "Platform/Models/Network/Plan.h"

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace platform::network {

/// A plan, and the memory that each prediction leaves for the next ones: workspaces and cached results.
/// Thread-safe.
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

    /// The results of operations that later predictions can skip if some inputs are the same.
    struct CachedResults {
        std::vector<std::uint64_t> fingerprints; ///< the hashes of `Plan::inputsOfCachedResults`
        std::shared_ptr<void> memory;
        bool isFilled = false; ///< if not, a run has yet to write the results to the memory
    };
    /// Returns the results of a recent prediction with these inputs. If there was none, returns memory for
    /// the run to fill, which is then passed to `keep`.
    CachedResults cachedResultsFor(const std::vector<std::uint64_t>& fingerprints);
    void keep(CachedResults results);

    /// Frees all memory that no prediction is using.
    void releaseIdleMemory();

private:
    const std::vector<Shape> shapes_;
    const Plan plan_;
    std::mutex mutex_;
    std::vector<std::unique_ptr<Plan::Workspace>> idleWorkspaces_;
    std::size_t workspaceCount_ = 0; ///< number of workspaces, idle or in use
    /// `failedAllocations()` when the last prediction ended. If it returns more now, memory is short.
    std::uint64_t failedAllocationsBefore_ = 0;
    std::list<CachedResults> cachedResults_; ///< most recently used first
};

} // namespace platform::network
