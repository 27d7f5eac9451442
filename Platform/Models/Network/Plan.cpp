#include "Platform/Models/Network/Plan.h"

#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/MLModelError.h"

#include <cstring>

namespace platform::network {
namespace {

Tensor copyOf(const Tensor& tensor) {
    Tensor copy(tensor.type);
    std::memcpy(copy.memory.get(), tensor.memory.get(), static_cast<std::size_t>(tensor.type.bytes()));
    return copy;
}

} // namespace

/// The values during a run, for operations that could not be prepared before.
class Plan::RunValues : public KnownValues {
public:
    RunValues(const Plan& plan, const Workspace& workspace)
        : KnownValues(plan.constants_), plan_(plan), workspace_(workspace) {}

    const Value& value(ValueIndex index) const override { return plan_.function_.values[index]; }
    const TensorType* type(ValueIndex index) const override {
        if (plan_.values_[index].isPlanned) return &plan_.values_[index].type;
        return workspace_.dynamicValues_[index].memory ? &workspace_.dynamicValues_[index].type : nullptr;
    }
    std::optional<Tensor> elements(ValueIndex index) const override {
        const Tensor tensor = plan_.tensorOf(workspace_, index);
        return tensor.memory ? std::optional(tensor) : std::nullopt;
    }

private:
    const Plan& plan_;
    const Workspace& workspace_;
};

std::unique_ptr<Plan::Workspace> Plan::makeWorkspace() const {
    std::shared_ptr<void> arena = allocateForRun(arenaBytes_);
    auto workspace = makeWorkspace(arena.get());
    workspace->arena_ = std::move(arena);
    return workspace;
}

std::unique_ptr<Plan::Workspace> Plan::makeWorkspace(void* arena) const {
    auto workspace = std::make_unique<Workspace>();
    // The last regions are memory of the caller, who passes their addresses to each run.
    workspace->regions_.assign(firstCallerRegion + callerRegionCount_, 0);
    workspace->regions_[arenaRegion] = reinterpret_cast<std::uintptr_t>(arena);
    workspace->dynamicValues_.resize(values_.size());
    workspace->operandPointers_.resize(maxOperands_);
    workspace->resultPointers_.resize(maxResults_);
    for (const ValueIndex input : inputs_) workspace->inputs_.push_back(tensorOf(*workspace, input));
    workspace->outputs_.resize(function_.body.results.size());
    return workspace;
}

Tensor Plan::tensorOf(const Workspace& workspace, ValueIndex index) const {
    const PlannedValue& value = values_[index];
    if (!value.isPlanned) return workspace.dynamicValues_[index];
    Tensor tensor;
    tensor.type = value.type;
    tensor.memory = {std::shared_ptr<void>(), addressOf(workspace, value.place)}; // doesn't own it
    return tensor;
}

std::shared_ptr<void> Plan::allocateCachedResults() const { return allocateForRun(cachedResultsBytes_); }

void Plan::run(Workspace& workspace, const std::vector<void*>& callerMemory, void* cachedResults,
               bool isFilled) const {
    workspace.regions_[cachedResultsRegion] = reinterpret_cast<std::uintptr_t>(cachedResults);
    const SingleThreaded oneDnnGuard; // the kernels distribute the work themselves
    runSteps(workspace, callerMemory, isFilled ? skippableStepCount_ : 0);
    for (std::size_t i = 0; i < workspace.outputs_.size(); ++i)
        workspace.outputs_[i] = tensorOf(workspace, function_.body.results[i]);
}

void Plan::runBlock(Workspace& workspace, const std::vector<void*>& parameters) const {
    runSteps(workspace, parameters, 0);
    if (!stateUpdates_.empty()) updateStates(workspace);
}

void Plan::runSteps(Workspace& workspace, const std::vector<void*>& callerMemory,
                    std::size_t firstStep) const {
    for (std::size_t i = 0; i < callerRegionCount_; ++i)
        workspace.regions_[firstCallerRegion + i] = reinterpret_cast<std::uintptr_t>(callerMemory.at(i));
    const void** operands = workspace.operandPointers_.data();
    void** results = workspace.resultPointers_.data();
    for (std::size_t number = firstStep; number < steps_.size(); ++number) {
        const Step& step = steps_[number];
        if (step.dynamicOperation) {
            runDynamic(step, workspace);
            continue;
        }
        for (std::size_t i = 0; i < step.operands.size(); ++i)
            operands[i] = addressOf(workspace, step.operands[i]);
        for (std::size_t i = 0; i < step.results.size(); ++i)
            results[i] = addressOf(workspace, step.results[i]);
        step.kernel.run({operands, results, addressOf(workspace, step.scratch)});
    }
}

std::optional<std::vector<TensorType>> Plan::resultTypes() const {
    std::vector<TensorType> types;
    for (const ValueIndex result : function_.body.results) {
        if (!values_[result].isPlanned) return std::nullopt;
        types.push_back(values_[result].type);
    }
    return types;
}

void Plan::updateStates(Workspace& workspace) const {
    std::vector<Tensor> newValues;
    for (const StateUpdate& update : stateUpdates_) {
        const Tensor tensor = tensorOf(workspace, update.newValue);
        // States are in the caller's regions. A value in another state's region would be lost if the other
        // state were updated first.
        const PlannedValue& value = values_[update.newValue];
        const bool isInOtherState = value.isPlanned && value.place.region >= firstCallerRegion &&
                                    value.place.region != update.stateRegion;
        newValues.push_back(isInOtherState ? copyOf(tensor) : tensor);
    }
    for (std::size_t i = 0; i < newValues.size(); ++i) {
        void* state = addressOf(workspace, {stateUpdates_[i].stateRegion, 0});
        if (newValues[i].memory.get() != state)
            std::memcpy(state, newValues[i].memory.get(),
                        static_cast<std::size_t>(newValues[i].type.bytes()));
    }
}

/// Prepares and runs an operation that needs values which are known only now.
void Plan::runDynamic(const Step& step, Workspace& workspace) const {
    const RunValues knownValues(*this, workspace);
    std::vector<Tensor> results;
    try {
        results = evaluate(*step.dynamicOperation, knownValues);
    } catch (const NotYetKnown&) {
        throw MLModelError(MLModelError::Reason::damaged,
                           "Operation \"" + step.dynamicOperation->name +
                               "\" depends on a value that is never computed.");
    }
    for (std::size_t i = 0; i < step.dynamicOperation->results.size(); ++i) {
        const ValueIndex index = step.dynamicOperation->results[i];
        const PlannedValue& value = values_[index];
        if (!value.isPlanned) {
            // A result that doesn't own its memory (`use_count()` is 0) is part of the workspace. It needs a
            // copy, because later steps reuse that memory.
            workspace.dynamicValues_[index] =
                results[i].memory.use_count() == 0 ? copyOf(results[i]) : std::move(results[i]);
            continue;
        }
        if (results[i].type.kind != value.type.kind || results[i].type.count() != value.type.count())
            throw MLModelError(MLModelError::Reason::damaged,
                               "Operation \"" + step.dynamicOperation->name +
                                   "\" returned a different shape than the model declares.");
        std::memmove(addressOf(workspace, value.place), results[i].memory.get(),
                     static_cast<std::size_t>(value.type.bytes()));
    }
}

} // namespace platform::network
