#include "VantorAudio/Foundation/VDSPOperations.h"

#include "Platform/Compute/VectorMath.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace vantor::VDSPOperations {

float logSumExp(std::span<const float> values) {
    if (values.empty()) return -std::numeric_limits<float>::infinity();
    // Subtracting the largest value first keeps `exp` from overflowing.
    const float largest = *std::max_element(values.begin(), values.end());
    float total = 0;
    for (float value : values) total += std::exp(value - largest);
    return largest + std::log(total);
}

float logAddExp(float a, float b) {
    constexpr float logZero = -std::numeric_limits<float>::infinity();
    if (a == logZero) return b;
    if (b == logZero) return a;
    const float greater = std::max(a, b);
    return greater + std::log(std::exp(a - greater) + std::exp(b - greater));
}

std::vector<float> l2Normalize(std::vector<float> vector) {
    const float norm = std::sqrt(platform::dotProduct(vector, vector));
    platform::scale(vector, 1 / (norm <= 1e-12f ? 1e-12f : norm));
    return vector;
}

void standardize(std::span<float> values, double epsilon) {
    double sum = 0, squares = 0;
    for (const float value : values) sum += double(value);
    const double mean = sum / double(values.size());
    for (const float value : values) squares += (double(value) - mean) * (double(value) - mean);
    double deviation = std::sqrt(squares / double(values.size() - 1));
    if (!std::isfinite(deviation)) deviation = 0; // undefined for a single value
    for (float& value : values) value = float((double(value) - mean) / (deviation + epsilon));
}

} // namespace vantor::VDSPOperations
