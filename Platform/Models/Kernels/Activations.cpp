#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/RealFunctions.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Kernels/Softmax.h"

#include <array>
#include <cmath>
#include <limits>
#include <utility>

namespace platform::network {
namespace {

/// Computes x · Φ(x), where Φ is the cumulative normal distribution, or an approximation of it. In the
/// constants, 0.70710678 is √½ and 0.79788456 is √(2/π).
Kernel gelu(Call& call) {
    const std::string mode = call.text("mode", "EXACT");
    if (mode == "EXACT")
        return eachReal(call, 8, [](float x) { return 0.5f * x * (1 + errorFunction(x * 0.70710678f)); });
    if (mode == "TANH_APPROXIMATION")
        return eachReal(call, 8, [](float x) {
            return 0.5f * x * (1 + hyperbolicTangent(0.79788456f * (x + 0.044715f * x * x * x)));
        });
    if (mode == "SIGMOID_APPROXIMATION")
        return eachReal(call, 8, [](float x) { return x * logistic(1.702f * x); });
    call.refuse("the mode \"" + mode + "\" is unknown");
}

/// Returns log(1 + e^x), in a form that doesn't overflow for large x.
float softplus(float x) { return (x > 0 ? x : 0) + logarithm(1 + exponential(-std::fabs(x))); }

/// Applies a function that has other parameters for each channel (the second dimension of "x"). Each of
/// `arguments` holds one number per channel, or a single one for all channels.
template<typename Function, std::size_t... i>
Kernel perChannel(Call& call, const std::array<const char*, sizeof...(i)>& arguments,
                  std::index_sequence<i...>, Function function) {
    const Operand x = realInput(call, "x");
    const Shape& shape = x.type.shape;
    const std::array<Operand, sizeof...(i)> given{realInput(call, arguments[i])...};
    std::array<std::int64_t, sizeof...(i)> counts{given[i].type.count()...};
    for (const std::int64_t count : counts)
        if (shape.size() < 2 || (count != 1 && count != shape[1]))
            call.refuse("it needs one number a channel");
    const std::int64_t channels = shape[1], inner = product(shape, 2);
    Kernel kernel;
    kernel.results = {x.type};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        const float* const from = run.in<float>(x);
        float* const to = run.out<float>();
        parallelFor(shape[0] * channels, inner, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t row = first; row < last; ++row)
                applyToEach(from + row * inner, to + row * inner, inner,
                            [=, ... numbers = run.in<float>(given[i])[counts[i] == 1 ? 0 : row % channels]](
                                float element) { return function(element, numbers...); });
        });
    };
    return kernel;
}

Kernel prelu(Call& call) {
    return perChannel(call, {"alpha"}, std::make_index_sequence<1>(),
                      [](float x, float slope) { return x > 0 ? x : slope * x; });
}

Kernel parametricSoftplus(Call& call) {
    return perChannel(call, {"alpha", "beta"}, std::make_index_sequence<2>(),
                      [](float x, float alpha, float beta) { return alpha * softplus(beta * x); });
}

/// Computes the softmax along an axis: exponentials, divided by their sum.
Kernel softmax(Call& call) {
    const Operand x = realInput(call, "x");
    const Shape& shape = x.type.shape;
    const std::size_t axis = call.has("axis") ? call.axis(shape.size()) : shape.size() - 1;
    if (shape.empty()) call.refuse("a single number has no axis");
    std::int64_t outer = 1, inner = 1;
    for (std::size_t i = 0; i < axis; ++i) outer *= shape[i];
    for (std::size_t i = axis + 1; i < shape.size(); ++i) inner *= shape[i];
    const std::int64_t count = shape[axis];
    Kernel kernel;
    kernel.results = {x.type};
    kernel.mayOverwriteInput = true;
    if (count * inner == 0) {
        kernel.run = [](const Run&) {};
        return kernel;
    }
    kernel.run = [=](const Run& run) {
        const float* const from = run.in<float>(x);
        float* const to = run.out<float>();
        // Along the last dimension, the elements of a row are adjacent. Along any other, 64 columns are
        // processed together. An exponential costs about 10 simple operations.
        if (inner == 1) {
            parallelFor(outer, count * 10, [&](std::int64_t first, std::int64_t last) {
                softmaxRows(from + first * count, to + first * count, last - first, count);
            });
            return;
        }
        constexpr std::int64_t width = 64;
        const std::int64_t blocks = (inner + width - 1) / width;
        parallelFor(outer * blocks, count * width * 10, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t i = first; i < last; ++i) {
                const std::int64_t column = i % blocks * width, offset = i / blocks * count * inner + column;
                softmaxColumns(from + offset, to + offset, count, inner, std::min(width, inner - column));
            }
        });
    };
    return kernel;
}

} // namespace

void addActivations(KernelTable& table) {
    // The second argument of `eachReal` is the approximate cost of an element, in simple operations. Models
    // call the parameters of all activations "alpha" and "beta".
    table["clamped_relu"] = [](Call& call) {
        const float alpha = call.real("alpha"), beta = call.real("beta");
        return eachReal(call, 1, [=](float x) {
            const float y = x < 0 ? alpha * x : x;
            return y > beta ? beta : y;
        });
    };
    table["elu"] = [](Call& call) {
        const float alpha = call.real("alpha", 1);
        return eachReal(call, 8, [=](float x) { return x > 0 ? x : alpha * (exponential(x) - 1); });
    };
    table["gelu"] = gelu;
    table["leaky_relu"] = [](Call& call) {
        const float alpha = call.real("alpha", 0.01f);
        return eachReal(call, 1, [=](float x) { return x > 0 ? x : alpha * x; });
    };
    table["linear_activation"] = [](Call& call) {
        const float alpha = call.real("alpha", 1), beta = call.real("beta", 0);
        return eachReal(call, 1, [=](float x) { return alpha * x + beta; });
    };
    table["prelu"] = prelu;
    table["relu"] = [](Call& call) { return eachReal(call, 1, [](float x) { return x < 0 ? 0 : x; }); };
    table["relu6"] = [](Call& call) {
        return eachReal(call, 1, [](float x) { return x < 0 ? 0 : x > 6 ? 6 : x; });
    };
    table["scaled_tanh"] = [](Call& call) {
        const float alpha = call.real("alpha", 1), beta = call.real("beta", 1);
        return eachReal(call, 8, [=](float x) { return alpha * hyperbolicTangent(beta * x); });
    };
    table["sigmoid"] = [](Call& call) { return eachReal(call, 8, [](float x) { return logistic(x); }); };
    table["sigmoid_hard"] = [](Call& call) {
        const float alpha = call.real("alpha", 0.2f), beta = call.real("beta", 0.5f);
        return eachReal(call, 1, [=](float x) {
            const float y = alpha * x + beta;
            return y < 0 ? 0 : y > 1 ? 1 : y;
        });
    };
    table["silu"] = [](Call& call) { return eachReal(call, 8, [](float x) { return x * logistic(x); }); };
    table["softmax"] = softmax;
    table["softplus"] = [](Call& call) { return eachReal(call, 16, [](float x) { return softplus(x); }); };
    table["softplus_parametric"] = parametricSoftplus;
    table["softsign"] = [](Call& call) {
        return eachReal(call, 2, [](float x) { return x / (1 + std::fabs(x)); });
    };
    table["thresholded_relu"] = [](Call& call) {
        const float alpha = call.real("alpha", 1);
        return eachReal(call, 1, [=](float x) { return x < alpha ? 0 : x; });
    };
}

} // namespace platform::network
