#include "Platform/Models/Kernels/Kernels.h"

#include <utility>

namespace platform::network {
namespace {

Kernel known(std::vector<Tensor> results) {
    Kernel kernel;
    kernel.known = std::move(results);
    return kernel;
}

Kernel cond(Call& call) { return known(call.runBlock(call.boolean("pred") ? "_true_fn" : "_false_fn", {})); }

Kernel whileLoop(Call& call) {
    std::vector<Tensor> variables = call.values("loop_vars");
    const auto goesOn = [&] {
        const std::vector<Tensor> answer = call.runBlock("_cond", variables);
        if (answer.size() != 1 || answer[0].type.kind != Kind::integer || answer[0].type.count() != 1)
            call.refuse("its condition must be a single boolean");
        return answer[0].integers()[0] != 0;
    };
    constexpr int mostRounds = 1 << 17; // a damaged condition may never be met
    for (int round = 0; goesOn(); ++round) {
        if (round == mostRounds) call.refuse("it doesn't end");
        std::vector<Tensor> next = call.runBlock("_body", variables);
        if (next.size() != variables.size()) call.refuse("its body gives other values than it takes");
        variables = std::move(next);
    }
    return known(std::move(variables));
}

} // namespace

void addControlFlow(KernelTable& table) {
    table["cond"] = cond;
    table["while_loop"] = whileLoop;
}

} // namespace platform::network
