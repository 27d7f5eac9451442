#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/MLModelError.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace platform::network {
namespace {

using BlockPointer = std::shared_ptr<const PlannedBlock>;

/// Loops of damaged models may never end, so they are stopped after this many rounds.
constexpr std::int64_t maxRounds = 1 << 17;

/// Returns the limit for a loop with these variables. A loop may visit every index of their longest dimension
/// twice, even if that takes more than `maxRounds`.
std::int64_t roundLimitFor(const std::vector<TensorType>& variables) {
    std::int64_t limit = maxRounds;
    for (const TensorType& type : variables)
        for (const std::int64_t size : type.shape) limit = std::max(limit, 2 * size);
    return limit;
}

void copy(const TensorType& type, const void* from, void* to) {
    std::memcpy(to, from, static_cast<std::size_t>(type.bytes()));
}

Kernel cond(Call& call) {
    // A branch that can't be planned for these shapes is null. That matters only if it is taken.
    const auto branch = [&](const char* name) -> BlockPointer {
        try {
            return call.block(name, {});
        } catch (const MLModelError&) {
            return nullptr;
        }
    };
    // If the condition is known already, the branch that isn't taken is null, too.
    const bool isKnown = call.isKnown("pred");
    const BlockPointer whenTrue = isKnown && !call.boolean("pred") ? nullptr : branch("_true_fn");
    const BlockPointer whenFalse = isKnown && call.boolean("pred") ? nullptr : branch("_false_fn");
    const BlockPointer anyBranch = whenTrue ? whenTrue : whenFalse;
    const bool typesDependOnCondition =
        !isKnown && !(whenTrue && whenFalse && whenTrue->results == whenFalse->results);
    // A kernel must tell the types of its results before it runs. If these depend on the condition or on what
    // a branch computes, or if a branch couldn't be planned, the branch that the condition selects is run
    // right here. As long as the condition isn't known, `boolean` throws instead, and this function is called
    // again in every prediction.
    if (!anyBranch || !anyBranch->results || typesDependOnCondition)
        return Kernel{.computedResults = call.runBlock(call.boolean("pred") ? "_true_fn" : "_false_fn", {})};

    const Operand condition = call.input("pred");
    if (condition.type.kind != booleanKind || condition.type.count() != 1)
        call.refuse("its condition must be a single boolean");
    Kernel kernel;
    kernel.results = *anyBranch->results;
    kernel.scratchBytes =
        std::max(whenTrue ? whenTrue->scratchBytes : 0, whenFalse ? whenFalse->scratchBytes : 0);
    kernel.run = [=, types = kernel.results](const Run& run) {
        const bool isTrue = *run.in<std::int32_t>(condition) != 0;
        // A branch is null only if the condition was known earlier, and then it isn't taken.
        const PlannedBlock& taken = isTrue ? *whenTrue : *whenFalse;
        const auto runner = taken.runner(run, run.scratchMemory, {});
        runner->run();
        for (std::size_t i = 0; i < types.size(); ++i)
            copy(types[i], runner->result(i).memory.get(), run.results[i]);
    };
    return kernel;
}

/// Runs a loop at once, and returns a kernel that only holds the results. This is for loops whose variables
/// change their shape, or get one that depends on what the loop computes: only a run can tell the types of
/// the results.
Kernel dynamicLoop(Call& call) {
    std::vector<Tensor> variables = call.values("loop_vars");
    for (std::int64_t round = 0; call.runBlock("_cond", variables)[0].integers()[0] != 0; ++round) {
        if (round == maxRounds) call.refuse("it doesn't end");
        variables = call.runBlock("_body", variables);
    }
    return Kernel{.computedResults = std::move(variables)};
}

/// Returns the kernel of a loop whose variables keep their shape. They are in the memory of the results from
/// the start, and every round updates them there.
Kernel whileLoop(Call& call) {
    const std::vector<Operand> variables = call.inputs("loop_vars");
    std::vector<TensorType> types;
    for (const Operand& variable : variables) types.push_back(variable.type);
    constexpr bool resultsOverwriteParameters = true;
    const BlockPointer condition = call.block("_cond", types),
                       body = call.block("_body", types, resultsOverwriteParameters);
    if (condition->results && (condition->results->size() != 1 || condition->results->front().count() != 1 ||
                               condition->results->front().kind != booleanKind))
        call.refuse("its condition must be a single boolean");
    if (body->results && body->results->size() != types.size())
        call.refuse("its body returns the wrong number of values");
    const bool hasFixedTypes = condition->results && body->results == types;
    if (!hasFixedTypes) return dynamicLoop(call);

    Kernel kernel;
    kernel.results = types;
    // The condition uses the first part of the scratch memory, and the body the rest.
    const std::size_t bodyOffset = (condition->scratchBytes + 63) / 64 * 64;
    kernel.scratchBytes = bodyOffset + body->scratchBytes;
    kernel.run = [=, roundLimit = roundLimitFor(types), name = call.operation().name](const Run& run) {
        const std::vector<void*> memory(run.results, run.results + types.size());
        for (std::size_t i = 0; i < types.size(); ++i)
            copy(types[i], run.inputs[variables[i].slot], memory[i]);
        const auto conditionRunner = condition->runner(run, run.scratchMemory, memory);
        const auto bodyRunner = body->runner(run, run.scratch<std::byte>() + bodyOffset, memory);
        for (std::int64_t round = 0;; ++round) {
            conditionRunner->run();
            if (conditionRunner->result(0).integers()[0] == 0) return;
            if (round == roundLimit)
                throw MLModelError(MLModelError::Reason::damaged, "The loop \"" + name + "\" doesn't end.");
            bodyRunner->run();
        }
    };
    return kernel;
}

} // namespace

void addControlFlow(KernelTable& table) {
    table["cond"] = cond;
    table["while_loop"] = whileLoop;
}

} // namespace platform::network
