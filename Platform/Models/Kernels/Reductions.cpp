#include "Platform/Models/Kernels/Kernels.h"
#include "Platform/Models/Kernels/Parallel.h"
#include "Platform/Models/Kernels/RealFunctions.h"
#include "Platform/Models/Kernels/Shapes.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <set>
#include <type_traits>
#include <utility>
#include <vector>

namespace platform::network {
namespace {

using Integer = std::int32_t;

// Each of the following structs describes a reduction, such as a sum. A result begins as `start`. `map`
// converts each element, and `combine` joins it with the result so far. `finish` converts the final result,
// given the number of elements.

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

struct Sum {
    template<typename T>
    static constexpr T start = 0;
    template<typename T>
    static T map(T x) {
        return x;
    }
    template<typename T>
    static T combine(T a, T b) {
        return sumOf(a, b);
    }
    template<typename T>
    static T finish(T x, std::int64_t) {
        return x;
    }
};
struct Mean : Sum {
    template<typename T>
    static T finish(T x, std::int64_t count) {
        return static_cast<T>(x / static_cast<T>(count));
    }
};
struct LogOfSum : Sum {
    template<typename T>
    static T finish(T x, std::int64_t) {
        return static_cast<T>(std::log(x));
    }
};
struct SumOfSquares : Sum {
    template<typename T>
    static T map(T x) {
        return productOf(x, x);
    }
};
struct SumOfMagnitudes : Sum {
    template<typename T>
    static T map(T x) {
        return x < 0 ? productOf(x, T{-1}) : x;
    }
};
struct EuclideanNorm : SumOfSquares {
    template<typename T>
    static T finish(T x, std::int64_t) {
        return static_cast<T>(std::sqrt(x));
    }
};
struct Product : Sum {
    template<typename T>
    static constexpr T start = 1;
    template<typename T>
    static T combine(T a, T b) {
        return productOf(a, b);
    }
};
struct Largest : Sum {
    template<typename T>
    static constexpr T start = std::is_integral_v<T> ? std::numeric_limits<T>::min()
                                                     : -std::numeric_limits<T>::infinity();
    template<typename T>
    static T combine(T a, T b) {
        return a < b ? b : a;
    }
};
struct Smallest : Sum {
    template<typename T>
    static constexpr T start = std::is_integral_v<T> ? std::numeric_limits<T>::max()
                                                     : std::numeric_limits<T>::infinity();
    template<typename T>
    static T combine(T a, T b) {
        return a > b ? b : a;
    }
};

/// Reduces adjacent elements to a single one. There are 16 partial results, which don't depend on each other,
/// so the loop is vectorised.
template<typename Operation, typename T>
LAVENA_VECTORIZED T reduceRun(const T* x, std::int64_t count) {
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

/// The dimensions of a tensor, in groups of neighbours. The dimensions of a group are either all reduced or
/// all kept.
struct Groups {
    struct Group {
        std::int64_t size;
        bool isReduced;
        std::int64_t step; ///< in the result
    };
    std::vector<Group> groups;
    TensorType result;
    std::int64_t reducedCount = 1; ///< elements per result

    explicit Groups(Call& call, const TensorType& x) : result{x.kind, {}} {
        const std::size_t rank = x.shape.size();
        const auto chosen = call.has("axes") ? axes(call, rank) : std::set<std::size_t>{};
        const bool keepsDimensions = call.boolean("keep_dims", false);
        for (std::size_t i = 0; i < rank; ++i) {
            const bool isReduced = !call.has("axes") || chosen.contains(i);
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
        for (auto group = groups.rbegin(); group != groups.rend(); ++group)
            if (!group->isReduced) group->step = std::exchange(step, step * group->size);
    }
};

/// Reduces the dimensions in the groups from index `depth` on. `x` has `size` elements in these groups.
template<typename Operation, typename T>
void reduceGroups(const std::vector<Groups::Group>& groups, std::size_t depth, std::int64_t size, const T* x,
                  T* to) {
    const Groups::Group& group = groups[depth];
    if (depth + 1 == groups.size()) {
        if (group.isReduced)
            *to = Operation::combine(*to, reduceRun<Operation>(x, group.size));
        else
            reduceElementwise<Operation>(x, to, group.size);
        return;
    }
    const std::int64_t inner = size / group.size;
    for (std::int64_t i = 0; i < group.size; ++i)
        reduceGroups<Operation>(groups, depth + 1, inner, x + i * inner, to + i * group.step);
}

template<typename Operation, typename T>
void reduceAll(const Groups& plan, std::int64_t size, const T* x, T* to) {
    const std::int64_t results = plan.result.count();
    std::fill_n(to, results, Operation::template start<T>);
    if (size == 0) return;
    const auto& groups = plan.groups;
    if (groups.empty()) {
        *to = Operation::combine(*to, Operation::map(*x));
    } else if (!groups[0].isReduced && groups.size() > 1) {
        // The parts of the first group have separate results.
        const std::int64_t inner = size / groups[0].size;
        parallelFor(groups[0].size, inner, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t i = first; i < last; ++i)
                reduceGroups<Operation>(groups, 1, inner, x + i * inner, to + i * groups[0].step);
        });
    } else if (groups.size() == 2) {
        // Rows are added up, for example. Each thread gets some of the columns.
        parallelFor(groups[1].size, groups[0].size, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t row = 0; row < groups[0].size; ++row)
                reduceElementwise<Operation>(x + row * groups[1].size + first, to + first, last - first);
        });
    } else {
        reduceGroups<Operation>(groups, 0, size, x, to);
    }
}

template<typename Operation, typename T>
Kernel reduceAs(const Groups& plan, const Operand& x) {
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
    const Groups plan(call, x.type);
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
    if (x.type.kind != Kind::real) call.refuse("it takes fractions");
    const Groups plan(call, x.type);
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
            if (!std::isfinite(top[i])) top[i] = 0;
            to[i] = 0;
        }
        // Visits the elements in order, one group of dimensions inside the other.
        const auto walk = [&](const auto& self, std::size_t depth, std::int64_t offset) -> void {
            if (depth == plan.groups.size()) {
                to[offset] += exponential(*from++ - top[offset]);
                return;
            }
            const Groups::Group& group = plan.groups[depth];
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

/// One dimension of a tensor. `count` is its size, `outer` and `inner` are the numbers of elements before and
/// after it.
struct Axis {
    Operand x;
    std::int64_t outer = 1, count = 1, inner = 1;
    std::size_t index = 0;

    explicit Axis(Call& call, std::int64_t fallback) : x(call.input("x")) {
        const Shape& shape = x.type.shape;
        if (shape.empty()) call.refuse("a single number has no axis");
        const auto rank = static_cast<std::int64_t>(shape.size());
        index = call.has("axis") ? call.axis(shape.size())
                                 : static_cast<std::size_t>(fallback < 0 ? fallback + rank : fallback);
        for (std::size_t i = 0; i < index; ++i) outer *= shape[i];
        count = shape[index];
        for (std::size_t i = index + 1; i < shape.size(); ++i) inner *= shape[i];
    }
};

/// Returns the index of the largest or smallest element along an axis: the first one if several are equal.
/// `Operation` is `Largest` or `Smallest`.
template<typename Operation, typename T>
Kernel indexOfBest(const Axis& axis, Shape result) {
    Kernel kernel;
    kernel.results = {{Kind::integer, std::move(result)}};
    kernel.run = [=](const Run& run) {
        const T* const from = run.in<T>(axis.x);
        Integer* const to = run.out<Integer>();
        parallelFor(axis.outer * axis.inner, axis.count, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t i = first; i < last; ++i) {
                // The first element of line i. The elements of a line are `inner` apart.
                const T* const x = from + i / axis.inner * axis.count * axis.inner + i % axis.inner;
                std::int64_t best = 0;
                if (axis.inner == 1) {
                    best = std::find(x, x + axis.count, reduceRun<Operation>(x, axis.count)) - x;
                    if (best == axis.count) best = 0;
                } else {
                    for (std::int64_t j = 1; j < axis.count; ++j)
                        if (Operation::combine(x[best * axis.inner], x[j * axis.inner]) !=
                            x[best * axis.inner])
                            best = j;
                }
                to[i] = static_cast<Integer>(best);
            }
        });
    };
    return kernel;
}

template<typename Operation>
Kernel reduceArg(Call& call) {
    const Axis axis(call, -1);
    if (axis.count == 0) call.refuse("there is nothing to choose from");
    Shape result = axis.x.type.shape;
    if (call.boolean("keep_dims", false))
        result[axis.index] = 1;
    else
        result.erase(result.begin() + static_cast<std::ptrdiff_t>(axis.index));
    return axis.x.type.kind == Kind::real ? indexOfBest<Operation, float>(axis, std::move(result))
                                          : indexOfBest<Operation, Integer>(axis, std::move(result));
}

/// Returns the sum of all elements so far, for each element along an axis. Fractions are added up in double
/// precision, because the phase of an oscillator is the sum of all previous steps.
template<typename T>
Kernel cumulativeSum(const Axis& axis, bool isExclusive, bool isReverse) {
    Kernel kernel;
    kernel.results = {axis.x.type};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        const std::int64_t step = isReverse ? -axis.inner : axis.inner;
        for (std::int64_t i = 0; i < axis.outer * axis.inner; ++i) {
            // The first element of line i. The elements of a line are `inner` apart.
            std::int64_t at = i / axis.inner * axis.count * axis.inner + i % axis.inner;
            if (isReverse) at += (axis.count - 1) * axis.inner;
            using Wide = std::conditional_t<std::is_integral_v<T>, T, double>;
            Wide sum = 0;
            for (std::int64_t j = 0; j < axis.count; ++j, at += step) {
                const Wide next = sumOf<Wide>(sum, run.in<T>(axis.x)[at]);
                run.out<T>()[at] = static_cast<T>(isExclusive ? sum : next);
                sum = next;
            }
        }
    };
    return kernel;
}

Kernel cumsum(Call& call) {
    const Axis axis(call, 0);
    const bool isExclusive = call.boolean("exclusive", false), isReverse = call.boolean("reverse", false);
    return axis.x.type.kind == Kind::real ? cumulativeSum<float>(axis, isExclusive, isReverse)
                                          : cumulativeSum<Integer>(axis, isExclusive, isReverse);
}

// Sorting. An element and its index form one 64-bit integer, the key. So equal elements keep their order, and
// NaN can be sorted.

std::int64_t sortKey(Integer element, Kind kind, bool isAscending, std::int64_t index) {
    if (kind == Kind::real) {
        if (std::bit_cast<float>(element) == 0) element = 0; // -0 and 0 are equal
        // Among negative numbers, the bits grow with the absolute value, so they are inverted.
        element ^= element >> 31 & std::numeric_limits<Integer>::max();
    }
    return std::int64_t{isAscending ? element : ~element} * (std::int64_t{1} << 32) + index;
}

/// Returns the `taken` smallest or largest elements along an axis: their values, their indices, or both.
Kernel sorted(const Axis& axis, std::int64_t taken, bool isAscending, bool givesValues, bool givesIndices) {
    Kernel kernel;
    Shape shape = axis.x.type.shape;
    shape[axis.index] = taken;
    if (givesValues) kernel.results.push_back({axis.x.type.kind, shape});
    if (givesIndices) kernel.results.push_back({Kind::integer, shape});
    kernel.scratchBytes = static_cast<std::size_t>(axis.count) * sizeof(std::int64_t);
    kernel.run = [=](const Run& run) {
        std::int64_t* const keys = run.scratch<std::int64_t>();
        for (std::int64_t i = 0; i < axis.outer * axis.inner; ++i) {
            // The first element of line i. The elements of a line are `inner` apart.
            const Integer* const from =
                run.in<Integer>(axis.x) + i / axis.inner * axis.count * axis.inner + i % axis.inner;
            for (std::int64_t j = 0; j < axis.count; ++j)
                keys[j] = sortKey(from[j * axis.inner], axis.x.type.kind, isAscending, j);
            // A partial sort is faster if only a few elements are taken.
            if (taken * 8 < axis.count)
                std::partial_sort(keys, keys + taken, keys + axis.count);
            else
                std::sort(keys, keys + axis.count);
            std::int64_t to = i / axis.inner * taken * axis.inner + i % axis.inner;
            for (std::int64_t j = 0; j < taken; ++j, to += axis.inner) {
                const std::int64_t index = keys[j] & 0xFFFFFFFF;
                if (givesValues) run.out<Integer>()[to] = from[index * axis.inner];
                if (givesIndices) run.out<Integer>(givesValues ? 1 : 0)[to] = static_cast<Integer>(index);
            }
        }
    };
    return kernel;
}

Kernel argsort(Call& call) {
    const Axis axis(call, -1);
    return sorted(axis, axis.count, call.boolean("ascending", false), false, true);
}

Kernel topk(Call& call) {
    const Axis axis(call, -1);
    const std::int64_t given = call.integer("k", 1), taken = given == -1 ? axis.count : given;
    if (taken < 0 || taken > axis.count) call.refuse("\"k\" is more than there is");
    return sorted(axis, taken, call.boolean("ascending", false), true, call.operation().results.size() > 1);
}

} // namespace

void addReductions(KernelTable& table) {
    table["argsort"] = argsort;
    table["cumsum"] = cumsum;
    table["reduce_argmax"] = reduceArg<Largest>;
    table["reduce_argmin"] = reduceArg<Smallest>;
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
