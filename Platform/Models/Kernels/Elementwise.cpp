#include "Platform/Models/Kernels/Elementwise.h"

#include "Platform/Models/Kernels/RealFunctions.h"

#include <cmath>
#include <functional>
#include <limits>
#include <set>
#include <string>

namespace platform::network {
namespace {

using Integer = std::int32_t;

// Two operands.

/// Combines rows of two operands. An operand that doesn't vary within a row repeats a single element. `xStep`
/// and `yStep` lead from row to row.
template<bool xVaries, bool yVaries, typename From, typename To, typename Function>
LAVENA_VECTORIZED void combineRows(const From* x, std::int64_t xStep, const From* y, std::int64_t yStep,
                                   To* to, std::int64_t rows, std::int64_t rowLength, Function function) {
    for (std::int64_t row = 0; row < rows; ++row, x += xStep, y += yStep, to += rowLength) {
        if constexpr (!xVaries) {
            const From repeated = *x;
#pragma GCC ivdep
            for (std::int64_t i = 0; i < rowLength; ++i) to[i] = function(repeated, y[i]);
        } else if constexpr (!yVaries) {
            const From repeated = *y;
#pragma GCC ivdep
            for (std::int64_t i = 0; i < rowLength; ++i) to[i] = function(x[i], repeated);
        } else {
#pragma GCC ivdep
            for (std::int64_t i = 0; i < rowLength; ++i) to[i] = function(x[i], y[i]);
        }
    }
}

/// Returns a kernel that applies `function` to each pair of elements of two operands.
template<typename From, typename To, typename Function>
Kernel combine(Call& call, const Operand& x, const Operand& y, Cost cost, Function function) {
    const Broadcast<2> plan(call, {&x.type.shape, &y.type.shape});
    Kernel kernel;
    kernel.results = {{std::is_same_v<To, float> ? Kind::real : Kind::integer, plan.shape}};
    kernel.mayOverwriteInput = std::is_same_v<From, To>;
    const bool xVaries = plan.elementSteps[0] != 0, yVaries = plan.elementSteps[1] != 0;
    const auto combineGroup = !xVaries   ? combineRows<false, true, From, To, Function>
                              : !yVaries ? combineRows<true, false, From, To, Function>
                                         : combineRows<true, true, From, To, Function>;
    kernel.run = [=](const Run& run) {
        const From* const from[2] = {run.in<From>(x), run.in<From>(y)};
        To* const to = run.out<To>();
        plan.forEachRowGroup(cost, [&](const auto& group) {
            combineGroup(from[0] + group.starts[0], plan.rowSteps[0], from[1] + group.starts[1],
                         plan.rowSteps[1], to + group.resultOffset, group.rows, group.rowLength, function);
        });
    };
    return kernel;
}

struct Operands {
    Operand x, y;
};

Operands operands(Call& call) {
    Operands both{call.input("x"), call.input("y")};
    if (both.x.type.kind != both.y.type.kind) call.refuse("\"x\" and \"y\" have different element types");
    return both;
}

/// Returns the kernel of an operation that has separate functions for floating-point numbers and for
/// integers.
template<typename OnReals, typename OnIntegers>
Kernel arithmetic(Call& call, Cost cost, OnReals onReals, OnIntegers onIntegers) {
    const auto [x, y] = operands(call);
    return x.type.kind == Kind::real ? combine<float, float>(call, x, y, cost, onReals)
                                     : combine<Integer, Integer>(call, x, y, cost, onIntegers);
}

/// `Relation` is a function object of the standard library, such as std::less<>.
template<typename Relation>
Kernel comparison(Call& call) {
    const auto [x, y] = operands(call);
    const auto compare = [](auto a, auto b) { return Integer{Relation()(a, b)}; };
    return x.type.kind == Kind::real ? combine<float, Integer>(call, x, y, Cost{1}, compare)
                                     : combine<Integer, Integer>(call, x, y, Cost{1}, compare);
}

/// `Operator` is a function object of the standard library, such as std::bit_and<>.
template<typename Operator>
Kernel logic(Call& call) {
    const auto [x, y] = operands(call);
    if (x.type.kind != booleanKind) call.refuse("its input must hold booleans");
    return combine<Integer, Integer>(call, x, y, Cost{1},
                                     [](Integer a, Integer b) { return Operator()(a != 0, b != 0); });
}

// Integers that overflow wrap around, except in powers, and a division by zero gives zero.

Integer wrapped(std::int64_t value) { return static_cast<Integer>(value); }

/// `Operator` is a function object of the standard library, such as std::plus<>.
template<typename Operator>
Kernel simpleArithmetic(Call& call) {
    return arithmetic(call, Cost{1}, Operator(), [](Integer x, Integer y) {
        return wrapped(Operator()(std::int64_t{x}, std::int64_t{y}));
    });
}

std::int64_t floorOfQuotient(std::int64_t x, std::int64_t y) {
    if (y == 0) return 0;
    // Integer division rounds towards 0, which is up if the quotient is negative.
    const bool isRoundedUp = x % y != 0 && (x < 0) != (y < 0);
    return x / y - (isRoundedUp ? 1 : 0);
}

/// Returns the remainder with the sign of y, unlike `std::fmod`.
float flooredRemainder(float x, float y) {
    const float rest = std::fmod(x, y);
    return rest != 0 && (rest < 0) != (y < 0) ? rest + y : rest;
}

/// Truncates a number. One that is out of range becomes the nearest integer, and NaN becomes 0.
Integer integerFrom(float x) {
    constexpr float limit = 2147483648.0f;                 // 2^31
    const float inside = x >= -limit && x < limit ? x : 0; // vectorised loops convert it for every x
    return x >= limit   ? std::numeric_limits<Integer>::max()
           : x < -limit ? std::numeric_limits<Integer>::min()
                        : static_cast<Integer>(inside);
}

Integer power(Integer x, Integer y) {
    const double result = std::pow(static_cast<double>(x), static_cast<double>(y));
    return static_cast<Integer>(std::clamp(result, -2147483648.0, 2147483647.0));
}

// One operand.

Kernel identity(Call& call) {
    const Operand x = call.input("x");
    return Kernel{.results = {x.type}, .views = {{.input = x}}};
}

/// Returns the kernel of an operation that rounds floating-point numbers and leaves integers as they are.
template<typename Function>
Kernel rounding(Call& call, Function function) {
    return call.typeOf("x").kind == Kind::real ? eachElement<float, float>(call, Cost{1}, function)
                                               : identity(call);
}

/// Returns the kernel of a function that is applied to each floating-point number.
template<float (*function)(float), Cost cost>
Kernel realFunction(Call& call) {
    return eachReal(call, cost, [](float x) { return function(x); });
}

template<typename OnReals, typename OnIntegers>
Kernel unaryArithmetic(Call& call, OnReals onReals, OnIntegers onIntegers) {
    return call.typeOf("x").kind == Kind::real ? eachElement<float, float>(call, Cost{1}, onReals)
                                               : eachElement<Integer, Integer>(call, Cost{1}, onIntegers);
}

Kernel cast(Call& call) {
    static const std::set<std::string, std::less<>> reals{"fp16", "fp32", "fp64", "bf16"};
    // Casts to these types keep the value. Many models cast every index to 16 bits without knowing whether it
    // fits.
    static const std::set<std::string, std::less<>> wide{"int16",  "int32",  "int64",
                                                         "uint16", "uint32", "uint64"};
    const std::string to = call.text("dtype");
    const bool isReal = call.typeOf("x").kind == Kind::real;
    if (isReal ? reals.contains(to) : wide.contains(to)) return identity(call);
    if (reals.contains(to))
        return eachElement<Integer, float>(call, Cost{1}, [](Integer i) { return static_cast<float>(i); });
    const auto toInteger = [&](auto narrowed) {
        return isReal ? eachElement<float, Integer>(call, Cost{1},
                                                    [=](float f) { return narrowed(integerFrom(f)); })
                      : eachElement<Integer, Integer>(call, Cost{1}, narrowed);
    };
    if (to == "bool")
        return isReal
                   ? eachElement<float, Integer>(call, Cost{1}, [](float f) { return Integer{f != 0}; })
                   : eachElement<Integer, Integer>(call, Cost{1}, [](Integer i) { return Integer{i != 0}; });
    if (to == "int8") return toInteger([](Integer i) { return Integer{static_cast<std::int8_t>(i)}; });
    if (to == "uint8") return toInteger([](Integer i) { return Integer{static_cast<std::uint8_t>(i)}; });
    if (!wide.contains(to)) call.refuse("the type \"" + to + "\" is unknown");
    return toInteger([](Integer i) { return i; });
}

Kernel clip(Call& call) {
    if (call.typeOf("x").kind == Kind::integer) {
        const Integer low = integerFrom(call.real("alpha"));
        const Integer high = integerFrom(call.real("beta"));
        return eachElement<Integer, Integer>(call, Cost{1}, [=](Integer i) {
            return i < low ? low : i > high ? high : i;
        });
    }
    const float low = call.real("alpha"), high = call.real("beta");
    return eachElement<float, float>(call, Cost{1}, [=](float x) {
        return x < low ? low : x > high ? high : x;
    });
}

// Three operands.

/// Takes each element from `a` or `b`, depending on the condition. `steps` lead from row to row.
template<bool conditionVaries, bool aVaries, bool bVaries>
LAVENA_VECTORIZED void selectRows(const Integer* condition, const AnyElement* a, const AnyElement* b,
                                  const std::array<std::int64_t, 3>& steps, AnyElement* to, std::int64_t rows,
                                  std::int64_t rowLength) {
    for (std::int64_t row = 0; row < rows; ++row) {
        const Integer repeatedCondition = *condition;
        const AnyElement repeatedA = *a, repeatedB = *b;
#pragma GCC ivdep
        for (std::int64_t i = 0; i < rowLength; ++i) {
            const AnyElement fromA = aVaries ? a[i] : repeatedA, fromB = bVaries ? b[i] : repeatedB;
            to[i] = (conditionVaries ? condition[i] : repeatedCondition) != 0 ? fromA : fromB;
        }
        condition += steps[0];
        a += steps[1];
        b += steps[2];
        to += rowLength;
    }
}

Kernel select(Call& call) {
    const Operand condition = call.input("cond"), a = call.input("a"), b = call.input("b");
    if (condition.type.kind != booleanKind) call.refuse("\"cond\" must hold booleans");
    if (a.type.kind != b.type.kind) call.refuse("\"a\" and \"b\" have different element types");
    const Broadcast<3> plan(call, {&condition.type.shape, &a.type.shape, &b.type.shape});
    static constexpr decltype(&selectRows<true, true, true>) variants[8] = {
        selectRows<false, false, false>, selectRows<false, false, true>, selectRows<false, true, false>,
        selectRows<false, true, true>,   selectRows<true, false, false>, selectRows<true, false, true>,
        selectRows<true, true, false>,   selectRows<true, true, true>};
    // Each step is 0 or 1, and `variants` has one function for each combination.
    const auto selectGroup =
        variants[plan.elementSteps[0] * 4 + plan.elementSteps[1] * 2 + plan.elementSteps[2]];
    Kernel kernel;
    kernel.results = {{a.type.kind, plan.shape}};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        plan.forEachRowGroup(Cost{1}, [&](const auto& group) {
            selectGroup(run.in<Integer>(condition) + group.starts[0], run.in<AnyElement>(a) + group.starts[1],
                        run.in<AnyElement>(b) + group.starts[2], plan.rowSteps,
                        run.out<AnyElement>() + group.resultOffset, group.rows, group.rowLength);
        });
    };
    return kernel;
}

void addUnary(KernelTable& table) {
    table["abs"] = [](Call& call) {
        return unaryArithmetic(
            call, [](float x) { return std::fabs(x); },
            [](Integer i) { return wrapped(i < 0 ? -std::int64_t{i} : std::int64_t{i}); });
    };
    table["sign"] = [](Call& call) {
        return unaryArithmetic(
            call, [](float x) { return x > 0   ? 1.0f
                                       : x < 0 ? -1.0f
                                               : x; },
            [](Integer i) { return Integer{i > 0} - Integer{i < 0}; });
    };
    table["square"] = [](Call& call) {
        return unaryArithmetic(
            call, [](float x) { return x * x; }, [](Integer i) { return wrapped(std::int64_t{i} * i); });
    };
    table["threshold"] = [](Call& call) {
        const float least = call.real("alpha");
        const Integer leastInteger = integerFrom(least);
        return unaryArithmetic(
            call, [=](float x) { return x < least ? least : x; },
            [=](Integer i) { return i < leastInteger ? leastInteger : i; });
    };
    table["clip"] = clip;
    table["cast"] = cast;
    table["identity"] = identity;

    table["ceil"] = [](Call& call) { return rounding(call, [](float x) { return std::ceil(x); }); };
    table["floor"] = [](Call& call) { return rounding(call, [](float x) { return std::floor(x); }); };
    table["round"] = [](Call& call) { return rounding(call, [](float x) { return std::nearbyint(x); }); };

    // Costs are approximate numbers of simple operations, such as additions.
    table["cos"] = realFunction<cosine, Cost{16}>;
    table["erf"] = realFunction<errorFunction, Cost{8}>;
    table["exp"] = realFunction<exponential, Cost{8}>;
    table["sin"] = realFunction<sine, Cost{16}>;
    table["sqrt"] = realFunction<std::sqrt, Cost{4}>;
    table["tanh"] = realFunction<hyperbolicTangent, Cost{8}>;
    // The C library takes much longer, but models rarely use these functions.
    constexpr Cost libraryCost = 64;
    table["acos"] = realFunction<std::acos, libraryCost>;
    table["asin"] = realFunction<std::asin, libraryCost>;
    table["atan"] = realFunction<std::atan, libraryCost>;
    table["atanh"] = realFunction<std::atanh, libraryCost>;
    table["cosh"] = realFunction<std::cosh, libraryCost>;
    table["exp2"] = realFunction<std::exp2, libraryCost>;
    table["sinh"] = realFunction<std::sinh, libraryCost>;
    table["tan"] = realFunction<std::tan, libraryCost>;
    table["log"] = [](Call& call) {
        const float epsilon = call.real("epsilon", 1e-45f); // the smallest number above 0, to avoid log(0)
        return eachReal(call, Cost{8}, [=](float x) { return logarithm(x + epsilon); });
    };
    table["rsqrt"] = [](Call& call) {
        const float epsilon = call.real("epsilon", 1e-12f);
        return eachReal(call, Cost{4}, [=](float x) { return 1 / std::sqrt(x + epsilon); });
    };
    table["inverse"] = [](Call& call) {
        const float epsilon = call.real("epsilon", 1e-4f);
        return eachReal(call, Cost{2}, [=](float x) { return 1 / (x + epsilon); });
    };
    table["logical_not"] = [](Call& call) {
        if (call.typeOf("x").kind != booleanKind) call.refuse("its input must hold booleans");
        return eachElement<Integer, Integer>(call, Cost{1}, [](Integer i) { return Integer{i == 0}; });
    };
}

void addBinary(KernelTable& table) {
    table["add"] = simpleArithmetic<std::plus<>>;
    table["sub"] = simpleArithmetic<std::minus<>>;
    table["mul"] = simpleArithmetic<std::multiplies<>>;
    // Costs are approximate numbers of simple operations, such as additions. The quotient of integers is an
    // integer, too, rounded towards 0.
    table["real_div"] = [](Call& call) {
        return arithmetic(
            call, Cost{2}, [](float x, float y) { return x / y; },
            [](Integer x, Integer y) { return y == 0 ? 0 : wrapped(std::int64_t{x} / y); });
    };
    table["floor_div"] = [](Call& call) {
        return arithmetic(
            call, Cost{4}, [](float x, float y) { return std::floor(x / y); },
            [](Integer x, Integer y) { return wrapped(floorOfQuotient(x, y)); });
    };
    table["mod"] = [](Call& call) {
        return arithmetic(
            call, Cost{32}, [](float x, float y) { return flooredRemainder(x, y); },
            [](Integer x, Integer y) { return y == 0 ? 0 : wrapped(x - y * floorOfQuotient(x, y)); });
    };
    table["pow"] = [](Call& call) {
        return arithmetic(
            call, Cost{32}, [](float x, float y) { return y == 2 ? x * x : std::pow(x, y); },
            [](Integer x, Integer y) { return power(x, y); });
    };
    table["maximum"] = [](Call& call) {
        const auto larger = [](auto x, auto y) { return x < y ? y : x; };
        return arithmetic(call, Cost{1}, larger, larger);
    };
    table["minimum"] = [](Call& call) {
        const auto smaller = [](auto x, auto y) { return x > y ? y : x; };
        return arithmetic(call, Cost{1}, smaller, smaller);
    };

    table["equal"] = comparison<std::equal_to<>>;
    table["not_equal"] = comparison<std::not_equal_to<>>;
    table["greater"] = comparison<std::greater<>>;
    table["greater_equal"] = comparison<std::greater_equal<>>;
    table["less"] = comparison<std::less<>>;
    table["less_equal"] = comparison<std::less_equal<>>;

    table["logical_and"] = logic<std::bit_and<>>;
    table["logical_or"] = logic<std::bit_or<>>;
    table["logical_xor"] = logic<std::bit_xor<>>;
}

} // namespace

void requireReals(const Call& call, std::string_view argument) {
    if (call.typeOf(argument).kind != Kind::real)
        call.refuse("\"" + std::string(argument) + "\" must hold floating-point numbers");
}

Operand realInput(Call& call, std::string_view argument) {
    requireReals(call, argument);
    return call.input(argument);
}

void addElementwise(KernelTable& table) {
    addUnary(table);
    addBinary(table);
    table["select"] = select;
}

} // namespace platform::network
