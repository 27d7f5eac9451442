#include "Platform/Models/Kernels/SumOfProducts.h"

#include "Platform/Models/Kernels/Elementwise.h"

#include <utility>

namespace platform::network {
namespace {

using Factors = std::array<const float*, 4>;

// Computes a · b + c · d for several rows. Bit i of `varying` tells whether factor i varies along a row;
// otherwise it is a single number.
template<std::size_t varying>
LAVENA_VECTORIZED void sumRows(Factors from, const std::array<std::int64_t, 4>& steps, float* to,
                               std::int64_t rows, std::int64_t run) {
    for (std::int64_t row = 0; row < rows; ++row) {
        const float *const a = from[0], *const b = from[1], *const c = from[2], *const d = from[3];
#pragma GCC ivdep
        for (std::int64_t i = 0; i < run; ++i)
            to[i] = a[varying & 1 ? i : 0] * b[varying & 2 ? i : 0] +
                    c[varying & 4 ? i : 0] * d[varying & 8 ? i : 0];
        for (std::size_t n = 0; n < 4; ++n) from[n] += steps[n];
        to += run;
    }
}

using SumRows = void (*)(Factors, const std::array<std::int64_t, 4>&, float*, std::int64_t, std::int64_t);

template<std::size_t... all>
SumRows sumRowsFor(std::size_t varying, std::index_sequence<all...>) {
    static constexpr SumRows variants[] = {sumRows<all>...};
    return variants[varying];
}

/// Returns the kernel for a · b + c · d, element by element. A text decoder uses this to insert a new column
/// into its caches.
Kernel prepareSumOfProducts(Call& call) {
    const std::array<Operand, 4> factors{realInput(call, "a"), realInput(call, "b"), realInput(call, "c"),
                                         realInput(call, "d")};
    const Broadcast<4> plan(call, {&factors[0].type.shape, &factors[1].type.shape, &factors[2].type.shape,
                                   &factors[3].type.shape});
    std::size_t varying = 0;
    for (std::size_t n = 0; n < 4; ++n) varying |= static_cast<std::size_t>(plan.step[n]) << n;
    const SumRows rows = sumRowsFor(varying, std::make_index_sequence<16>());
    Kernel kernel;
    kernel.results = {{Kind::real, plan.shape}};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        float* const to = run.out<float>();
        plan.walk(2, [&](const auto& at, std::int64_t place, std::int64_t count, std::int64_t length) {
            Factors from;
            for (std::size_t n = 0; n < 4; ++n) from[n] = run.in<float>(factors[n]) + at[n];
            rows(from, plan.rowStep, to + place, count, length);
        });
    };
    return kernel;
}

} // namespace

void addSumOfProducts(KernelTable& table) { table[sumOfProducts] = prepareSumOfProducts; }

} // namespace platform::network
