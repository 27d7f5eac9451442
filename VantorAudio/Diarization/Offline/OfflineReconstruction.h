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

/// Lays all windows of a recording over one another and turns them into timed turns of speakers "S1", "S2",
/// ...
class OfflineReconstruction {
public:
    /// Embeds the sound between two times in seconds; nothing when that fails.
    using SpanEmbedder =
        std::function<std::optional<std::vector<float>>(double startSeconds, double endSeconds)>;

    explicit OfflineReconstruction(const OfflineDiarizerConfig& config) : config_(config) {}

    /// `hardClusters` names the speaker (a row of `centroids`) of each window and local speaker; a negative
    /// entry, none. The turns come in order of start, then end, then speaker.
    std::vector<TimedSpeakerSegment> buildSegments(const SegmentationOutput& segmentation,
                                                   const platform::Matrix<int>& hardClusters,
                                                   const platform::Matrix<double>& centroids,
                                                   const SpanEmbedder& spanEmbedder = {}) const;

    /// The mean embedding of each speaker's turns.
    static std::map<std::string, std::vector<float>>
    buildSpeakerDatabase(const std::vector<TimedSpeakerSegment>& segments);

private:
    std::vector<TimedSpeakerSegment> mergeSegments(std::vector<TimedSpeakerSegment> segments) const;
    std::vector<TimedSpeakerSegment> sanitize(std::vector<TimedSpeakerSegment> segments) const;
    std::vector<TimedSpeakerSegment> excludeOverlaps(const std::vector<TimedSpeakerSegment>& segments) const;

    OfflineDiarizerConfig config_;
};

} // namespace vantor
