#include "Platform/Models/Network/Plan.h"

#include <cstring>
#include <utility>

namespace platform::network {
namespace {

class BlockPlan : public PlannedBlock {
public:
    /// `capturedOperands` has one entry for each value that the block uses from the surrounding function. The
    /// entry is empty if the plan has the value as a constant.
    BlockPlan(Plan plan, std::vector<std::optional<Operand>> capturedOperands)
        : plan_(std::move(plan)), capturedOperands_(std::move(capturedOperands)) {
        results = plan_.resultTypes();
        scratchBytes = plan_.arenaBytes(); // the scratch memory becomes the arena of the plan's workspace
    }

    std::unique_ptr<Runner> runner(const Run& run, void* scratch,
                                   const std::vector<void*>& parameters) const override {
        auto runner = std::make_unique<BlockRunner>(plan_);
        runner->workspace = plan_.makeWorkspace(scratch);
        runner->parameters = parameters;
        for (const auto& operand : capturedOperands_) // the block only reads them
            runner->parameters.push_back(operand ? const_cast<void*>(run.inputs[operand->slot]) : nullptr);
        return runner;
    }

private:
    class BlockRunner : public Runner {
    public:
        explicit BlockRunner(const Plan& plan) : plan_(plan) {}
        void run() override { plan_.runBlock(*workspace, parameters); }
        Tensor result(std::size_t index) const override { return plan_.blockResult(*workspace, index); }

        std::unique_ptr<Plan::Workspace> workspace;
        std::vector<void*> parameters;

    private:
        const Plan& plan_;
    };

    Plan plan_;
    std::vector<std::optional<Operand>> capturedOperands_;
};

} // namespace

std::shared_ptr<const PlannedBlock> OperationCall::block(const std::string& name,
                                                         const std::vector<TensorType>& parameters,
                                                         bool resultsOverwriteParameters) {
    const auto found = operation_.blocks.find(name);
    if (found == operation_.blocks.end()) refuse("\"" + name + "\" is missing");
    const Function& block = found->second;
    if (block.body.parameters.size() != parameters.size() + block.capturedValues.size())
        refuse("\"" + name + "\" has the wrong number of parameters");
    Plan::BlockParameters allParameters{.types = parameters};
    allParameters.constants.resize(parameters.size());
    if (resultsOverwriteParameters) allParameters.overwrittenCount = parameters.size();
    std::vector<std::optional<Operand>> capturedOperands;
    // The values that the block uses from the surrounding function are further parameters. They become
    // operands of the operation, unless their elements are known already.
    for (const ValueIndex index : block.capturedValues) {
        const auto elements = knownValues_.elements(index);
        const auto operand = elements ? std::nullopt : std::optional(operandFor(index));
        capturedOperands.push_back(operand);
        allParameters.types.push_back(elements ? elements->type : operand->type);
        allParameters.constants.push_back(elements);
    }
    return std::make_shared<const BlockPlan>(
        Plan::makeForBlock(block, allParameters, knownValues_.derivedConstants), std::move(capturedOperands));
}

std::vector<Tensor> OperationCall::runBlock(const std::string& name, const std::vector<Tensor>& parameters) {
    std::vector<TensorType> types;
    std::vector<void*> places;
    for (const Tensor& parameter : parameters) {
        types.push_back(parameter.type);
        places.push_back(parameter.memory.get());
    }
    // Loops call this again and again, usually with the same types, so the last plan is kept.
    auto& [plannedTypes, planned] = lastPlans_[name];
    if (!planned || plannedTypes != types) {
        planned = block(name, types, /*resultsOverwriteParameters=*/false);
        plannedTypes = types;
    }
    // The block finds the values that it uses from the surrounding function among the operands, unless its
    // plan has them as constants.
    std::vector<Tensor> operands; // keep the elements in memory
    std::vector<const void*> inputs;
    for (const ValueIndex index : operands_) {
        operands.push_back(elementsOf(index));
        inputs.push_back(operands.back().memory.get());
    }
    const std::shared_ptr<void> scratch = allocateForRun(planned->scratchBytes);
    const Run run{.inputs = inputs.data()}; // a block uses nothing else of a `Run`
    const auto runner = planned->runner(run, scratch.get(), places);
    runner->run();
    std::vector<Tensor> results;
    for (std::size_t i = 0; i < operation_.blocks.at(name).body.results.size(); ++i) {
        const Tensor result = runner->result(i);
        results.emplace_back(result.type);
        std::memcpy(results.back().memory.get(), result.memory.get(),
                    static_cast<std::size_t>(result.type.bytes()));
    }
    return results;
}

} // namespace platform::network
