#include "Platform/Models/Network/PreparedPlan.h"

#include "Platform/Models/Memory.h"

#include <utility>

namespace platform::network {

PreparedPlan::Loan::Loan(PreparedPlan& from) : owner(from) {
    {
        const std::lock_guard lock(owner.mutex_);
        if (owner.idle_.empty()) {
            ++owner.workspaceCount_;
        } else {
            workspace = std::move(owner.idle_.back());
            owner.idle_.pop_back();
        }
    }
    if (!workspace) workspace = owner.plan_.makeWorkspace();
}

PreparedPlan::Loan::~Loan() {
    const std::uint64_t failures = failedAllocations();
    {
        const std::lock_guard lock(owner.mutex_);
        owner.idle_.push_back(std::move(workspace));
        if (std::exchange(owner.failedAllocationsBefore_, failures) == failures) return;
    }
    owner.releaseIdleMemory(); // an allocation has failed meanwhile, so memory is short
}

PreparedPlan::Reusable PreparedPlan::reusableFor(const std::vector<std::uint64_t>& fingerprints) {
    if (fingerprints.empty()) return {};
    const std::lock_guard lock(mutex_);
    for (auto known = kept_.begin(); known != kept_.end(); ++known) {
        if (known->fingerprints != fingerprints) continue;
        kept_.splice(kept_.begin(), kept_, known);
        return *known;
    }
    // Keeps the results of as many predictions as run at the same time, because each may have its own
    // recording.
    Reusable oldest;
    if (kept_.size() >= workspaceCount_) {
        oldest = std::move(kept_.back());
        kept_.pop_back();
    }
    // Reuses the memory of the oldest results, unless a prediction is still reading them.
    const bool isFree = oldest.results.memory.use_count() == 1;
    return {fingerprints, isFree ? oldest.results : plan_.makeReusable(), false};
}

void PreparedPlan::keep(Reusable reusable) {
    if (reusable.fingerprints.empty()) return;
    reusable.isFilled = true;
    const std::lock_guard lock(mutex_);
    kept_.push_front(std::move(reusable));
    if (kept_.size() > workspaceCount_) kept_.pop_back();
}

void PreparedPlan::releaseIdleMemory() {
    const std::lock_guard lock(mutex_);
    workspaceCount_ -= idle_.size();
    idle_.clear();
    kept_.clear();
}

} // namespace platform::network
