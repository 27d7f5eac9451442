#pragma once

#include <cstddef>
#include <span>

/// Fast arithmetic on arrays, using the processor's vector instructions. If a function takes two arrays, the
/// second must be at least as long as the first. Sums are reordered, so their last bits may vary.
namespace platform {

float sum(std::span<const float> values);
double sum(std::span<const double> values);

float dotProduct(std::span<const float> a, std::span<const float> b);
double dotProduct(std::span<const double> a, std::span<const double> b);
/// Adds up in double precision. The level (the root of the mean square) of a constant signal is then exactly
/// its value. This matters because levels are compared with thresholds.
double sumOfSquares(std::span<const float> values);

/// These return the largest and the smallest absolute value, or 0 for an empty array. The largest is NaN if
/// any value is.
float largestMagnitude(std::span<const float> values);
float smallestMagnitude(std::span<const float> values);

/// Returns the index of the greatest value, or of the first one if there are several. Ignores NaN, and
/// returns 0 if there is nothing else.
std::size_t indexOfGreatest(std::span<const float> values);

/// Returns the square of the Euclidean distance.
double squaredDistance(std::span<const double> a, std::span<const double> b);

/// Adds factor * source to the target.
void addScaled(std::span<float> target, float factor, std::span<const float> source);
void addScaled(std::span<double> target, double factor, std::span<const double> source);

void scale(std::span<float> values, float factor);
void scale(std::span<double> values, double factor);

} // namespace platform
