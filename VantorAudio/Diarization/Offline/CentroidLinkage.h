#pragma once

#include <cstddef>

namespace vantor {

/// Clusters n points (`dim` values each, row-major) by repeatedly merging the two clusters with the closest
/// centroids. Writes four values per merge: the smaller and the larger node id, the Euclidean distance
/// between the centroids, and the number of points in the new node. The points are nodes 0 to n - 1; merge i
/// creates node n + i. `capacity` is the size of `output` in values, at least 4 (n - 1).
///
/// Returns 0 on success, 1 for a null pointer or dimension 0, 2 for sizes of 2^31 or more, 3 if `output` is
/// too small, 4 if memory ran out, 5 if a distance wasn't a number or the task was cancelled, otherwise 255.
int fastcluster_compute_centroid_linkage(const double* points, std::size_t n, std::size_t dim, double* output,
                                         std::size_t capacity) noexcept;

} // namespace vantor
