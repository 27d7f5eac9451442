#include "Platform/Models/Kernels/Elementwise.h"
#include "Platform/System/Random.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace platform::network {
namespace {

/// Returns a generator of random numbers. If `seed` is negative, the numbers differ in every prediction;
/// otherwise they are always the same.
std::mt19937 generator(std::int64_t seed) {
    return std::mt19937(
        static_cast<std::uint32_t>(seed < 0 ? SystemRandom()() : static_cast<std::uint64_t>(seed)));
}

template<typename Distribution>
Kernel numbers(Call& call, const Distribution& distribution) {
    Kernel kernel;
    kernel.results = {{Kind::real, call.integers("shape")}};
    const std::int64_t count = kernel.results[0].count(), seed = call.integer("seed", -1);
    kernel.run = [=](const Run& run) {
        auto random = generator(seed);
        Distribution next = distribution;
        float* const to = run.out<float>();
        for (std::int64_t i = 0; i < count; ++i) to[i] = next(random);
    };
    return kernel;
}

/// Draws random classes. The last dimension of "x" holds the probability of each class, or its logarithm
/// ("logits").
Kernel categorical(Call& call) {
    const Operand x = realInput(call, "x");
    const std::string mode = call.text("mode", "logits");
    if (mode != "logits" && mode != "probs") call.refuse("its mode is unknown");
    if (x.type.shape.empty() || x.type.shape.back() < 1) call.refuse("its input is a scalar or empty");
    const std::int64_t classes = x.type.shape.back(), size = call.integer("size", 1),
                       seed = call.integer("seed", -1), rows = x.type.count() / classes;
    Shape shape = x.type.shape;
    shape.back() = size;
    const bool givesReals = isReal(call.declared().element);
    Kernel kernel;
    kernel.results = {{givesReals ? Kind::real : Kind::integer, std::move(shape)}};
    (void)kernel.results[0].count(); // throws if it is impossibly large
    kernel.scratchBytes = static_cast<std::size_t>(classes) * sizeof(double);
    kernel.run = [=, isLogits = mode == "logits"](const Run& run) {
        auto random = generator(seed);
        auto* const sums = run.scratch<double>(); // of the probabilities up to each class
        for (std::int64_t row = 0; row < rows; ++row) {
            const float* const given = run.in<float>(x) + row * classes;
            const float greatest = *std::max_element(given, given + classes);
            double sum = 0; // so far; the final sum needn't be 1
            for (std::int64_t i = 0; i < classes; ++i) {
                sum += isLogits ? std::exp(static_cast<double>(given[i] - greatest)) : given[i];
                sums[i] = sum;
            }
            for (std::int64_t i = row * size; i < (row + 1) * size; ++i) {
                const double drawn = std::uniform_real_distribution<double>(0, 1)(random) * sum;
                const std::int64_t chosen =
                    std::min(std::upper_bound(sums, sums + classes, drawn) - sums, classes - 1);
                if (givesReals)
                    run.out<float>()[i] = static_cast<float>(chosen);
                else
                    run.out<std::int32_t>()[i] = static_cast<std::int32_t>(chosen);
            }
        }
    };
    return kernel;
}

} // namespace

void addRandomNumbers(KernelTable& table) {
    table["random_categorical"] = categorical;
    table["random_normal"] = [](Call& call) {
        const float deviation = call.real("stddev", 1);
        if (!(deviation >= 0)) call.refuse("its standard deviation is negative");
        // std::normal_distribution doesn't allow a deviation of 0.
        const float mean = call.real("mean", 0);
        if (deviation == 0) return numbers(call, [mean](auto&) { return mean; });
        return numbers(call, std::normal_distribution<float>(mean, deviation));
    };
    table["random_uniform"] = [](Call& call) {
        const float low = call.real("low", 0), high = call.real("high", 1);
        if (!(low <= high && std::isfinite(high - low))) call.refuse("its range is invalid");
        return numbers(call, std::uniform_real_distribution<float>(low, high));
    };
}

} // namespace platform::network
