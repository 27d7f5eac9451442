#pragma once

#include <span>
#include <vector>

namespace vantor::VDSPOperations {

/// Returns ln(sum of exp(x)) without overflow; -infinity for no values.
float logSumExp(std::span<const float> values);
/// The same for two values, which may be -infinity.
float logAddExp(float a, float b);

/// Scales the vector to length 1, or by 10^12 if it is too short to have a direction.
std::vector<float> l2Normalize(std::vector<float> vector);

/// Shifts and scales the values to a mean of 0 and a deviation of about 1: `epsilon` is added to the divisor.
void standardize(std::span<float> values, double epsilon);

} // namespace vantor::VDSPOperations
