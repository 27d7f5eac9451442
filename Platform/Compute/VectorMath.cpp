// CMakeLists.txt lets the compiler reorder the sums in this file; otherwise it couldn't vectorise them.
#include "Platform/Compute/VectorMath.h"

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <limits>

// Compiles a function twice: for processors that have the features of x86-64-v3, such as 256-bit vector
// registers, and for all others. The right version is selected when the program starts.
#if defined(__x86_64__)
#define LAVENA_TARGET_CLONES __attribute__((target_clones("arch=x86-64-v3", "default")))
#else
#define LAVENA_TARGET_CLONES
#endif

namespace platform {
namespace {

LAVENA_TARGET_CLONES float sumOf(const float* values, std::size_t count) {
    float total = 0;
    for (std::size_t i = 0; i < count; ++i) total += values[i];
    return total;
}

LAVENA_TARGET_CLONES double sumOf(const double* values, std::size_t count) {
    double total = 0;
    for (std::size_t i = 0; i < count; ++i) total += values[i];
    return total;
}

LAVENA_TARGET_CLONES float dot(const float* a, const float* b, std::size_t count) {
    float total = 0;
    for (std::size_t i = 0; i < count; ++i) total += a[i] * b[i];
    return total;
}

LAVENA_TARGET_CLONES double dot(const double* a, const double* b, std::size_t count) {
    double total = 0;
    for (std::size_t i = 0; i < count; ++i) total += a[i] * b[i];
    return total;
}

LAVENA_TARGET_CLONES double sumOfSquares(const float* values, std::size_t count) {
    double total = 0;
    for (std::size_t i = 0; i < count; ++i) total += static_cast<double>(values[i]) * values[i];
    return total;
}

/// Returns the bits of the absolute value. Such bits have the same order as the numbers, and the compiler can
/// compare them in parallel because they are integers.
std::int32_t magnitudeBits(float value) { return std::bit_cast<std::int32_t>(value) & 0x7fffffff; }

LAVENA_TARGET_CLONES float maxMagnitude(const float* values, std::size_t count) {
    std::int32_t bits = 0;
    for (std::size_t i = 0; i < count; ++i) bits = std::max(bits, magnitudeBits(values[i]));
    return std::bit_cast<float>(bits);
}

LAVENA_TARGET_CLONES float minMagnitude(const float* values, std::size_t count) {
    std::int32_t bits = std::numeric_limits<std::int32_t>::max();
    for (std::size_t i = 0; i < count; ++i) bits = std::min(bits, magnitudeBits(values[i]));
    return std::bit_cast<float>(bits);
}

/// Returns the greatest value, or -infinity if there is none. The values are distributed among 32 lanes. The
/// compiler can keep the greatest value of each lane in vector registers and update them in parallel.
LAVENA_TARGET_CLONES float maxValue(const float* values, std::size_t count) {
    constexpr std::size_t lanes = 32;
    float best[lanes];
    std::fill_n(best, lanes, -std::numeric_limits<float>::infinity());
    std::size_t i = 0;
    for (; i + lanes <= count; i += lanes)
        for (std::size_t lane = 0; lane < lanes; ++lane)
            best[lane] = best[lane] < values[i + lane] ? values[i + lane] : best[lane];
    for (; i < count; ++i) best[0] = best[0] < values[i] ? values[i] : best[0];
    return *std::max_element(best, best + lanes);
}

LAVENA_TARGET_CLONES double squaredDistance(const double* a, const double* b, std::size_t count) {
    double total = 0;
    for (std::size_t i = 0; i < count; ++i) total += (a[i] - b[i]) * (a[i] - b[i]);
    return total;
}

LAVENA_TARGET_CLONES void addMultiple(float* target, float factor, const float* source, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) target[i] += factor * source[i];
}

LAVENA_TARGET_CLONES void addMultiple(double* target, double factor, const double* source,
                                      std::size_t count) {
    for (std::size_t i = 0; i < count; ++i) target[i] += factor * source[i];
}

} // namespace

float sum(std::span<const float> values) { return sumOf(values.data(), values.size()); }
double sum(std::span<const double> values) { return sumOf(values.data(), values.size()); }

float dotProduct(std::span<const float> a, std::span<const float> b) {
    return dot(a.data(), b.data(), a.size());
}

double dotProduct(std::span<const double> a, std::span<const double> b) {
    return dot(a.data(), b.data(), a.size());
}

double sumOfSquares(std::span<const float> values) { return sumOfSquares(values.data(), values.size()); }

float largestMagnitude(std::span<const float> values) { return maxMagnitude(values.data(), values.size()); }
float smallestMagnitude(std::span<const float> values) {
    return values.empty() ? 0 : minMagnitude(values.data(), values.size());
}

std::size_t indexOfGreatest(std::span<const float> values) {
    const auto found = std::find(values.begin(), values.end(), maxValue(values.data(), values.size()));
    if (found == values.end()) return 0; // there are no values, or all are NaN
    return std::size_t(found - values.begin());
}

double squaredDistance(std::span<const double> a, std::span<const double> b) {
    return squaredDistance(a.data(), b.data(), a.size());
}

void addScaled(std::span<float> target, float factor, std::span<const float> source) {
    addMultiple(target.data(), factor, source.data(), target.size());
}

void addScaled(std::span<double> target, double factor, std::span<const double> source) {
    addMultiple(target.data(), factor, source.data(), target.size());
}

void scale(std::span<float> values, float factor) {
    for (float& value : values) value *= factor;
}

void scale(std::span<double> values, double factor) {
    for (double& value : values) value *= factor;
}

} // namespace platform
