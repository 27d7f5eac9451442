#pragma once

#include "Platform/Models/Network/Evaluation.h"
#include "Platform/Models/Network/Reuse.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace platform::network {

/// Whether the operation reads or writes a state. It has no kernel: the plan does its work.
bool isStateOperation(const Operation& operation);

/// A function of a model, ready to run on inputs of certain shapes. Nearly every operation has its kernel.
/// Intermediate values are in one block of memory, the arena, where values that are needed at different times
/// share space.
///
/// Some inputs are often the same in several runs: a text decoder, for example, gets the same recording for
/// every token. Operations that depend only on such inputs come first, and their results are cached in
/// separate memory. Later runs with the same recording get these results and skip the operations.
///
/// A plan is immutable, so threads can share it. Each run needs a `Workspace` that no other run is using.
class Plan {
public:
    /// Plans a function. `inputs` are the types of its parameters that aren't states, in order. `function`
    /// and `constants` must outlive the plan.
    static Plan make(const Function& function, const std::vector<TensorType>& inputs,
                     DerivedConstants& constants);

    /// The parameters of a block, such as the body of a loop.
    struct BlockParameters {
        std::vector<TensorType> types;
        /// For each parameter its elements if they are the same in every run, otherwise nothing.
        std::vector<std::optional<Tensor>> constants;
        /// How many parameters, from the first one on, are replaced by results. This is for loops: each run
        /// of the block writes its results over its parameters, and the next run starts with them.
        std::size_t overwrittenCount = 0;
    };
    /// Plans a block. Pointers to its parameters are passed to each run.
    static Plan makeForBlock(const Function& block, const BlockParameters& parameters,
                             DerivedConstants& constants);
    /// The types of the results; empty if one of them is known only during a run.
    std::optional<std::vector<TensorType>> resultTypes() const;
    std::size_t arenaBytes() const { return arenaBytes_; }

    /// The memory of a run.
    class Workspace {
    public:
        /// The memory that an input must be copied to before a run. But an input of `Kind::half` is read in
        /// place, from the caller's memory.
        const Tensor& input(std::size_t index) const { return inputs_[index]; }
        /// An output of the last run, valid until the next one.
        const Tensor& output(std::size_t index) const { return outputs_[index]; }

    private:
        friend class Plan;
        std::shared_ptr<void> arena_;
        std::vector<std::uintptr_t> regions_; ///< the address of each region, see `Place`
        std::vector<Tensor> dynamicValues_;   ///< one per value; only set if the plan doesn't know its type
        std::vector<const void*> operandPointers_;
        std::vector<void*> resultPointers_;
        std::vector<Tensor> inputs_;
        std::vector<Tensor> outputs_;
    };
    std::unique_ptr<Workspace> makeWorkspace() const;
    /// Makes a workspace in the caller's memory, which must have `arenaBytes` and outlive it.
    std::unique_ptr<Workspace> makeWorkspace(void* arena) const;

    /// The indices of the inputs that the cached results depend on; empty if no operation can be skipped.
    const std::vector<std::size_t>& inputsOfCachedResults() const { return inputsOfCachedResults_; }
    std::shared_ptr<void> allocateCachedResults() const;
    /// Whether a run reads this input even if it gets the cached results.
    bool isAlwaysRead(std::size_t input) const { return isAlwaysRead_[input]; }

    /// Runs the function. `callerMemory` points to its states in order, followed by the inputs that are read
    /// in place. `cachedResults` is memory from `allocateCachedResults`, for the results of the operations
    /// that depend only on `inputsOfCachedResults`. If `isFilled` is set, an earlier run with the same inputs
    /// has written these results, and this run skips the operations. Otherwise, this run writes them.
    void run(Workspace& workspace, const std::vector<void*>& callerMemory, void* cachedResults,
             bool isFilled) const;
    /// Runs a block. In a loop, its results then replace its parameters, see
    /// `BlockParameters::overwrittenCount`.
    void runBlock(Workspace& workspace, const std::vector<void*>& parameters) const;
    Tensor blockResult(const Workspace& workspace, std::size_t index) const {
        return tensorOf(workspace, function_.body.results[index]);
    }
    /// Updates the states, which completes a run. Read the outputs before: they may be in a state's memory.
    void updateStates(Workspace& workspace) const;

private:
    class Builder;
    class RunValues;
    Plan(const Function& function, DerivedConstants& constants)
        : function_(function), constants_(constants) {}

    /// Where the elements of a value are: `offset` bytes from the start of one of the workspace's regions.
    struct Place {
        std::size_t region = 0;
        std::int64_t offset = 0;
    };
    /// Constants can be anywhere in memory, so this region begins at address 0, and offsets are addresses.
    static constexpr std::size_t constantRegion = 0;
    static constexpr std::size_t arenaRegion = 1;
    static constexpr std::size_t cachedResultsRegion = 2;
    static constexpr std::size_t firstCallerRegion = 3; ///< one region for each pointer passed to a run

    struct PlannedValue {
        /// Whether type and place are known before a run. If not, a run finds them out, see `dynamicValues_`.
        bool isPlanned = false;
        TensorType type;
        Place place;
    };
    struct Step {
        Kernel kernel;
        std::vector<Place> operands;
        std::vector<Place> results;
        Place scratch;
        /// Set instead of `kernel` if the operation needs what only a run knows. Each run then prepares it.
        const Operation* dynamicOperation = nullptr;
    };
    /// A value that becomes the new contents of a state.
    struct StateUpdate {
        std::size_t stateRegion = 0;
        ValueIndex newValue = 0;
    };

    static void* addressOf(const Workspace& workspace, const Place& place) {
        return reinterpret_cast<void*>(workspace.regions_[place.region] +
                                       static_cast<std::uintptr_t>(place.offset));
    }
    Tensor tensorOf(const Workspace& workspace, ValueIndex value) const;
    void runSteps(Workspace& workspace, const std::vector<void*>& callerMemory, std::size_t firstStep) const;
    void runDynamic(const Step& step, Workspace& workspace) const;

    const Function& function_;
    DerivedConstants& constants_;
    std::vector<PlannedValue> values_;
    std::vector<std::shared_ptr<const void>> keptAlive_; ///< constants that steps read
    std::vector<Step> steps_;
    std::vector<StateUpdate> stateUpdates_;
    std::vector<ValueIndex> inputs_;
    std::vector<std::size_t> inputsOfCachedResults_;
    std::vector<bool> isAlwaysRead_;     ///< whether each input is read even by runs with cached results
    std::size_t skippableStepCount_ = 0; ///< how many of the first steps compute the cached results
    std::size_t cachedResultsBytes_ = 0;
    std::size_t arenaBytes_ = 64;       ///< at least one cache line, so that the arena is never empty
    std::size_t callerRegionCount_ = 0; ///< how many pointers are passed to each run
    std::size_t maxOperands_ = 0;
    std::size_t maxResults_ = 0;
};

} // namespace platform::network
