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

/// Throws an `MLModelError` if an argument doesn't hold floating-point numbers.
void requireReals(const Call& call, std::string_view argument);
/// Returns an argument that holds floating-point numbers. Throws an `MLModelError` if it doesn't.
Operand realInput(Call& call, std::string_view argument);

/// Returns a kernel that applies `function` to each element of the argument "x". `From` and `To` are float or
/// std::int32_t. `cost` is that of a single element.
template<typename From, typename To, typename Function>
Kernel eachElement(Call& call, Cost cost, Function function) {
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

/// Does the same as `eachElement`, but throws an `MLModelError` if "x" doesn't hold floating-point numbers.
template<typename Function>
Kernel eachReal(Call& call, Cost cost, Function function) {
    requireReals(call, "x");
    return eachElement<float, float>(call, cost, function);
}

/// Visits the elements of N arrays together, after broadcasting the arrays to a common shape by NumPy's
/// rules, which repeat dimensions of size 1. The last dimension gives the rows, and the one before it groups
/// of rows. Neighbouring dimensions are merged if possible, so that rows are long.
template<std::size_t N>
struct Broadcast {
    using Offsets = std::array<std::int64_t, N>;

    Shape shape;                     ///< the common shape
    std::int64_t rowLength = 1;      ///< elements in a row
    Offsets elementSteps{};          ///< each array's step within a row: 1, or 0 if it repeats one element
    std::int64_t groupRows = 1;      ///< rows in a group
    Offsets rowSteps{};              ///< each array's step from row to row
    Shape outerSizes;                ///< sizes of the dimensions around a group, the innermost first
    std::vector<Offsets> outerSteps; ///< each array's step in those dimensions

    /// What is processed at once: the rows of one group, or some of them if several threads share the group.
    /// In each array, they are `rowSteps` apart.
    struct RowGroup {
        Offsets starts;            ///< where the first row starts in each array
        std::int64_t resultOffset; ///< where it starts in the result
        std::int64_t rows, rowLength;
    };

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
                    call.refuse("its operands have incompatible shapes");
            }

        // Finds the step of each array in each dimension, from the last dimension to the first. A step of 0
        // repeats an element.
        Shape sizes;
        std::vector<Offsets> steps;
        Offsets nextSteps;
        nextSteps.fill(1);
        for (std::size_t i = rank; i-- > 0;) {
            if (shape[i] == 1) continue;
            Offsets dimensionSteps{};
            for (std::size_t array = 0; array < N; ++array) {
                const std::size_t missing = rank - shapes[array]->size();
                const std::int64_t size = i < missing ? 1 : (*shapes[array])[i - missing];
                dimensionSteps[array] = size == 1 ? 0 : nextSteps[array];
                nextSteps[array] *= size;
            }
            // A single loop can cover this dimension and the previous, inner one if each array is evenly
            // spaced across both. A step in this dimension is then as long as all inner steps together.
            bool canMerge = !sizes.empty();
            for (std::size_t array = 0; canMerge && array < N; ++array)
                canMerge = dimensionSteps[array] == steps.back()[array] * sizes.back();
            if (canMerge) {
                sizes.back() *= shape[i];
            } else {
                sizes.push_back(shape[i]);
                steps.push_back(dimensionSteps);
            }
        }
        elementSteps.fill(1); // in case all arrays have a single element
        if (!sizes.empty()) {
            rowLength = sizes[0];
            elementSteps = steps[0];
        }
        if (sizes.size() > 1) {
            groupRows = sizes[1];
            rowSteps = steps[1];
        }
        for (std::size_t i = 2; i < sizes.size(); ++i) {
            outerSizes.push_back(sizes[i]);
            outerSteps.push_back(steps[i]);
        }
    }

    /// Calls body(group) for every `RowGroup`, on several threads if that is worth it. `cost` is that of a
    /// single element.
    template<typename Body>
    void forEachRowGroup(Cost cost, const Body& body) const {
        std::int64_t allRows = groupRows;
        for (const std::int64_t size : outerSizes) allRows *= size;
        if (allRows == 1) {
            // The threads share the only row.
            parallelFor(rowLength, cost, [&](std::int64_t first, std::int64_t last) {
                RowGroup group{.resultOffset = first, .rows = 1, .rowLength = last - first};
                for (std::size_t array = 0; array < N; ++array)
                    group.starts[array] = elementSteps[array] * first;
                body(group);
            });
            return;
        }
        if (rowLength == 0) return;
        parallelFor(allRows, rowLength * cost, [&](std::int64_t first, std::int64_t last) {
            while (first < last) {
                const std::int64_t rowInGroup = first % groupRows;
                RowGroup group{.resultOffset = first * rowLength,
                               .rows = std::min(groupRows - rowInGroup, last - first),
                               .rowLength = rowLength};
                for (std::size_t array = 0; array < N; ++array)
                    group.starts[array] = rowSteps[array] * rowInGroup;
                // Adds the offset of the group, which depends on its index in each outer dimension.
                std::int64_t rest = first / groupRows;
                for (std::size_t i = 0; i < outerSizes.size(); ++i) {
                    const std::int64_t index = rest % outerSizes[i];
                    rest /= outerSizes[i];
                    for (std::size_t array = 0; array < N; ++array)
                        group.starts[array] += outerSteps[i][array] * index;
                }
                body(group);
                first += group.rows;
            }
        });
    }
};

} // namespace platform::network
