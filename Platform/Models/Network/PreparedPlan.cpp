#include "Platform/Models/Network/PreparedPlan.h"

#include "Platform/Models/Memory.h"

#include <utility>

namespace platform::network {

PreparedPlan::Loan::Loan(PreparedPlan& from) : owner(from) {
    {
        const std::lock_guard lock(owner.mutex_);
        if (owner.idleWorkspaces_.empty()) {
            ++owner.workspaceCount_;
        } else {
            workspace = std::move(owner.idleWorkspaces_.back());
            owner.idleWorkspaces_.pop_back();
        }
    }
    if (!workspace) workspace = owner.plan_.makeWorkspace();
}

PreparedPlan::Loan::~Loan() {
    const std::uint64_t failures = failedAllocations();
    {
        const std::lock_guard lock(owner.mutex_);
        owner.idleWorkspaces_.push_back(std::move(workspace));
        const bool hasFailed = failures != owner.failedAllocationsBefore_;
        owner.failedAllocationsBefore_ = failures;
        if (!hasFailed) return;
    }
    owner.releaseIdleMemory(); // an allocation has failed meanwhile, so memory is short
}

PreparedPlan::CachedResults PreparedPlan::cachedResultsFor(const std::vector<std::uint64_t>& fingerprints) {
    if (fingerprints.empty()) return {};
    const std::lock_guard lock(mutex_);
    for (auto found = cachedResults_.begin(); found != cachedResults_.end(); ++found) {
        if (found->fingerprints != fingerprints) continue;
        cachedResults_.splice(cachedResults_.begin(), cachedResults_, found);
        return *found;
    }
    // Predictions that run at the same time may have different inputs. So there may be as many results as
    // workspaces, before new ones replace the oldest.
    CachedResults oldest;
    if (cachedResults_.size() >= workspaceCount_) {
        oldest = std::move(cachedResults_.back());
        cachedResults_.pop_back();
    }
    const bool isFree = oldest.memory.use_count() == 1; // no prediction is still reading it
    return {.fingerprints = fingerprints, .memory = isFree ? oldest.memory : plan_.allocateCachedResults()};
}

void PreparedPlan::keep(CachedResults results) {
    if (results.fingerprints.empty()) return;
    results.isFilled = true;
    const std::lock_guard lock(mutex_);
    cachedResults_.push_front(std::move(results));
    if (cachedResults_.size() > workspaceCount_) cachedResults_.pop_back();
}

void PreparedPlan::releaseIdleMemory() {
    const std::lock_guard lock(mutex_);
    workspaceCount_ -= idleWorkspaces_.size();
    idleWorkspaces_.clear();
    cachedResults_.clear();
}

} // namespace platform::network
