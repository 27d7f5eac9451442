#include "Platform/Models/Kernels/SumOfProducts.h"

#include "Platform/Models/Kernels/Elementwise.h"

#include <utility>

namespace platform::network {
namespace {

using Factors = std::array<const float*, 4>;

/// Computes a · b + c · d for several rows. A factor that doesn't vary within a row is a single number there.
/// `steps` lead from row to row.
template<bool aVaries, bool bVaries, bool cVaries, bool dVaries>
LAVENA_VECTORIZED void computeRows(Factors from, const std::array<std::int64_t, 4>& steps, float* to,
                                   std::int64_t rows, std::int64_t rowLength) {
    for (std::int64_t row = 0; row < rows; ++row) {
        const float *const a = from[0], *const b = from[1], *const c = from[2], *const d = from[3];
#pragma GCC ivdep
        for (std::int64_t i = 0; i < rowLength; ++i)
            to[i] = a[aVaries ? i : 0] * b[bVaries ? i : 0] + c[cVaries ? i : 0] * d[dVaries ? i : 0];
        for (std::size_t n = 0; n < 4; ++n) from[n] += steps[n];
        to += rowLength;
    }
}

using ComputeRows = decltype(&computeRows<true, true, true, true>);

/// Returns the 16 variants of `computeRows`. Bit 0 of the index is `aVaries`, bit 1 is `bVaries`, and so on.
template<std::size_t... index>
constexpr std::array<ComputeRows, 16> allVariants(std::index_sequence<index...>) {
    return {computeRows<(index & 1) != 0, (index & 2) != 0, (index & 4) != 0, (index & 8) != 0>...};
}

/// Returns the kernel for a · b + c · d, element by element. A text decoder uses this to insert a new column
/// into its caches: b is 0 and d is 1 in this column, and the reverse in all others.
Kernel prepareSumOfProducts(Call& call) {
    const std::array<Operand, 4> factors{realInput(call, "a"), realInput(call, "b"), realInput(call, "c"),
                                         realInput(call, "d")};
    const Broadcast<4> plan(call, {&factors[0].type.shape, &factors[1].type.shape, &factors[2].type.shape,
                                   &factors[3].type.shape});
    std::size_t varyingFactors = 0; // one bit for each factor that varies within a row
    for (std::size_t n = 0; n < 4; ++n)
        if (plan.elementSteps[n] != 0) varyingFactors |= std::size_t{1} << n;
    const ComputeRows computeGroup = allVariants(std::make_index_sequence<16>())[varyingFactors];
    Kernel kernel;
    kernel.results = {{Kind::real, plan.shape}};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        float* const to = run.out<float>();
        plan.forEachRowGroup(Cost{2}, [&](const auto& group) {
            Factors from;
            for (std::size_t n = 0; n < 4; ++n) from[n] = run.in<float>(factors[n]) + group.starts[n];
            computeGroup(from, plan.rowSteps, to + group.resultOffset, group.rows, group.rowLength);
        });
    };
    return kernel;
}

} // namespace

void addSumOfProducts(KernelTable& table) { table[sumOfProducts] = prepareSumOfProducts; }

} // namespace platform::network
