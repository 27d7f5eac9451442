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
    if (!first || !second || shape.size() < 2 || shape[0] != 1 || shape[1] != first->rowLength() ||
        first->rows() != second->rowLength())
        call.refuse("its weights and its input have incompatible shapes");
    const std::int64_t columns = x.type.count() / shape[1];
    shape[1] = second->rows();
    const FusedArguments firstFused(call, first->rows(), "first_"), fused(call, second->rows());
    Kernel kernel;
    kernel.results = {{Kind::real, shape}};
    fused.checkAddend(call, kernel.results[0]);
    kernel.run = [=](const Run& run) {
        const Matrix input{.elements = run.in<float>(x), .rowStep = columns};
        const BiasAndActivation firstFinish{.rowBias = firstFused.biasFor(run),
                                            .activation = firstFused.activation};
        const BiasAndActivation finish = fused.forRows(run);
        if (integerFunctions())
            return multiplyEightBitsTwice(*first, firstFinish, *second, columns, input,
                                          {.elements = run.out<float>(), .rowStep = columns, .columnStep = 1},
                                          finish);
        // Without `IntegerFunctions`, the whole first product is computed before the second one.
        const auto matrixOf = [](const EightBitMatrix& weights) {
            return Matrix{.rowStep = weights.rowLength(), .eightBits = &weights};
        };
        thread_local ThreadMemory memory;
        float* const middle = memory.floats(first->rows() * columns);
        multiply(first->rows(), columns, first->rowLength(), matrixOf(*first), input, middle, columns,
                 firstFinish);
        multiply(second->rows(), columns, second->rowLength(), matrixOf(*second),
                 {.elements = middle, .rowStep = columns}, run.out<float>(), columns, finish);
    };
    return kernel;
}

} // namespace

void addFeedForward(KernelTable& table) { table[fusedFeedForward] = prepareFeedForward; }

} // namespace platform::network
