#pragma once

#include <span>
#include <vector>

namespace vantor::VDSPOperations {

/// Adds numbers that are given as logarithms, and returns the logarithm of their sum: ln(exp(a) + exp(b) +
/// ...). Large logarithms don't overflow. Returns -infinity, the logarithm of 0, if there are no values.
float logSumExp(std::span<const float> values);
/// Like `logSumExp`, for two values. Either or both may be -infinity, the logarithm of 0.
float logAddExp(float a, float b);

/// Scales the vector to length 1. A length below 10^-12 counts as 10^-12, so that nothing is divided by 0.
std::vector<float> l2Normalize(std::vector<float> vector);

/// Shifts and scales the values to a mean of 0 and a standard deviation of about 1. `epsilon` is added to the
/// divisor, so that it isn't 0.
void standardize(std::span<float> values, double epsilon);

} // namespace vantor::VDSPOperations
