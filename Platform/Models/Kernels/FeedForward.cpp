#include "Platform/Models/Kernels/FeedForward.h"

#include "Platform/Models/Kernels/EightBitProducts.h"
#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/FusedArguments.h"

namespace platform::network {
namespace {

/// The shape of "x" is [1, channels, positions...], so it is a matrix with one column for each position.
Kernel prepareFeedForward(Call& call) {
    const Operand x = realInput(call, "x");
    const auto first = call.eightBits("first_weight"), second = call.eightBits("weight");
    Shape shape = x.type.shape;
    if (!first || !second || shape.size() < 2 || shape[0] != 1 || shape[1] != first->depth() ||
        first->rows() != second->depth())
        call.refuse("its weights don't fit its input");
    const std::int64_t columns = x.type.count() / shape[1];
    shape[1] = second->rows();
    const FusedArguments between(call, first->rows(), "first_"), fused(call, second->rows());
    Kernel kernel;
    kernel.results = {{Kind::real, shape}};
    fused.checkAddend(call, kernel.results[0]);
    kernel.run = [=](const Run& run) {
        const Matrix columnsOfX{run.in<float>(x), columns, false};
        const Finish firstFinish{.rowBias = between.biasFor(run), .activation = between.activation},
            finish{.rowBias = fused.biasFor(run),
                   .activation = fused.activation,
                   .addend = fused.addendFor(run)};
        if (integerFunctions())
            return multiplyEightBitsTwice(*first, firstFinish, *second, columns, columnsOfX,
                                          {run.out<float>(), columns, 1}, finish);
        // Without an integer unit, the products are computed separately.
        const auto all = [](const EightBitMatrix& weights) {
            return Matrix{nullptr, weights.depth(), false, nullptr, &weights};
        };
        thread_local ThreadMemory memory;
        float* const middle = memory.floats(first->rows() * columns);
        multiply(first->rows(), columns, first->depth(), all(*first), columnsOfX, middle, columns,
                 firstFinish);
        multiply(second->rows(), columns, second->depth(), all(*second), {middle, columns, false},
                 run.out<float>(), columns, finish);
    };
    return kernel;
}

} // namespace

void addFeedForward(KernelTable& table) { table[fusedFeedForward] = prepareFeedForward; }

} // namespace platform::network
