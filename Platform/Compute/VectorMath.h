#pragma once

#include <cstddef>
#include <span>

/// Arithmetic vectorised for the widest registers of the processor. If a function takes two spans, the second
/// must be at least as long as the first. Sums aren't added up in order, so their last bits may differ from a
/// plain loop's.
namespace platform {

float sum(std::span<const float> values);
double sum(std::span<const double> values);

float dotProduct(std::span<const float> a, std::span<const float> b);
double dotProduct(std::span<const double> a, std::span<const double> b);
/// Precise enough that a steady sound has the level of its samples: levels are compared with thresholds.
double sumOfSquares(std::span<const float> values);

/// The largest and the smallest absolute value, or 0 without values. The largest is NaN if any value is.
float largestMagnitude(std::span<const float> values);
float smallestMagnitude(std::span<const float> values);

/// The index of the greatest value, the first if there are several. Ignores NaN; 0 without other values.
std::size_t indexOfGreatest(std::span<const float> values);

/// The squared Euclidean distance.
double squaredDistance(std::span<const double> a, std::span<const double> b);

/// target += factor * source.
void addScaled(std::span<float> target, float factor, std::span<const float> source);
void addScaled(std::span<double> target, double factor, std::span<const double> source);

void scale(std::span<float> values, float factor);
void scale(std::span<double> values, double factor);

} // namespace platform
