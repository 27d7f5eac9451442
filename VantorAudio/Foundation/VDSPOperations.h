#pragma once

#include <span>
#include <vector>

namespace vantor::VDSPOperations {

/// ln(sum of exp(x)), without overflow; -infinity for an empty run.
float logSumExp(std::span<const float> values);
/// The same of two, of which either may be -infinity.
float logAddExp(float a, float b);

/// The vector brought to length 1; one too short for a direction keeps about its own values times 10^12.
std::vector<float> l2Normalize(std::vector<float> vector);

/// Brings the values to a mean of 0 and a deviation of about 1: `epsilon` is added to the one they have.
void standardize(std::span<float> values, double epsilon);

} // namespace vantor::VDSPOperations
