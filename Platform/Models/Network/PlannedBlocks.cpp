#include "Platform/Models/Network/Plan.h"

#include <cstring>
#include <utility>

namespace platform::network {
namespace {

class BlockPlan : public PlannedBlock {
public:
    /// The second argument holds the operands that the block captures from the surrounding function. An
    /// operand is empty if its elements are already part of the plan.
    BlockPlan(Plan plan, std::vector<std::optional<Operand>> outside)
        : plan_(std::move(plan)), outside_(std::move(outside)) {
        results = plan_.resultTypes();
        scratchBytes = plan_.arenaBytes();
    }

    std::unique_ptr<Runner> runner(const Run& run, void* scratch,
                                   const std::vector<void*>& parameters) const override {
        auto runner = std::make_unique<BlockRunner>(plan_);
        runner->workspace = plan_.makeWorkspace(scratch);
        runner->parameters = parameters;
        for (const auto& operand : outside_) // the block only reads them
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
    std::vector<std::optional<Operand>> outside_;
};

} // namespace

std::shared_ptr<const PlannedBlock> KnownCall::block(const std::string& name,
                                                     const std::vector<TensorType>& parameters,
                                                     bool resultsOverwriteParameters) {
    const auto found = operation_.blocks.find(name);
    if (found == operation_.blocks.end()) refuse("\"" + name + "\" is missing");
    const Function& block = found->second;
    if (block.body.parameters.size() != parameters.size() + block.outside.size())
        refuse("\"" + name + "\" has other parameters");
    Plan::BlockParameters given{parameters, std::vector<std::optional<Tensor>>(parameters.size()),
                                resultsOverwriteParameters ? parameters.size() : 0};
    std::vector<std::optional<Operand>> outside;
    // A captured value becomes an operand, unless its elements are known already.
    for (const ValueIndex index : block.outside) {
        given.elements.push_back(knownValues_.elements(index));
        const auto& elements = given.elements.back();
        outside.push_back(elements ? std::nullopt : std::optional(operandFor(index)));
        given.types.push_back(elements ? elements->type : outside.back()->type);
    }
    return std::make_shared<const BlockPlan>(Plan::makeForBlock(block, given, knownValues_.derivedConstants),
                                             std::move(outside));
}

std::vector<Tensor> KnownCall::runBlock(const std::string& name, const std::vector<Tensor>& parameters) {
    std::vector<TensorType> types;
    std::vector<void*> places;
    for (const Tensor& parameter : parameters) {
        types.push_back(parameter.type);
        places.push_back(parameter.memory.get());
    }
    // Loops call this again and again, usually with the same types, so the last plan is kept.
    auto& [plannedTypes, planned] = lastPlans_[name];
    if (!planned || plannedTypes != types) {
        planned = block(name, types, false);
        plannedTypes = types;
    }
    std::vector<Tensor> operands;
    std::vector<const void*> inputs;
    for (const ValueIndex index : operands_) {
        operands.push_back(elementsOf(index));
        inputs.push_back(operands.back().memory.get());
    }
    const Tensor scratch({Kind::integer, {static_cast<std::int64_t>(planned->scratchBytes / 4 + 1)}});
    const auto runner = planned->runner({inputs.data(), nullptr, nullptr}, scratch.memory.get(), places);
    runner->run();
    std::vector<Tensor> results;
    for (std::size_t i = 0; i < operation_.blocks.at(name).body.results.size(); ++i) {
        const Tensor result = runner->result(i);
        results.emplace_back(result.type);
        std::memcpy(results.back().memory.get(), result.memory.get(),
                    static_cast<std::size_t>(result.type.count()) * 4);
    }
    return results;
}

} // namespace platform::network
