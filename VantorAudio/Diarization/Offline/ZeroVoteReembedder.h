#pragma once

#include "Platform/Compute/Matrix.h"

#include <cstddef>
#include <optional>
#include <span>
#include <vector>

/// Finds out who speaks where the diarizer has heard someone, but recognised nobody. The chunks that overlap
/// in a frame vote for the speakers whom they recognise in it. For a stretch with zero votes, the caller
/// computes a separate embedding, and gets the speaker with the most similar voice.
namespace vantor::ZeroVoteReembedder {

struct FrameRange {
    std::size_t begin = 0;
    std::size_t end = 0; ///< one past the last frame
    bool operator==(const FrameRange&) const = default;
};

/// Returns the stretches of at least `minDurationSeconds` in which exactly one speaker talks, but nobody was
/// recognised. `hasVotes` is true for each frame in which somebody was.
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
