#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/RealFunctions.h"
#include "Platform/Models/Kernels/Softmax.h"

#include <cmath>
#include <limits>

namespace platform::network {
namespace {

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

LAVENA_VECTORIZED void preluRows(const float* x, const float* alpha, std::int64_t channels,
                                 std::int64_t inner, float* to, std::int64_t first, std::int64_t last) {
    for (std::int64_t row = first; row < last; ++row) {
        const float slope = alpha[row % channels];
#pragma GCC ivdep
        for (std::int64_t i = row * inner; i < (row + 1) * inner; ++i) to[i] = x[i] > 0 ? x[i] : slope * x[i];
    }
}

/// One slope a channel, the second dimension.
Kernel prelu(Call& call) {
    const Operand x = realInput(call, "x"), alpha = realInput(call, "alpha");
    const Shape& shape = x.type.shape;
    const std::int64_t slopes = alpha.type.count();
    if (shape.size() < 2 || (slopes != 1 && slopes != shape[1]))
        call.refuse("\"alpha\" needs one number a channel");
    std::int64_t inner = 1;
    for (std::size_t i = 2; i < shape.size(); ++i) inner *= shape[i];
    Kernel kernel;
    kernel.results = {x.type};
    kernel.mayOverwriteInput = true;
    const std::int64_t rows = shape[0] * shape[1];
    kernel.run = [=](const Run& run) {
        const float* const from = run.in<float>(x);
        const float* const slope = run.in<float>(alpha);
        float* const to = run.out<float>();
        parallelFor(rows, inner, [&](std::int64_t first, std::int64_t last) {
            preluRows(from, slope, slopes, inner, to, first, last);
        });
    };
    return kernel;
}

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
    table["elu"] = [](Call& call) {
        const float alpha = call.real("alpha", 1);
        return eachReal(call, 8, [=](float x) { return x > 0 ? x : alpha * (exponential(x) - 1); });
    };
    table["gelu"] = gelu;
    table["leaky_relu"] = [](Call& call) {
        const float alpha = call.real("alpha", 0.01f);
        return eachReal(call, 1, [=](float x) { return x > 0 ? x : alpha * x; });
    };
    table["prelu"] = prelu;
    table["relu"] = [](Call& call) { return eachReal(call, 1, [](float x) { return x < 0 ? 0 : x; }); };
    table["relu6"] = [](Call& call) {
        return eachReal(call, 1, [](float x) { return x < 0 ? 0 : x > 6 ? 6 : x; });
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
    table["softplus"] = [](Call& call) {
        return eachReal(call, 16,
                        [](float x) { return (x > 0 ? x : 0) + logarithm(1 + exponential(-std::fabs(x))); });
    };
    table["softsign"] = [](Call& call) {
        return eachReal(call, 2, [](float x) { return x / (1 + std::fabs(x)); });
    };
}

} // namespace platform::network
