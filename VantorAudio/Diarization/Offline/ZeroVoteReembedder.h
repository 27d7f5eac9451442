#pragma once

#include "Platform/Compute/Matrix.h"

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

/// Finds a speaker for stretches in which someone speaks, but no known speaker was recognised.
namespace vantor::ZeroVoteReembedder {

struct FrameRange {
    std::size_t begin = 0;
    std::size_t end = 0; ///< one past the last frame
    bool operator==(const FrameRange&) const = default;
};

/// Returns the stretches of at least `minDurationSeconds` in which one speaker talks, but nobody was
/// recognised. `hasVotes` is true for each frame in which a known speaker was recognised.
std::vector<FrameRange> detectRuns(std::span<const int> speakerCountPerFrame,
                                   const std::vector<bool>& hasVotes, double frameDuration,
                                   double minDurationSeconds);

struct Assignment {
    int cluster = 0;
    std::vector<double> cosines; ///< similarity to each centroid
};

/// Returns the centroid with the greatest cosine similarity. Returns nothing if one of the similarities is
/// undefined, as for a vector of zeros.
std::optional<Assignment> assignment(std::span<const double> embedding,
                                     const platform::Matrix<double>& centroids);

} // namespace vantor::ZeroVoteReembedder
