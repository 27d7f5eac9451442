#pragma once

#include "Platform/Compute/Matrix.h"

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

/// Finds a speaker for stretches that no clustered speaker accounts for.
namespace vantor::ZeroVoteReembedder {

struct FrameRange {
    std::size_t begin = 0;
    std::size_t end = 0; ///< one past the last
    bool operator==(const FrameRange&) const = default;
};

/// Stretches of at least `minDurationSeconds` in which one speaker talks and no clustered one was heard.
std::vector<FrameRange> detectRuns(std::span<const int> speakerCountPerFrame,
                                   const std::vector<bool>& hasVotes, double frameDuration,
                                   double minDurationSeconds);

struct Assignment {
    int cluster = 0;
    std::vector<double> cosines; ///< with every centroid
};

/// The centroid nearest in direction; nothing when a direction can't be told.
std::optional<Assignment> assignment(std::span<const double> embedding,
                                     const platform::Matrix<double>& centroids);

} // namespace vantor::ZeroVoteReembedder
