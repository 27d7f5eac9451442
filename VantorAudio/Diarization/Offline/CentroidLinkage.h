#pragma once

#include <cstddef>

namespace vantor {

/// Joins n points (`dim` values each, one after another) step by step: each time the two clusters whose
/// centroids are closest. Writes one row of four values a merge: the smaller and the larger node id, the
/// Euclidean distance of the centroids, the points in the new node. Merge i makes node n + i; the points are
/// nodes 0 to n - 1. `capacity` is that of `output`, in values: at least 4 (n - 1).
///
/// Returns 0 for success, 1 for a null pointer or no dimension, 2 for sizes of 2^31 or more, 3 for too small
/// an output, 4 when memory ran out, 5 when a distance was not a number, 255 for anything else.
int fastcluster_compute_centroid_linkage(const double* points, std::size_t n, std::size_t dim, double* output,
                                         std::size_t capacity) noexcept;

} // namespace vantor
