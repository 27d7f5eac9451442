#pragma once

#include "Platform/Models/Network/Evaluation.h"
#include "Platform/Models/Network/Reuse.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace platform::network {

/// Whether the operation reads or writes a state. There are no kernels for these operations: the plan does
/// their work.
bool isStateOperation(const Operation& operation);

/// A function that is ready to run on inputs of certain shapes. Nearly every operation has its kernel.
/// Intermediate values have their places in one block of memory, the arena. Values that aren't needed at the
/// same time share space.
///
/// Callers often repeat some inputs: a text decoder, for example, gets the same recording for every token.
/// Operations that depend only on such inputs come first, and their results go to separate memory. Later runs
/// with the same inputs can then skip them and use these reusable results.
///
/// A plan is immutable, so threads can share it. Each run needs a `Workspace` that no other run is using.
class Plan {
public:
    /// Plans a function. `inputs` are the types of its parameters that aren't states, in order. `function`
    /// and `constants` must outlive the plan.
    static Plan make(const Function& function, const std::vector<TensorType>& inputs,
                     DerivedConstants& constants);

    /// The parameters of a block, such as the body of a loop. Their elements are in memory outside the plan.
    struct BlockParameters {
        std::vector<TensorType> types;
        std::vector<std::optional<Tensor>> elements; ///< one per parameter; empty if runs may change it
        std::size_t replaced = 0; ///< number of leading parameters that each run replaces by its results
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
        /// The memory that an input must be copied to before a run, unless it is read in place.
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
    /// Makes a workspace in the caller's memory, which must have `arenaBytes` and outlive it.
    std::unique_ptr<Workspace> makeWorkspace(void* arena) const;

    /// The indices of the inputs that the reusable results depend on; empty if nothing can be reused.
    const std::vector<std::size_t>& reusedInputs() const { return reusedInputs_; }
    /// Allocates memory for the reusable results.
    Tensor makeReusable() const;
    /// Whether a run reads this input even if it is given the reusable results.
    bool isAlwaysRead(std::size_t input) const { return isAlwaysRead_[input]; }

    /// Runs the function. `outside` points to its states in order, followed by the inputs that are read in
    /// place. If `isFilled` is set, `reusable` already holds the reusable results; otherwise the run writes
    /// them there.
    void run(Workspace& workspace, const std::vector<void*>& outside, const Tensor& reusable,
             bool isFilled) const;
    /// Runs a block. Afterwards, its first parameters are overwritten with its results, as many as
    /// `BlockParameters::replaced` says.
    void runBlock(Workspace& workspace, const std::vector<void*>& parameters) const;
    Tensor blockResult(const Workspace& workspace, std::size_t index) const {
        return tensorOf(workspace, function_.body.results[index]);
    }
    /// Updates the states, which completes a run. Read the outputs before, because they may be in a state's
    /// memory.
    void updateStates(Workspace& workspace) const;

private:
    class Builder;
    class RunValues;
    Plan(const Function& function, DerivedConstants& constants)
        : function_(function), constants_(constants) {}

    /// Where the elements of a value are: in one of the workspace's regions of memory, `offset` bytes from
    /// its start.
    struct Place {
        std::size_t region = 0;
        std::int64_t offset = 0;
    };
    static constexpr std::size_t constantRegion = 0; ///< starts at address 0, so offsets are addresses
    static constexpr std::size_t arenaRegion = 1;
    static constexpr std::size_t reusableRegion = 2;
    static constexpr std::size_t firstOutsideRegion = 3; ///< states and inputs outside the plan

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
        /// Set instead of `kernel` if the operation needs what only a run knows. Each run then prepares it.
        const Operation* dynamicOperation = nullptr;
    };
    /// A value that becomes the new contents of a state.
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
    std::size_t arenaBytes_ = 64; ///< at least one cache line, so that the arena is never empty
    std::size_t outsideCount_ = 0;
    std::size_t maxOperands_ = 0;
    std::size_t maxResults_ = 0;
};

} // namespace platform::network
