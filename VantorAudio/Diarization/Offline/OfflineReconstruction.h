#pragma once

#include "Platform/Compute/Matrix.h"
#include "VantorAudio/Diarization/DiarizationResult.h"
#include "VantorAudio/Diarization/Offline/OfflineDiarizerConfig.h"

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace vantor {

struct SegmentationOutput;

/// Combines the overlapping chunks of a recording into turns of the speakers "S1", "S2", ...
class OfflineReconstruction {
public:
    /// Returns the embedding of the audio between two times, or nothing if that fails.
    using SpanEmbedder =
        std::function<std::optional<std::vector<float>>(double startSeconds, double endSeconds)>;

    explicit OfflineReconstruction(const OfflineDiarizerConfig& config) : config_(config) {}

    /// Returns the turns, sorted by start, end and speaker. `hardClusters` tells who talks in each chunk: it
    /// has one row per chunk, and one column for each speaker of the chunk. Its values are rows of
    /// `centroids`, the speakers' mean embeddings, or negative for no speaker. If the configuration enables
    /// ZeroVoteReembed, `spanEmbedder` serves to find out who speaks where nobody was recognised.
    std::vector<TimedSpeakerSegment> buildSegments(const SegmentationOutput& segmentation,
                                                   const platform::Matrix<int>& hardClusters,
                                                   const platform::Matrix<double>& centroids,
                                                   const SpanEmbedder& spanEmbedder = {}) const;

    /// Returns the mean embedding of each speaker's turns.
    static std::map<std::string, std::vector<float>>
    buildSpeakerDatabase(const std::vector<TimedSpeakerSegment>& segments);

private:
    std::vector<TimedSpeakerSegment> mergeSegments(std::vector<TimedSpeakerSegment> segments) const;
    /// Drops segments that are too short and, with `exclusiveSegments`, cuts overlaps.
    std::vector<TimedSpeakerSegment> sanitize(std::vector<TimedSpeakerSegment> segments) const;
    std::vector<TimedSpeakerSegment> excludeOverlaps(const std::vector<TimedSpeakerSegment>& segments) const;

    OfflineDiarizerConfig config_;
};

} // namespace vantor
