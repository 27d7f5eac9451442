#pragma once

#include <cstddef>
#include <span>

/// Arithmetic on runs of numbers, in the widest registers that the processor has. Where two runs are taken,
/// the second must be at least as long as the first. Sums are added up in an order of their own, so their
/// last bits can differ from a plain loop's.
namespace platform {

float sum(std::span<const float> values);
double sum(std::span<const double> values);

float dotProduct(std::span<const float> a, std::span<const float> b);
double dotProduct(std::span<const double> a, std::span<const double> b);
/// Precise enough for the level of a steady sound to be that of its samples: levels are compared with limits.
double sumOfSquares(std::span<const float> values);

/// The greatest and the smallest absolute value; 0 without values. The greatest is not-a-number when there is
/// one among them.
float largestMagnitude(std::span<const float> values);
float smallestMagnitude(std::span<const float> values);

/// Where the greatest value stands, the first of equals. Not-a-numbers are passed over; 0 without any other.
std::size_t indexOfGreatest(std::span<const float> values);

/// The squared Euclidean distance.
double squaredDistance(std::span<const double> a, std::span<const double> b);

/// target += factor * source.
void addScaled(std::span<float> target, float factor, std::span<const float> source);
void addScaled(std::span<double> target, double factor, std::span<const double> source);

void scale(std::span<float> values, float factor);
void scale(std::span<double> values, double factor);

} // namespace platform
