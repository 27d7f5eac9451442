#pragma once

#include "Platform/Models/Network/Evaluation.h"
#include "Platform/Models/Network/Reuse.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace platform::network {

/// Whether a plan itself does what the operation asks, without a kernel.
bool isStateOperation(const Operation& operation);

/// One function, laid out for inputs of certain shapes: every operation prepared, every intermediate value
/// given its place in one block of memory, which it shares with values that live at other times.
///
/// What depends only on inputs that callers tend to repeat comes first, and leaves its results in memory of
/// its own, which later runs with the same inputs can be given.
///
/// A plan never changes, so threads share it; each run needs a `Workspace` that no other run uses.
class Plan {
public:
    /// `inputs` are the types of the function's parameters that aren't states, in order. `function` and
    /// `constants` must outlive the plan.
    static Plan make(const Function& function, const std::vector<TensorType>& inputs,
                     DerivedConstants& constants);

    /// What the parameters of an operation's block are. Their elements lie outside the plan.
    struct BlockParameters {
        std::vector<TensorType> types;
        std::vector<std::optional<Tensor>> elements; ///< for each, if they never change
        std::size_t replaced = 0;                    ///< the first so many become the results in every run
    };
    /// The same for a block: its parameters are given to runs like states.
    static Plan makeForBlock(const Function& block, const BlockParameters& parameters,
                             DerivedConstants& constants);
    /// The types of the results; nothing when only a run tells one.
    std::optional<std::vector<TensorType>> resultTypes() const;
    std::size_t arenaBytes() const { return arenaBytes_; }

    class Workspace {
    public:
        /// Where the elements of an input go before a run.
        const Tensor& input(std::size_t index) const { return inputs_[index]; }
        /// An output after a run, until the next one.
        const Tensor& output(std::size_t index) const { return outputs_[index]; }

    private:
        friend class Plan;
        std::shared_ptr<void> arena_;
        std::vector<std::uintptr_t> regions_;
        std::vector<Tensor> late_;
        std::vector<const void*> operandPointers_;
        std::vector<void*> resultPointers_;
        std::vector<Tensor> inputs_;
        std::vector<Tensor> outputs_;
    };
    std::unique_ptr<Workspace> makeWorkspace() const;
    /// In memory of the caller's that outlives it, `arenaBytes` long.
    std::unique_ptr<Workspace> makeWorkspace(void* arena) const;

    /// The inputs that the reusable results depend on; none if there is nothing to reuse.
    const std::vector<std::size_t>& reusedInputs() const { return reusedInputs_; }
    /// Memory for the reusable results.
    Tensor makeReusable() const;
    /// Whether a run that is given the reusable results reads this input all the same.
    bool isReadBesides(std::size_t input) const { return isReadBesides_[input]; }

    /// `outside` are the function's states in order, and then the inputs that are read in place. `reusable`
    /// holds the results for these inputs if `isFilled`, and otherwise after the run.
    void run(Workspace& workspace, const std::vector<void*>& outside, const Tensor& reusable,
             bool isFilled) const;
    /// Runs a block from its parameters. What is replaced is replaced by then.
    void runBlock(Workspace& workspace, const std::vector<void*>& parameters) const;
    Tensor blockResult(const Workspace& workspace, std::size_t index) const {
        return tensorOf(workspace, function_.body.results[index]);
    }
    /// Completes a run, once its outputs have been read: gives the states their new elements.
    void updateStates(Workspace& workspace) const;

private:
    class Builder;
    class RunKnowledge;
    Plan(const Function& function, DerivedConstants& constants)
        : function_(function), constants_(constants) {}

    /// Where elements lie: so many bytes into a region of the workspace.
    struct Place {
        std::size_t region = 0;
        std::int64_t offset = 0;
    };
    static constexpr std::size_t constantRegion = 0; ///< begins at address 0
    static constexpr std::size_t arenaRegion = 1;
    static constexpr std::size_t reusableRegion = 2;
    static constexpr std::size_t firstStateRegion = 3;

    struct PlannedValue {
        bool isPlanned = false; ///< otherwise its elements and type are in the workspace's `late_`
        TensorType type;
        Place place;
    };
    struct Step {
        Kernel kernel;
        std::vector<Place> operands;
        std::vector<Place> results;
        Place scratch;
        const Operation* late = nullptr; ///< prepared in each run, because it asks for what only a run knows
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
    void runLate(const Step& step, Workspace& workspace) const;

    const Function& function_;
    DerivedConstants& constants_;
    std::vector<PlannedValue> values_;
    std::vector<std::shared_ptr<const void>> keptAlive_; ///< constants that steps read
    std::vector<Step> steps_;
    std::vector<StateUpdate> stateUpdates_;
    std::vector<ValueIndex> inputs_;
    std::vector<std::size_t> reusedInputs_;
    std::vector<bool> isReadBesides_;
    std::size_t reusableSteps_ = 0; ///< the first so many
    std::size_t reusableBytes_ = 0;
    std::size_t arenaBytes_ = 64;
    std::size_t stateCount_ = 0;
    std::size_t mostOperands_ = 0;
    std::size_t mostResults_ = 0;
};

} // namespace platform::network
