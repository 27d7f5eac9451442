#pragma once

#include "Platform/Models/Network/Evaluation.h"
#include "Platform/Models/Network/Reuse.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace platform::network {

/// Whether the operation reads or writes a state. The plan does that itself, without a kernel.
bool isStateOperation(const Operation& operation);

/// A function prepared for inputs of certain shapes: every operation has its kernel, and every intermediate
/// value has its place in one block of memory. Values that aren't needed at the same time share space.
///
/// The operations that depend only on inputs that callers tend to repeat come first. Their results go to
/// separate memory, which can be passed to later runs with the same inputs.
///
/// A plan is immutable, so threads can share it. Each run needs a `Workspace` that no other run is using.
class Plan {
public:
    /// `inputs` are the types of the function's parameters that aren't states, in order. `function` and
    /// `constants` must outlive the plan.
    static Plan make(const Function& function, const std::vector<TensorType>& inputs,
                     DerivedConstants& constants);

    /// The parameters of an operation's block. Their elements are in memory outside the plan.
    struct BlockParameters {
        std::vector<TensorType> types;
        std::vector<std::optional<Tensor>> elements; ///< for each, if they never change
        std::size_t replaced = 0; ///< number of leading parameters that each run replaces by its results
    };
    /// The same for a block, whose parameters are passed to runs like states.
    static Plan makeForBlock(const Function& block, const BlockParameters& parameters,
                             DerivedConstants& constants);
    /// The types of the results; empty if one of them is known only during a run.
    std::optional<std::vector<TensorType>> resultTypes() const;
    std::size_t arenaBytes() const { return arenaBytes_; }

    class Workspace {
    public:
        /// The memory that an input must be copied to before a run.
        const Tensor& input(std::size_t index) const { return inputs_[index]; }
        /// An output of the last run, valid until the next one.
        const Tensor& output(std::size_t index) const { return outputs_[index]; }

    private:
        friend class Plan;
        std::shared_ptr<void> arena_;
        std::vector<std::uintptr_t> regions_;
        std::vector<Tensor> dynamicValues_;
        std::vector<const void*> operandPointers_;
        std::vector<void*> resultPointers_;
        std::vector<Tensor> inputs_;
        std::vector<Tensor> outputs_;
    };
    std::unique_ptr<Workspace> makeWorkspace() const;
    /// Works in the caller's memory, which must have `arenaBytes` and outlive the workspace.
    std::unique_ptr<Workspace> makeWorkspace(void* arena) const;

    /// The indices of the inputs that the reusable results depend on; empty if nothing can be reused.
    const std::vector<std::size_t>& reusedInputs() const { return reusedInputs_; }
    /// Allocates memory for the reusable results.
    Tensor makeReusable() const;
    /// Whether a run reads this input even if it is given the reusable results.
    bool isAlwaysRead(std::size_t input) const { return isAlwaysRead_[input]; }

    /// `outside` points to the function's states in order, followed by the inputs that are read in place.
    /// `reusable` holds the reusable results: before the run if `isFilled`, otherwise after it.
    void run(Workspace& workspace, const std::vector<void*>& outside, const Tensor& reusable,
             bool isFilled) const;
    /// Runs a block and replaces its parameters by the results, as `BlockParameters::replaced` says.
    void runBlock(Workspace& workspace, const std::vector<void*>& parameters) const;
    Tensor blockResult(const Workspace& workspace, std::size_t index) const {
        return tensorOf(workspace, function_.body.results[index]);
    }
    /// Completes a run by updating the states. Call it after reading the outputs.
    void updateStates(Workspace& workspace) const;

private:
    class Builder;
    class RunValues;
    Plan(const Function& function, DerivedConstants& constants)
        : function_(function), constants_(constants) {}

    /// The place of elements: an offset in bytes from the start of a region of the workspace.
    struct Place {
        std::size_t region = 0;
        std::int64_t offset = 0;
    };
    static constexpr std::size_t constantRegion = 0; ///< starts at address 0, so offsets are addresses
    static constexpr std::size_t arenaRegion = 1;
    static constexpr std::size_t reusableRegion = 2;
    static constexpr std::size_t firstStateRegion = 3;

    struct PlannedValue {
        bool isPlanned = false; ///< if not, the workspace's `dynamicValues_` has its elements and type
        TensorType type;
        Place place;
    };
    struct Step {
        Kernel kernel;
        std::vector<Place> operands;
        std::vector<Place> results;
        Place scratch;
        /// Prepared in each run, because it needs what only a run knows.
        const Operation* dynamicOperation = nullptr;
    };
    struct StateUpdate {
        std::size_t state = 0;
        ValueIndex value = 0;
    };

    static void* addressOf(const Workspace& workspace, const Place& place) {
        return reinterpret_cast<void*>(workspace.regions_[place.region] +
                                       static_cast<std::uintptr_t>(place.offset));
    }
    Tensor tensorOf(const Workspace& workspace, ValueIndex value) const;
    void runSteps(Workspace& workspace, const std::vector<void*>& states, std::size_t first) const;
    void runDynamic(const Step& step, Workspace& workspace) const;

    const Function& function_;
    DerivedConstants& constants_;
    std::vector<PlannedValue> values_;
    std::vector<std::shared_ptr<const void>> keptAlive_; ///< constants that steps read
    std::vector<Step> steps_;
    std::vector<StateUpdate> stateUpdates_;
    std::vector<ValueIndex> inputs_;
    std::vector<std::size_t> reusedInputs_;
    std::vector<bool> isAlwaysRead_;
    std::size_t reusableSteps_ = 0; ///< how many of the first steps make the reusable results
    std::size_t reusableBytes_ = 0;
    std::size_t arenaBytes_ = 64;
    std::size_t stateCount_ = 0;
    std::size_t maxOperands_ = 0;
    std::size_t maxResults_ = 0;
};

} // namespace platform::network
