#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/Models/Kernels/RealFunctions.h"
#include "Platform/Models/Kernels/Shapes.h"
#include "Platform/Models/Kernels/Softmax.h"

#include <cmath>

namespace platform::network {
namespace {

/// What a function such as `exponential` costs for each element. The rest of an activation hardly counts.
constexpr Cost functionCost = 8;

/// Computes x · Φ(x), where Φ is the cumulative normal distribution, or an approximation of it. In the
/// constants, 0.70710678 is √½ and 0.79788456 is √(2/π).
Kernel gelu(Call& call) {
    const std::string mode = call.text("mode", "EXACT");
    if (mode == "EXACT")
        return eachReal(call, functionCost,
                        [](float x) { return 0.5f * x * (1 + errorFunction(x * 0.70710678f)); });
    if (mode == "TANH_APPROXIMATION")
        return eachReal(call, functionCost, [](float x) {
            return 0.5f * x * (1 + hyperbolicTangent(0.79788456f * (x + 0.044715f * x * x * x)));
        });
    if (mode == "SIGMOID_APPROXIMATION")
        return eachReal(call, functionCost, [](float x) { return x * logistic(1.702f * x); });
    call.refuse("the mode \"" + mode + "\" is unknown");
}

/// Returns log(1 + e^x), in a form that doesn't overflow for large x.
float softplus(float x) { return (x > 0 ? x : 0) + logarithm(1 + exponential(-std::fabs(x))); }

/// An argument with one number per channel (the second dimension of "x"), or a single one for all channels.
struct ChannelParameter {
    Operand operand;
    bool isCommon; ///< the same for all channels

    ChannelParameter(Call& call, const char* name)
        : operand(realInput(call, name)), isCommon(operand.type.count() == 1) {
        const Shape shape = call.typeOf("x").shape;
        if (shape.size() < 2 || (!isCommon && operand.type.count() != shape[1]))
            call.refuse("it needs one number per channel");
    }
    float of(std::int64_t channel, const Run& run) const {
        return run.in<float>(operand)[isCommon ? 0 : channel];
    }
};

/// Applies a function to all elements of each channel. functionOf(channel, run) returns this function.
template<typename FunctionOf>
Kernel perChannel(Call& call, FunctionOf functionOf) {
    const Operand x = realInput(call, "x");
    const Shape& shape = x.type.shape;
    const std::int64_t channels = shape[1], inner = product(shape, 2);
    Kernel kernel;
    kernel.results = {x.type};
    kernel.mayOverwriteInput = true;
    kernel.run = [=](const Run& run) {
        const float* const from = run.in<float>(x);
        float* const to = run.out<float>();
        parallelFor(shape[0] * channels, Cost{inner}, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t plane = first; plane < last; ++plane)
                applyToEach(from + plane * inner, to + plane * inner, inner,
                            functionOf(plane % channels, run));
        });
    };
    return kernel;
}

Kernel prelu(Call& call) {
    const ChannelParameter slopes(call, "alpha");
    return perChannel(call, [=](std::int64_t channel, const Run& run) {
        return [slope = slopes.of(channel, run)](float x) { return x > 0 ? x : slope * x; };
    });
}

Kernel parametricSoftplus(Call& call) {
    const ChannelParameter alphas(call, "alpha"), betas(call, "beta");
    return perChannel(call, [=](std::int64_t channel, const Run& run) {
        return [alpha = alphas.of(channel, run), beta = betas.of(channel, run)](float x) {
            return alpha * softplus(beta * x);
        };
    });
}

/// Computes the softmax along an axis: exponentials, divided by their sum.
Kernel softmax(Call& call) {
    const Operand x = realInput(call, "x");
    const Shape& shape = x.type.shape;
    const std::size_t axis = call.has("axis") ? call.axis(shape.size()) : shape.size() - 1;
    if (shape.empty()) call.refuse("its input must not be a scalar");
    const std::int64_t outer = product(shape, 0, axis), size = shape[axis], inner = product(shape, axis + 1);
    Kernel kernel;
    kernel.results = {x.type};
    kernel.mayOverwriteInput = true;
    if (size * inner == 0) {
        kernel.run = [](const Run&) {};
        return kernel;
    }
    kernel.run = [=](const Run& run) {
        const float* const from = run.in<float>(x);
        float* const to = run.out<float>();
        constexpr Cost elementCost = functionCost + 2; // the exponentials are also added up and divided
        if (inner == 1) { // elements along the axis are adjacent: "x" is a matrix whose rows are normalised
            parallelFor(outer, size * elementCost, [&](std::int64_t first, std::int64_t last) {
                softmaxRows(from + first * size, to + first * size, last - first, size);
            });
            return;
        }
        // "x" consists of `outer` matrices with `inner` columns, which are normalised in blocks of up to 64.
        constexpr std::int64_t width = 64;
        const std::int64_t blocks = (inner + width - 1) / width; // in each matrix
        const Cost blockCost = size * width * elementCost;
        parallelFor(outer * blocks, blockCost, [&](std::int64_t first, std::int64_t last) {
            for (std::int64_t block = first; block < last; ++block) {
                const std::int64_t matrix = block / blocks, column = block % blocks * width;
                const std::int64_t offset = matrix * size * inner + column;
                softmaxColumns(from + offset, to + offset, size, inner, std::min(width, inner - column));
            }
        });
    };
    return kernel;
}

} // namespace

void addActivations(KernelTable& table) {
    // Models call the parameters of all activations "alpha" and "beta".
    table["clamped_relu"] = [](Call& call) {
        const float alpha = call.real("alpha"), beta = call.real("beta");
        return eachReal(call, Cost{1}, [=](float x) {
            const float y = x < 0 ? alpha * x : x;
            return y > beta ? beta : y;
        });
    };
    table["elu"] = [](Call& call) {
        const float alpha = call.real("alpha", 1);
        return eachReal(call, functionCost,
                        [=](float x) { return x > 0 ? x : alpha * (exponential(x) - 1); });
    };
    table["gelu"] = gelu;
    table["leaky_relu"] = [](Call& call) {
        const float alpha = call.real("alpha", 0.01f);
        return eachReal(call, Cost{1}, [=](float x) { return x > 0 ? x : alpha * x; });
    };
    table["linear_activation"] = [](Call& call) {
        const float alpha = call.real("alpha", 1), beta = call.real("beta", 0);
        return eachReal(call, Cost{1}, [=](float x) { return alpha * x + beta; });
    };
    table["prelu"] = prelu;
    table["relu"] = [](Call& call) { return eachReal(call, Cost{1}, [](float x) { return x < 0 ? 0 : x; }); };
    table["relu6"] = [](Call& call) {
        return eachReal(call, Cost{1}, [](float x) { return x < 0 ? 0 : x > 6 ? 6 : x; });
    };
    table["scaled_tanh"] = [](Call& call) {
        const float alpha = call.real("alpha", 1), beta = call.real("beta", 1);
        return eachReal(call, functionCost, [=](float x) { return alpha * hyperbolicTangent(beta * x); });
    };
    table["sigmoid"] = [](Call& call) {
        return eachReal(call, functionCost, [](float x) { return logistic(x); });
    };
    table["sigmoid_hard"] = [](Call& call) {
        const float alpha = call.real("alpha", 0.2f), beta = call.real("beta", 0.5f);
        return eachReal(call, Cost{1}, [=](float x) {
            const float y = alpha * x + beta;
            return y < 0 ? 0 : y > 1 ? 1 : y;
        });
    };
    table["silu"] = [](Call& call) {
        return eachReal(call, functionCost, [](float x) { return x * logistic(x); });
    };
    table["softmax"] = softmax;
    table["softplus"] = [](Call& call) {
        return eachReal(call, 2 * functionCost, [](float x) { return softplus(x); });
    };
    table["softplus_parametric"] = parametricSoftplus;
    table["softsign"] = [](Call& call) {
        return eachReal(call, Cost{2}, [](float x) { return x / (1 + std::fabs(x)); });
    };
    table["thresholded_relu"] = [](Call& call) {
        const float alpha = call.real("alpha", 1);
        return eachReal(call, Cost{1}, [=](float x) { return x < alpha ? 0 : x; });
    };
}

} // namespace platform::network
