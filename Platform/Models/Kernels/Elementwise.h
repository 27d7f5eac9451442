#pragma once

#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>
#include <vector>

/// Helpers for element-wise operations: loops that the compiler vectorises, and broadcasting.
namespace platform::network {

/// Sets to[i] = function(from[i]) for every element. `from` and `to` may be the same memory.
template<typename From, typename To, typename Function>
LAVENA_VECTORIZED void applyToEach(const From* from, To* to, std::int64_t count, Function function) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = function(from[i]);
}

/// Returns an operand. Refuses the call if it doesn't hold floating-point numbers.
Operand realInput(Call& call, std::string_view argument);

/// Returns a kernel that applies `function` to each element of the argument "x". `From` and `To` are float or
/// std::int32_t. `cost` is the approximate number of simple operations for an element.
template<typename From, typename To, typename Function>
Kernel eachElement(Call& call, std::int64_t cost, Function function) {
    const Operand x = call.input("x");
    const std::int64_t count = x.type.count();
    Kernel kernel;
    kernel.results = {{std::is_same_v<To, float> ? Kind::real : Kind::integer, x.type.shape}};
    kernel.mayOverwriteInput = std::is_same_v<From, To>;
    kernel.run = [=](const Run& run) {
        const From* const from = run.in<From>(x);
        To* const to = run.out<To>();
        parallelFor(count, cost, [&](std::int64_t first, std::int64_t last) {
            applyToEach(from + first, to + first, last - first, function);
        });
    };
    return kernel;
}

/// Does the same as `eachElement`, but refuses the call if "x" doesn't hold floating-point numbers.
template<typename Function>
Kernel eachReal(Call& call, std::int64_t cost, Function function) {
    if (call.typeOf("x").kind != Kind::real) call.refuse("\"x\" must hold fractions");
    return eachElement<float, float>(call, cost, function);
}

/// Iterates over N arrays together, after broadcasting them to a common shape by NumPy's rules. Adjacent
/// dimensions are merged if possible, so that the innermost loop is as long as possible.
template<std::size_t N>
struct Broadcast {
    using Offsets = std::array<std::int64_t, N>;

    Shape shape;           ///< the common shape
    std::int64_t run = 1;  ///< elements in the innermost loop, which is called a run
    Offsets step{};        ///< each array's step within a run: 1, or 0 if it repeats one element
    std::int64_t rows = 1; ///< runs in the next loop
    Offsets rowStep{};     ///< each array's step from run to run
    Shape outer;           ///< sizes of all other loops, from the inside out
    std::vector<Offsets> outerSteps;

    Broadcast(const Call& call, const std::array<const Shape*, N>& shapes) {
        std::size_t rank = 0;
        for (const Shape* each : shapes) rank = std::max(rank, each->size());
        shape.assign(rank, 1);
        for (const Shape* each : shapes)
            for (std::size_t i = 0; i < each->size(); ++i) {
                std::int64_t& size = shape[rank - each->size() + i];
                if (size == 1)
                    size = (*each)[i];
                else if ((*each)[i] != 1 && (*each)[i] != size)
                    call.refuse("the shapes don't fit each other");
            }

        // Finds the step of each array in each dimension, from the last dimension to the first. A step of 0
        // repeats an element. Neighbouring dimensions are merged if a single loop can cover them in all
        // arrays.
        Shape sizes;
        std::vector<Offsets> steps;
        Offsets nextSteps;
        nextSteps.fill(1);
        for (std::size_t i = rank; i-- > 0;) {
            if (shape[i] == 1) continue;
            Offsets dimensionSteps{};
            for (std::size_t n = 0; n < N; ++n) {
                const std::size_t missing = rank - shapes[n]->size();
                const std::int64_t size = i < missing ? 1 : (*shapes[n])[i - missing];
                dimensionSteps[n] = size == 1 ? 0 : nextSteps[n];
                nextSteps[n] *= size;
            }
            bool continues = !sizes.empty();
            for (std::size_t n = 0; continues && n < N; ++n)
                continues = dimensionSteps[n] == steps.back()[n] * sizes.back();
            if (continues) {
                sizes.back() *= shape[i];
            } else {
                sizes.push_back(shape[i]);
                steps.push_back(dimensionSteps);
            }
        }
        step.fill(1);
        if (!sizes.empty()) run = sizes[0], step = steps[0];
        if (sizes.size() > 1) rows = sizes[1], rowStep = steps[1];
        for (std::size_t i = 2; i < sizes.size(); ++i)
            outer.push_back(sizes[i]), outerSteps.push_back(steps[i]);
    }

    /// Calls body(offset in each array, index in the result, number of runs, length of a run) until all
    /// elements are covered, on several threads if that is worth it. `cost` is that of `parallelFor`.
    template<typename Body>
    void walk(std::int64_t cost, const Body& body) const {
        std::int64_t lines = rows;
        for (const std::int64_t size : outer) lines *= size;
        if (lines == 1) {
            parallelFor(run, cost, [&](std::int64_t first, std::int64_t last) {
                Offsets at;
                for (std::size_t n = 0; n < N; ++n) at[n] = step[n] * first;
                body(at, first, std::int64_t{1}, last - first);
            });
            return;
        }
        if (run == 0) return;
        parallelFor(lines, run * cost, [&](std::int64_t first, std::int64_t last) {
            while (first < last) {
                // Finds the offset of this row in each array. Several rows are passed on together if
                // possible.
                const std::int64_t row = first % rows, count = std::min(rows - row, last - first);
                Offsets at;
                for (std::size_t n = 0; n < N; ++n) at[n] = rowStep[n] * row;
                std::int64_t rest = first / rows;
                for (std::size_t i = 0; i < outer.size(); ++i) {
                    for (std::size_t n = 0; n < N; ++n) at[n] += outerSteps[i][n] * (rest % outer[i]);
                    rest /= outer[i];
                }
                body(at, first * run, count, run);
                first += count;
            }
        });
    }
};

} // namespace platform::network
