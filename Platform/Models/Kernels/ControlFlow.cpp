#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/MLModelError.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace platform::network {
namespace {

using Block = std::shared_ptr<const PlannedBlock>;

/// Returns the most rounds that a loop may take, because loops of damaged models may never end. A valid loop
/// visits the elements of a list, at most twice, or counts to less than 2^17.
std::int64_t maxIterations(const std::vector<TensorType>& variables) {
    std::int64_t maxRounds = 1 << 17;
    for (const TensorType& type : variables)
        for (const std::int64_t size : type.shape) maxRounds = std::max(maxRounds, 2 * size);
    return maxRounds;
}

Kernel known(std::vector<Tensor> results) {
    Kernel kernel;
    kernel.known = std::move(results);
    return kernel;
}

void copy(const TensorType& type, const void* from, void* to) {
    std::memcpy(to, from, static_cast<std::size_t>(type.count()) * 4);
}

Kernel cond(Call& call) {
    // A branch that can't be planned for these shapes is null. That matters only if it is taken.
    const auto branch = [&](const char* name) -> Block {
        try {
            return call.block(name, {});
        } catch (const MLModelError&) {
            return nullptr;
        }
    };
    // `yes` and `no` are the branches for a condition that is true or false. If the condition is known
    // already, the other branch isn't planned.
    const bool isKnown = call.isKnown("pred");
    const Block yes = isKnown && !call.boolean("pred") ? nullptr : branch("_true_fn");
    const Block no = isKnown && call.boolean("pred") ? nullptr : branch("_false_fn");
    const Block either = yes ? yes : no;
    if (!either || !either->results || (!isKnown && (!yes || !no || yes->results != no->results)))
        return known(call.runBlock(call.boolean("pred") ? "_true_fn" : "_false_fn", {}));

    const Operand choice = call.input("pred");
    if (choice.type.kind != Kind::integer || choice.type.count() != 1)
        call.refuse("its condition must be a single boolean");
    Kernel kernel;
    kernel.results = *either->results;
    kernel.scratchBytes = std::max(yes ? yes->scratchBytes : 0, no ? no->scratchBytes : 0);
    kernel.run = [=, types = kernel.results](const Run& run) {
        const auto taken =
            (*run.in<std::int32_t>(choice) != 0 ? yes : no)->runner(run, run.scratchMemory, {});
        taken->run();
        for (std::size_t i = 0; i < types.size(); ++i)
            copy(types[i], taken->result(i).memory.get(), run.results[i]);
    };
    return kernel;
}

/// A loop whose variables change their shape, or have a shape that is known only during a run.
Kernel dynamicLoop(Call& call) {
    std::vector<Tensor> variables = call.values("loop_vars");
    for (std::int64_t round = 0; call.runBlock("_cond", variables)[0].integers()[0] != 0; ++round) {
        if (round == maxIterations({})) call.refuse("it doesn't end");
        variables = call.runBlock("_body", variables);
    }
    return known(std::move(variables));
}

/// A loop whose variables keep their shape. The variables are in the memory of the results from the start,
/// and every round updates them there.
Kernel whileLoop(Call& call) {
    const std::vector<Operand> variables = call.inputs("loop_vars");
    std::vector<TensorType> types;
    for (const Operand& variable : variables) types.push_back(variable.type);
    const Block condition = call.block("_cond", types), body = call.block("_body", types, true);
    if (condition->results && (condition->results->size() != 1 || condition->results->front().count() != 1 ||
                               condition->results->front().kind != Kind::integer))
        call.refuse("its condition must be a single boolean");
    if (body->results && body->results->size() != types.size())
        call.refuse("its body gives other values than it takes");
    if (!condition->results || body->results != types) return dynamicLoop(call);

    Kernel kernel;
    kernel.results = types;
    const std::size_t ofCondition = (condition->scratchBytes + 63) / 64 * 64;
    kernel.scratchBytes = ofCondition + body->scratchBytes;
    kernel.run = [=, maxRounds = maxIterations(types), name = call.operation().name](const Run& run) {
        std::vector<void*> places;
        for (std::size_t i = 0; i < types.size(); ++i) {
            places.push_back(run.results[i]);
            copy(types[i], run.inputs[variables[i].slot], places[i]);
        }
        // Condition and body each have their own part of the scratch memory.
        const auto check = condition->runner(run, run.scratchMemory, places);
        const auto step = body->runner(run, run.scratch<std::byte>() + ofCondition, places);
        for (std::int64_t round = 0;; ++round) {
            check->run();
            if (check->result(0).integers()[0] == 0) return;
            if (round == maxRounds)
                throw MLModelError(MLModelError::Reason::damaged, "The loop \"" + name + "\" doesn't end.");
            step->run();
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
