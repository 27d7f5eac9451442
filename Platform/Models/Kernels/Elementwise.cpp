#include "Platform/Models/Kernels/Elementwise.h"

#include "Platform/Models/Kernels/RealFunctions.h"

#include <cmath>
#include <limits>
#include <set>
#include <string>

namespace platform::network {
namespace {

using Integer = std::int32_t;

// Two operands.

/// Combines rows of two operands, one of which may repeat a single element. `run` is the length of a row.
template<bool xVaries, bool yVaries, typename From, typename To, typename Function>
LAVENA_VECTORIZED void combineRows(const From* x, std::int64_t xStep, const From* y, std::int64_t yStep,
                                   To* to, std::int64_t rows, std::int64_t run, Function function) {
    for (std::int64_t row = 0; row < rows; ++row, x += xStep, y += yStep, to += run) {
        if constexpr (!xVaries) {
            const From repeated = *x;
#pragma GCC ivdep
            for (std::int64_t i = 0; i < run; ++i) to[i] = function(repeated, y[i]);
        } else if constexpr (!yVaries) {
            const From repeated = *y;
#pragma GCC ivdep
            for (std::int64_t i = 0; i < run; ++i) to[i] = function(x[i], repeated);
        } else {
#pragma GCC ivdep
            for (std::int64_t i = 0; i < run; ++i) to[i] = function(x[i], y[i]);
        }
    }
}

template<typename From, typename To, typename Function>
Kernel combine(Call& call, const Operand& x, const Operand& y, std::int64_t cost, Function function) {
    const Broadcast<2> plan(call, {&x.type.shape, &y.type.shape});
    Kernel kernel;
    kernel.results = {{std::is_same_v<To, float> ? Kind::real : Kind::integer, plan.shape}};
    kernel.mayOverwriteInput = std::is_same_v<From, To>;
    // Chooses the loop for these operands. A step of 0 means that the operand repeats a single element.
    const auto rows = plan.step[0] == 0   ? combineRows<false, true, From, To, Function>
                      : plan.step[1] == 0 ? combineRows<true, false, From, To, Function>
                                          : combineRows<true, true, From, To, Function>;
    kernel.run = [=](const Run& run) {
        const From* const from[2] = {run.in<From>(x), run.in<From>(y)};
        To* const to = run.out<To>();
        plan.walk(cost, [&](const auto& at, std::int64_t place, std::int64_t count, std::int64_t length) {
            rows(from[0] + at[0], plan.rowStep[0], from[1] + at[1], plan.rowStep[1], to + place, count,
                 length, function);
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
Kernel arithmetic(Call& call, std::int64_t cost, OnReals onReals, OnIntegers onIntegers) {
    const auto [x, y] = operands(call);
    return x.type.kind == Kind::real ? combine<float, float>(call, x, y, cost, onReals)
                                     : combine<Integer, Integer>(call, x, y, cost, onIntegers);
}

template<typename Function>
Kernel comparison(Call& call, Function function) {
    const auto [x, y] = operands(call);
    return x.type.kind == Kind::real ? combine<float, Integer>(call, x, y, 1, function)
                                     : combine<Integer, Integer>(call, x, y, 1, function);
}

template<typename Function>
Kernel logic(Call& call, Function function) {
    const auto [x, y] = operands(call);
    if (x.type.kind != Kind::integer) call.refuse("it takes booleans");
    return combine<Integer, Integer>(call, x, y, 1, function);
}

// Integers that overflow wrap around, except in powers, and a division by zero gives zero.

Integer wrapped(std::int64_t value) { return static_cast<Integer>(value); }

std::int64_t floorOfQuotient(std::int64_t x, std::int64_t y) {
    if (y == 0) return 0;
    return x / y - (x % y != 0 && (x < 0) != (y < 0) ? 1 : 0);
}

float remainder(float x, float y) {
    const float rest = std::fmod(x, y);
    return rest != 0 && (rest < 0) != (y < 0) ? rest + y : rest;
}

Integer integerFrom(float x) {
    constexpr float limit = 2147483648.0f;
    const float inside = x >= -limit && x < limit ? x : 0;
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
    Kernel kernel;
    kernel.results = {x.type};
    kernel.views = {{x, 0}};
    return kernel;
}

/// Returns the kernel of an operation that changes only fractions, such as `floor`.
template<typename Function>
Kernel rounding(Call& call, Function function) {
    return call.typeOf("x").kind == Kind::real ? eachElement<float, float>(call, 1, function)
                                               : identity(call);
}

template<typename OnReals, typename OnIntegers>
Kernel unaryArithmetic(Call& call, OnReals onReals, OnIntegers onIntegers) {
    return call.typeOf("x").kind == Kind::real ? eachElement<float, float>(call, 1, onReals)
                                               : eachElement<Integer, Integer>(call, 1, onIntegers);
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
        return eachElement<Integer, float>(call, 1, [](Integer i) { return static_cast<float>(i); });
    const auto toInteger = [&](auto narrowed) {
        return isReal
                   ? eachElement<float, Integer>(call, 1, [=](float f) { return narrowed(integerFrom(f)); })
                   : eachElement<Integer, Integer>(call, 1, narrowed);
    };
    if (to == "bool")
        return isReal ? eachElement<float, Integer>(call, 1, [](float f) { return Integer{f != 0}; })
                      : eachElement<Integer, Integer>(call, 1, [](Integer i) { return Integer{i != 0}; });
    if (to == "int8") return toInteger([](Integer i) { return Integer{static_cast<std::int8_t>(i)}; });
    if (to == "uint8") return toInteger([](Integer i) { return Integer{static_cast<std::uint8_t>(i)}; });
    if (!wide.contains(to)) call.refuse("the type \"" + to + "\" is unknown");
    return toInteger([](Integer i) { return i; });
}

Kernel clip(Call& call) {
    if (call.typeOf("x").kind == Kind::integer) {
        const Integer low = integerFrom(call.real("alpha"));
        const Integer high = integerFrom(call.real("beta"));
        return eachElement<Integer, Integer>(call, 1, [=](Integer i) {
            return i < low ? low : i > high ? high : i;
        });
    }
    const float low = call.real("alpha"), high = call.real("beta");
    return eachElement<float, float>(call, 1, [=](float x) { return x < low ? low : x > high ? high : x; });
}

// Three operands.

template<bool conditionVaries, bool aVaries, bool bVaries>
LAVENA_VECTORIZED void selectRows(const Integer* condition, const Integer* a, const Integer* b,
                                  const std::array<std::int64_t, 3>& steps, Integer* to, std::int64_t rows,
                                  std::int64_t run) {
    for (std::int64_t row = 0; row < rows; ++row) {
        const Integer repeatedCondition = *condition, repeatedA = *a, repeatedB = *b;
#pragma GCC ivdep
        for (std::int64_t i = 0; i < run; ++i) {
            const Integer fromA = aVaries ? a[i] : repeatedA, fromB = bVaries ? b[i] : repeatedB;
            to[i] = (conditionVaries ? condition[i] : repeatedCondition) != 0 ? fromA : fromB;
        }
        condition += steps[0], a += steps[1], b += steps[2], to += run;
    }
}

Kernel select(Call& call) {
    const Operand condition = call.input("cond"), a = call.input("a"), b = call.input("b");
    if (condition.type.kind != Kind::integer) call.refuse("\"cond\" takes booleans");
    if (a.type.kind != b.type.kind) call.refuse("\"a\" and \"b\" have different element types");
    const Broadcast<3> plan(call, {&condition.type.shape, &a.type.shape, &b.type.shape});
    using Rows = void (*)(const Integer*, const Integer*, const Integer*, const std::array<std::int64_t, 3>&,
                          Integer*, std::int64_t, std::int64_t);
    static constexpr Rows variants[8] = {selectRows<false, false, false>, selectRows<false, false, true>,
                                         selectRows<false, true, false>,  selectRows<false, true, true>,
                                         selectRows<true, false, false>,  selectRows<true, false, true>,
                                         selectRows<true, true, false>,   selectRows<true, true, true>};
    // Each step is 0 or 1, and `variants` has one function for each combination.
    const Rows rows = variants[plan.step[0] * 4 + plan.step[1] * 2 + plan.step[2]];
    Kernel kernel;
    kernel.results = {{a.type.kind, plan.shape}};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        // Only the bits of the elements are moved, whatever their type.
        const Integer* const from[3] = {run.in<Integer>(condition), run.in<Integer>(a), run.in<Integer>(b)};
        Integer* const to = run.out<Integer>();
        plan.walk(1, [&](const auto& at, std::int64_t place, std::int64_t count, std::int64_t length) {
            rows(from[0] + at[0], from[1] + at[1], from[2] + at[2], plan.rowStep, to + place, count, length);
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

    // The second argument of `eachReal` is the approximate cost of an element, in simple operations.
    table["cos"] = [](Call& call) { return eachReal(call, 16, [](float x) { return cosine(x); }); };
    table["sin"] = [](Call& call) { return eachReal(call, 16, [](float x) { return sine(x); }); };
    table["erf"] = [](Call& call) { return eachReal(call, 8, [](float x) { return errorFunction(x); }); };
    table["exp"] = [](Call& call) { return eachReal(call, 8, [](float x) { return exponential(x); }); };
    table["exp2"] = [](Call& call) { return eachReal(call, 64, [](float x) { return std::exp2(x); }); };
    table["tanh"] = [](Call& call) {
        return eachReal(call, 8, [](float x) { return hyperbolicTangent(x); });
    };
    static const std::pair<const char*, Prepare> rare[] = {
        {"acos", [](Call& call) { return eachReal(call, 64, [](float x) { return std::acos(x); }); }},
        {"asin", [](Call& call) { return eachReal(call, 64, [](float x) { return std::asin(x); }); }},
        {"atan", [](Call& call) { return eachReal(call, 64, [](float x) { return std::atan(x); }); }},
        {"atanh", [](Call& call) { return eachReal(call, 64, [](float x) { return std::atanh(x); }); }},
        {"cosh", [](Call& call) { return eachReal(call, 64, [](float x) { return std::cosh(x); }); }},
        {"sinh", [](Call& call) { return eachReal(call, 64, [](float x) { return std::sinh(x); }); }},
        {"tan", [](Call& call) { return eachReal(call, 64, [](float x) { return std::tan(x); }); }}};
    table.insert(std::begin(rare), std::end(rare));
    table["sqrt"] = [](Call& call) { return eachReal(call, 4, [](float x) { return std::sqrt(x); }); };
    table["log"] = [](Call& call) {
        const float epsilon = call.real("epsilon", 1e-45f);
        return eachReal(call, 8, [=](float x) { return logarithm(x + epsilon); });
    };
    table["rsqrt"] = [](Call& call) {
        const float epsilon = call.real("epsilon", 1e-12f);
        return eachReal(call, 4, [=](float x) { return 1 / std::sqrt(x + epsilon); });
    };
    table["inverse"] = [](Call& call) {
        const float epsilon = call.real("epsilon", 1e-4f);
        return eachReal(call, 2, [=](float x) { return 1 / (x + epsilon); });
    };
    table["logical_not"] = [](Call& call) {
        if (call.typeOf("x").kind != Kind::integer) call.refuse("it takes booleans");
        return eachElement<Integer, Integer>(call, 1, [](Integer i) { return Integer{i == 0}; });
    };
}

/// The second argument of `arithmetic` is the approximate cost of an element, in simple operations.
void addBinary(KernelTable& table) {
    table["add"] = [](Call& call) {
        return arithmetic(
            call, 1, [](float x, float y) { return x + y; },
            [](Integer x, Integer y) { return wrapped(std::int64_t{x} + y); });
    };
    table["sub"] = [](Call& call) {
        return arithmetic(
            call, 1, [](float x, float y) { return x - y; },
            [](Integer x, Integer y) { return wrapped(std::int64_t{x} - y); });
    };
    table["mul"] = [](Call& call) {
        return arithmetic(
            call, 1, [](float x, float y) { return x * y; },
            [](Integer x, Integer y) { return wrapped(std::int64_t{x} * y); });
    };
    table["real_div"] = [](Call& call) {
        return arithmetic(
            call, 2, [](float x, float y) { return x / y; },
            [](Integer x, Integer y) { return y == 0 ? 0 : wrapped(std::int64_t{x} / y); });
    };
    table["floor_div"] = [](Call& call) {
        return arithmetic(
            call, 4, [](float x, float y) { return std::floor(x / y); },
            [](Integer x, Integer y) { return wrapped(floorOfQuotient(x, y)); });
    };
    table["mod"] = [](Call& call) {
        return arithmetic(
            call, 32, [](float x, float y) { return remainder(x, y); },
            [](Integer x, Integer y) { return y == 0 ? 0 : wrapped(x - y * floorOfQuotient(x, y)); });
    };
    table["pow"] = [](Call& call) {
        return arithmetic(
            call, 32, [](float x, float y) { return y == 2 ? x * x : std::pow(x, y); },
            [](Integer x, Integer y) { return power(x, y); });
    };
    table["maximum"] = [](Call& call) {
        const auto larger = [](auto x, auto y) { return x < y ? y : x; };
        return arithmetic(call, 1, larger, larger);
    };
    table["minimum"] = [](Call& call) {
        const auto smaller = [](auto x, auto y) { return x > y ? y : x; };
        return arithmetic(call, 1, smaller, smaller);
    };

    table["equal"] = [](Call& call) {
        return comparison(call, [](auto x, auto y) { return Integer{x == y}; });
    };
    table["not_equal"] = [](Call& call) {
        return comparison(call, [](auto x, auto y) { return Integer{x != y}; });
    };
    table["greater"] = [](Call& call) {
        return comparison(call, [](auto x, auto y) { return Integer{x > y}; });
    };
    table["greater_equal"] = [](Call& call) {
        return comparison(call, [](auto x, auto y) { return Integer{x >= y}; });
    };
    table["less"] = [](Call& call) {
        return comparison(call, [](auto x, auto y) { return Integer{x < y}; });
    };
    table["less_equal"] = [](Call& call) {
        return comparison(call, [](auto x, auto y) { return Integer{x <= y}; });
    };

    table["logical_and"] = [](Call& call) {
        return logic(call, [](Integer x, Integer y) { return (x != 0) & (y != 0); });
    };
    table["logical_or"] = [](Call& call) {
        return logic(call, [](Integer x, Integer y) { return (x != 0) | (y != 0); });
    };
    table["logical_xor"] = [](Call& call) {
        return logic(call, [](Integer x, Integer y) { return (x != 0) ^ (y != 0); });
    };
}

} // namespace

Operand realInput(Call& call, std::string_view argument) {
    Operand operand = call.input(argument);
    if (operand.type.kind != Kind::real) call.refuse("\"" + std::string(argument) + "\" must hold fractions");
    return operand;
}

void addElementwise(KernelTable& table) {
    addUnary(table);
    addBinary(table);
    table["select"] = select;
}

} // namespace platform::network
