#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"
#include "Platform/Models/Kernels/Shapes.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <type_traits>
#include <utility>
#include <vector>

namespace platform::network {
namespace {

using Integer = std::int32_t;

// Integers that overflow wrap around.

template<typename T>
T sumOf(T a, T b) {
    if constexpr (std::is_integral_v<T>)
        return static_cast<T>(static_cast<std::uint32_t>(a) + static_cast<std::uint32_t>(b));
    else
        return a + b;
}

template<typename T>
T productOf(T a, T b) {
    if constexpr (std::is_integral_v<T>)
        return static_cast<T>(std::int64_t{a} * b);
    else
        return a * b;
}

/// Each struct that is derived from this describes a reduction, such as a sum. A result begins as `start`.
/// `map` converts each element, and `combine` joins it with the result so far. `finish` converts the final
/// result, given the number of elements.
struct Reduction {
    static auto map(auto x) { return x; }
    static auto finish(auto x, std::int64_t) { return x; }
};
struct Sum : Reduction {
    template<typename T>
    static constexpr T start = 0;
    static auto combine(auto a, auto b) { return sumOf(a, b); }
};
struct Mean : Sum {
    static auto finish(auto x, std::int64_t count) { return x / static_cast<decltype(x)>(count); }
};
struct LogOfSum : Sum {
    static auto finish(auto x, std::int64_t) { return static_cast<decltype(x)>(std::log(x)); }
};
struct SumOfSquares : Sum {
    static auto map(auto x) { return productOf(x, x); }
};
struct SumOfMagnitudes : Sum {
    static auto map(auto x) { return x < 0 ? productOf(x, decltype(x){-1}) : x; }
};
struct EuclideanNorm : SumOfSquares {
    static auto finish(auto x, std::int64_t) { return static_cast<decltype(x)>(std::sqrt(x)); }
};
struct Product : Reduction {
    template<typename T>
    static constexpr T start = 1;
    static auto combine(auto a, auto b) { return productOf(a, b); }
};
struct Largest : Reduction {
    template<typename T>
    static constexpr T start = std::is_integral_v<T> ? std::numeric_limits<T>::min()
                                                     : -std::numeric_limits<T>::infinity();
    static auto combine(auto a, auto b) { return a < b ? b : a; }
};
struct Smallest : Reduction {
    template<typename T>
    static constexpr T start = std::is_integral_v<T> ? std::numeric_limits<T>::max()
                                                     : std::numeric_limits<T>::infinity();
    static auto combine(auto a, auto b) { return a > b ? b : a; }
};

/// Reduces adjacent elements to a single one. There are 16 partial results, which don't depend on each other,
/// so the loop is vectorised.
template<typename Operation, typename T>
LAVENA_VECTORIZED T reduceToOne(const T* x, std::int64_t count) {
    constexpr std::int64_t lanes = 16;
    T partial[lanes];
    for (std::int64_t lane = 0; lane < lanes; ++lane) partial[lane] = Operation::template start<T>;
    std::int64_t i = 0;
    for (; i + lanes <= count; i += lanes)
        for (std::int64_t lane = 0; lane < lanes; ++lane)
            partial[lane] = Operation::combine(partial[lane], Operation::map(x[i + lane]));
    for (; i < count; ++i) partial[i % lanes] = Operation::combine(partial[i % lanes], Operation::map(x[i]));
    for (std::int64_t half = lanes / 2; half > 0; half /= 2)
        for (std::int64_t lane = 0; lane < half; ++lane)
            partial[lane] = Operation::combine(partial[lane], partial[lane + half]);
    return partial[0];
}

/// Combines each of several adjacent elements with the result at the same position.
template<typename Operation, typename T>
LAVENA_VECTORIZED void reduceElementwise(const T* x, T* to, std::int64_t count) {
#pragma GCC ivdep
    for (std::int64_t i = 0; i < count; ++i) to[i] = Operation::combine(to[i], Operation::map(x[i]));
}

/// Which dimensions of a tensor are reduced. Neighbours that are either all reduced or all kept form a group.
/// For example, the mean over the last two of four dimensions has two groups of two.
struct ReductionPlan {
    struct Group {
        std::int64_t size; ///< the product of the sizes of its dimensions
        bool isReduced;
        std::int64_t step; ///< in the result; 0 if the group is reduced
    };
    std::vector<Group> groups;
    TensorType result;
    std::int64_t reducedCount = 1; ///< elements per result

    explicit ReductionPlan(Call& call, const TensorType& x) : result{x.kind, {}} {
        const std::size_t rank = x.shape.size();
        const auto reducedAxes = axesOrAll(call, rank);
        const bool keepsDimensions = call.boolean("keep_dims", false);
        for (std::size_t i = 0; i < rank; ++i) {
            const bool isReduced = reducedAxes.contains(i);
            if (!isReduced)
                result.shape.push_back(x.shape[i]);
            else if (keepsDimensions)
                result.shape.push_back(1);
            if (isReduced) reducedCount *= x.shape[i];
            if (x.shape[i] == 1) continue;
            if (!groups.empty() && groups.back().isReduced == isReduced)
                groups.back().size *= x.shape[i];
            else
                groups.push_back({x.shape[i], isReduced, 0});
        }
        std::int64_t step = 1;
        for (auto group = groups.rbegin(); group != groups.rend(); ++group) {
            if (group->isReduced) continue;
            group->step = step;
            step *= group->size;
        }
    }
};

/// Reduces the dimensions in the groups from index `depth` on. `x` has `size` elements in these groups.
template<typename Operation, typename T>
void reduceGroups(const std::vector<ReductionPlan::Group>& groups, std::size_t depth, std::int64_t size,
                  const T* x, T* to) {
    const ReductionPlan::Group& group = groups[depth];
    if (depth + 1 == groups.size()) {
        if (group.isReduced)
            *to = Operation::combine(*to, reduceToOne<Operation>(x, group.size));
        else
            reduceElementwise<Operation>(x, to, group.size);
        return;
    }
    const std::int64_t inner = size / group.size;
    for (std::int64_t i = 0; i < group.size; ++i)
        reduceGroups<Operation>(groups, depth + 1, inner, x + i * inner, to + i * group.step);
}

/// Computes all results, except for the last step, `finish`. `x` has `size` elements.
template<typename Operation, typename T>
void reduceAll(const ReductionPlan& plan, std::int64_t size, const T* x, T* to) {
    const std::int64_t results = plan.result.count();
    std::fill_n(to, results, Operation::template start<T>);
    if (size == 0) return;
    const auto& groups = plan.groups;
    if (groups.empty()) {
        *to = Operation::combine(*to, Operation::map(*x));
    } else if (!groups[0].isReduced && groups.size() > 1) {
        // The parts of the first group have separate results.
        const std::int64_t inner = size / groups[0].size;
        parallelFor(groups[0].size, Cost{inner}, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t i = first; i < last; ++i)
                reduceGroups<Operation>(groups, 1, inner, x + i * inner, to + i * groups[0].step);
        });
    } else if (groups.size() == 2) {
        // Rows are added up, for example. Each thread gets some of the columns.
        parallelFor(groups[1].size, Cost{groups[0].size}, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t row = 0; row < groups[0].size; ++row)
                reduceElementwise<Operation>(x + row * groups[1].size + first, to + first, last - first);
        });
    } else {
        reduceGroups<Operation>(groups, 0, size, x, to);
    }
}

template<typename Operation, typename T>
Kernel reduceAs(const ReductionPlan& plan, const Operand& x) {
    Kernel kernel;
    kernel.results = {plan.result};
    const std::int64_t size = x.type.count(), results = plan.result.count();
    kernel.run = [=](const Run& run) {
        T* const to = run.out<T>();
        reduceAll<Operation>(plan, size, run.in<T>(x), to);
        if (plan.reducedCount > 0)
            for (std::int64_t i = 0; i < results; ++i) to[i] = Operation::finish(to[i], plan.reducedCount);
    };
    return kernel;
}

template<typename Operation>
Kernel reduce(Call& call) {
    const Operand x = call.input("x");
    const ReductionPlan plan(call, x.type);
    return x.type.kind == Kind::real ? reduceAs<Operation, float>(plan, x)
                                     : reduceAs<Operation, Integer>(plan, x);
}

LAVENA_VECTORIZED float sumOfExponentials(const float* x, float top, std::int64_t count) {
    float sum = 0;
#pragma omp simd reduction(+ : sum)
    for (std::int64_t i = 0; i < count; ++i) sum += exponential(x[i] - top);
    return sum;
}

/// Computes log(Σ exp(x)). The largest element is subtracted first and added at the end, so that no
/// exponential overflows.
Kernel reduceLogSumExp(Call& call) {
    const Operand x = call.input("x");
    if (x.type.kind != Kind::real) call.refuse("its input must hold floating-point numbers");
    const ReductionPlan plan(call, x.type);
    const std::int64_t size = x.type.count(), results = plan.result.count();
    Kernel kernel;
    kernel.results = {plan.result};
    kernel.scratchBytes = static_cast<std::size_t>(results) * sizeof(float);
    kernel.run = [=](const Run& run) {
        const float* from = run.in<float>(x);
        float* const top = run.scratch<float>();
        float* const to = run.out<float>();
        reduceAll<Largest>(plan, size, from, top);
        for (std::int64_t i = 0; i < results; ++i) {
            if (!std::isfinite(top[i])) top[i] = 0; // infinity - infinity isn't a number
            to[i] = 0;
        }
        // Visits the elements in the order of the memory, with a nested loop for each group of dimensions.
        const auto walk = [&](const auto& self, std::size_t depth, std::int64_t offset) -> void {
            if (depth == plan.groups.size()) {
                to[offset] += exponential(*from++ - top[offset]);
                return;
            }
            const ReductionPlan::Group& group = plan.groups[depth];
            if (depth + 1 == plan.groups.size() && group.isReduced) {
                to[offset] += sumOfExponentials(from, top[offset], group.size);
                from += group.size;
                return;
            }
            for (std::int64_t i = 0; i < group.size; ++i) self(self, depth + 1, offset + i * group.step);
        };
        if (size > 0) walk(walk, 0, 0);
        for (std::int64_t i = 0; i < results; ++i) to[i] = logarithm(to[i]) + top[i];
    };
    return kernel;
}

/// The lines of elements along an axis of "x". In a matrix, these are its rows or its columns.
struct Lines {
    Operand x;
    std::size_t axis = 0;
    std::int64_t length = 1; ///< elements in a line
    std::int64_t outer = 1;  ///< the product of the sizes before the axis
    std::int64_t step = 1;   ///< from element to element in a line: the product of the sizes after the axis

    std::int64_t count() const { return outer * step; } ///< number of lines
    /// Returns the index of a line's first element.
    std::int64_t startOf(std::int64_t line) const { return startOf(line, length); }
    /// Does the same for a result whose lines have another length.
    std::int64_t startOf(std::int64_t line, std::int64_t lineLength) const {
        return line / step * lineLength * step + line % step;
    }

    /// `defaultAxis` is used if the argument "axis" is missing.
    Lines(Call& call, std::int64_t defaultAxis) : x(call.input("x")) {
        const Shape& shape = x.type.shape;
        if (shape.empty()) call.refuse("its input must not be a scalar");
        const auto rank = static_cast<std::int64_t>(shape.size());
        axis = call.has("axis")
                   ? call.axis(shape.size())
                   : static_cast<std::size_t>(defaultAxis < 0 ? defaultAxis + rank : defaultAxis);
        outer = product(shape, 0, axis);
        length = shape[axis];
        step = product(shape, axis + 1);
    }
};

/// Returns the index of the largest or smallest element along an axis: the first one if several are equal.
/// `Operation` is `Largest` or `Smallest`.
template<typename Operation, typename T>
Kernel indexOfBest(const Lines& lines, Shape result) {
    Kernel kernel;
    kernel.results = {{Kind::integer, std::move(result)}};
    kernel.run = [=](const Run& run) {
        const T* const from = run.in<T>(lines.x);
        Integer* const to = run.out<Integer>();
        parallelFor(lines.count(), Cost{lines.length}, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t i = first; i < last; ++i) {
                const T* const x = from + lines.startOf(i);
                std::int64_t best = 0;
                if (lines.step == 1) {
                    best = std::find(x, x + lines.length, reduceToOne<Operation>(x, lines.length)) - x;
                    if (best == lines.length) best = 0; // all elements are NaN
                } else {
                    for (std::int64_t j = 1; j < lines.length; ++j) { // `combine` returns the better element
                        const T bestSoFar = x[best * lines.step];
                        if (Operation::combine(bestSoFar, x[j * lines.step]) != bestSoFar) best = j;
                    }
                }
                to[i] = static_cast<Integer>(best);
            }
        });
    };
    return kernel;
}

template<typename Operation>
Kernel reduceToIndex(Call& call) {
    const Lines lines(call, /*defaultAxis*/ -1);
    if (lines.length == 0) call.refuse("its input is a scalar or empty");
    Shape result = lines.x.type.shape;
    if (call.boolean("keep_dims", false))
        result[lines.axis] = 1;
    else
        result.erase(result.begin() + static_cast<std::ptrdiff_t>(lines.axis));
    return lines.x.type.kind == Kind::real ? indexOfBest<Operation, float>(lines, std::move(result))
                                           : indexOfBest<Operation, Integer>(lines, std::move(result));
}

/// Returns the sum of all elements so far, for each element along an axis. Floating-point numbers are added
/// up in double precision, because some lines are very long. For example, models that synthesise sound add up
/// the steps of an oscillator to get its phase.
template<typename T>
Kernel cumulativeSum(const Lines& lines, bool isExclusive, bool isReverse) {
    Kernel kernel;
    kernel.results = {lines.x.type};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        const std::int64_t step = isReverse ? -lines.step : lines.step;
        for (std::int64_t i = 0; i < lines.count(); ++i) {
            std::int64_t index = lines.startOf(i);
            if (isReverse) index += (lines.length - 1) * lines.step;
            using Wide = std::conditional_t<std::is_integral_v<T>, T, double>;
            Wide sum = 0;
            for (std::int64_t j = 0; j < lines.length; ++j, index += step) {
                const Wide next = sumOf<Wide>(sum, run.in<T>(lines.x)[index]);
                run.out<T>()[index] = static_cast<T>(isExclusive ? sum : next);
                sum = next;
            }
        }
    };
    return kernel;
}

Kernel cumsum(Call& call) {
    const Lines lines(call, /*defaultAxis*/ 0);
    const bool isExclusive = call.boolean("exclusive", false), isReverse = call.boolean("reverse", false);
    return lines.x.type.kind == Kind::real ? cumulativeSum<float>(lines, isExclusive, isReverse)
                                           : cumulativeSum<Integer>(lines, isExclusive, isReverse);
}

// Sorting. The keys are 64-bit integers, with the bits of an element in the upper half and its index in the
// lower half. So equal elements keep their order, and NaN can be sorted.

std::int64_t sortKey(AnyElement element, Kind kind, bool isAscending, std::int64_t index) {
    if (kind == Kind::real) {
        if (std::bit_cast<float>(element) == 0) element = 0; // -0 and 0 are equal
        // The bits of negative numbers grow with the absolute value, so all but the sign are inverted.
        if (element < 0) element ^= std::numeric_limits<AnyElement>::max();
    }
    return std::int64_t{isAscending ? element : ~element} * (std::int64_t{1} << 32) + index;
}

/// Returns the `taken` smallest or largest elements along an axis: their values, their indices, or both.
Kernel sorted(const Lines& lines, std::int64_t taken, bool isAscending, bool givesValues, bool givesIndices) {
    Kernel kernel;
    Shape shape = lines.x.type.shape;
    shape[lines.axis] = taken;
    if (givesValues) kernel.results.push_back({lines.x.type.kind, shape});
    if (givesIndices) kernel.results.push_back({Kind::integer, shape});
    kernel.scratchBytes = static_cast<std::size_t>(lines.length) * sizeof(std::int64_t);
    kernel.run = [=](const Run& run) {
        std::int64_t* const keys = run.scratch<std::int64_t>();
        for (std::int64_t i = 0; i < lines.count(); ++i) {
            const AnyElement* const from = run.in<AnyElement>(lines.x) + lines.startOf(i);
            for (std::int64_t j = 0; j < lines.length; ++j)
                keys[j] = sortKey(from[j * lines.step], lines.x.type.kind, isAscending, j);
            // A partial sort is faster if only a few elements are taken.
            if (taken * 8 < lines.length)
                std::partial_sort(keys, keys + taken, keys + lines.length);
            else
                std::sort(keys, keys + lines.length);
            std::int64_t to = lines.startOf(i, taken);
            for (std::int64_t j = 0; j < taken; ++j, to += lines.step) {
                const std::int64_t index = keys[j] & 0xFFFFFFFF; // the lower half
                if (givesValues) run.out<AnyElement>()[to] = from[index * lines.step];
                if (givesIndices) run.out<Integer>(givesValues ? 1 : 0)[to] = static_cast<Integer>(index);
            }
        }
    };
    return kernel;
}

Kernel argsort(Call& call) {
    const Lines lines(call, /*defaultAxis*/ -1);
    return sorted(lines, lines.length, call.boolean("ascending", false), /*givesValues*/ false,
                  /*givesIndices*/ true);
}

Kernel topk(Call& call) {
    const Lines lines(call, /*defaultAxis*/ -1);
    const std::int64_t given = call.integer("k", 1), taken = given == -1 ? lines.length : given;
    if (taken < 0 || taken > lines.length) call.refuse("\"k\" is out of range");
    const bool givesIndices = call.operation().results.size() > 1;
    return sorted(lines, taken, call.boolean("ascending", false), /*givesValues*/ true, givesIndices);
}

} // namespace

void addReductions(KernelTable& table) {
    table["argsort"] = argsort;
    table["cumsum"] = cumsum;
    table["reduce_argmax"] = reduceToIndex<Largest>;
    table["reduce_argmin"] = reduceToIndex<Smallest>;
    table["reduce_l1_norm"] = reduce<SumOfMagnitudes>;
    table["reduce_l2_norm"] = reduce<EuclideanNorm>;
    table["reduce_log_sum"] = reduce<LogOfSum>;
    table["reduce_log_sum_exp"] = reduceLogSumExp;
    table["reduce_max"] = reduce<Largest>;
    table["reduce_mean"] = reduce<Mean>;
    table["reduce_min"] = reduce<Smallest>;
    table["reduce_prod"] = reduce<Product>;
    table["reduce_sum"] = reduce<Sum>;
    table["reduce_sum_square"] = reduce<SumOfSquares>;
    table["topk"] = topk;
}

} // namespace platform::network
