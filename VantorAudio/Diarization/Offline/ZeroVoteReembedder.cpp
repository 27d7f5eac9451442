#include "VantorAudio/Diarization/Offline/ZeroVoteReembedder.h"

#include "Platform/Compute/VectorMath.h"

#include <algorithm>
#include <cmath>

namespace vantor::ZeroVoteReembedder {

std::vector<FrameRange> detectRuns(std::span<const int> speakerCountPerFrame,
                                   const std::vector<bool>& hasVotes, double frameDuration,
                                   double minDurationSeconds) {
    std::vector<FrameRange> runs;
    if (!(frameDuration > 0)) return runs;
    const std::size_t frames = std::min(speakerCountPerFrame.size(), hasVotes.size());
    // If several people talk at once, an embedding would mix their voices.
    const auto hasUnknownSpeaker = [&](std::size_t frame) {
        return speakerCountPerFrame[frame] == 1 && !hasVotes[frame];
    };
    for (std::size_t frame = 0; frame < frames; ++frame) {
        if (!hasUnknownSpeaker(frame)) continue;
        const std::size_t begin = frame;
        while (frame < frames && hasUnknownSpeaker(frame)) ++frame;
        if (minDurationSeconds <= frameDuration * double(frame - begin)) runs.push_back({begin, frame});
    }
    return runs;
}

std::optional<Assignment> assignment(std::span<const double> embedding,
                                     const platform::Matrix<double>& centroids) {
    if (embedding.empty() || centroids.empty() || centroids.columns() != embedding.size())
        return std::nullopt;
    const double embeddingSquares = platform::dotProduct(embedding, embedding);
    Assignment result;
    for (std::size_t i = 0; i < centroids.rows(); ++i) {
        const auto centroid = centroids.row(i);
        const double cosine = platform::dotProduct(embedding, centroid) /
                              std::sqrt(embeddingSquares * platform::dotProduct(centroid, centroid));
        // Catches zero vectors as well as values that aren't finite.
        if (!std::isfinite(cosine)) return std::nullopt;
        result.cosines.push_back(cosine);
    }
    result.cluster =
        int(std::max_element(result.cosines.begin(), result.cosines.end()) - result.cosines.begin());
    return result;
}

} // namespace vantor::ZeroVoteReembedder
