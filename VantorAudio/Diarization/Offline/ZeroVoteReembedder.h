#pragma once

#include "Platform/Compute/Matrix.h"

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

/// Finds a speaker for stretches in which no clustered speaker was heard.
namespace vantor::ZeroVoteReembedder {

struct FrameRange {
    std::size_t begin = 0;
    std::size_t end = 0; ///< one past the last
    bool operator==(const FrameRange&) const = default;
};

/// Returns stretches of at least `minDurationSeconds` with one speaker, but none of the clustered ones.
std::vector<FrameRange> detectRuns(std::span<const int> speakerCountPerFrame,
                                   const std::vector<bool>& hasVotes, double frameDuration,
                                   double minDurationSeconds);

struct Assignment {
    int cluster = 0;
    std::vector<double> cosines; ///< with every centroid
};

/// Returns the centroid with the greatest cosine similarity, or nothing if one of them is undefined.
std::optional<Assignment> assignment(std::span<const double> embedding,
                                     const platform::Matrix<double>& centroids);

} // namespace vantor::ZeroVoteReembedder
