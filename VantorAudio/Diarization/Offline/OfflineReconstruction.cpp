#include "VantorAudio/Diarization/Offline/OfflineReconstruction.h"

#include "Platform/Compute/VectorMath.h"
#include "VantorAudio/Diarization/Offline/SegmentationOutput.h"
#include "VantorAudio/Diarization/Offline/ZeroVoteReembedder.h"
#include "VantorAudio/Foundation/AppLogger.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <tuple>

namespace vantor {
namespace {

using platform::Matrix;

const AppLogger& logger() {
    static const AppLogger instance("OfflineReconstruction");
    return instance;
}

/// The chunks' votes for one speaker in one frame. Several chunks overlap in each frame, and each votes for
/// the speakers that it hears there.
struct Vote {
    int cluster = 0;     ///< index of the speaker
    int chunks = 0;      ///< chunks in which the speaker is active
    double activity = 0; ///< sum of the activity in these chunks
};

/// Combines the votes of all chunks for each frame of the recording. A frame stores only the speakers heard
/// in it: for a long meeting, a full table of frames and speakers wouldn't fit into memory.
struct FrameGrid {
    explicit FrameGrid(std::size_t frames) : votes(frames), speakerSum(frames), chunkCount(frames) {}

    std::size_t frames() const { return speakerSum.size(); }
    void vote(std::size_t frame, int cluster, float activity) {
        auto& ofFrame = votes[frame];
        auto entry = std::find_if(ofFrame.begin(), ofFrame.end(),
                                  [&](const Vote& vote) { return vote.cluster == cluster; });
        if (entry == ofFrame.end()) entry = ofFrame.insert(entry, Vote{cluster});
        entry->activity += activity;
        ++entry->chunks;
    }
    double meanActivation(std::size_t frame, int cluster) const {
        for (const Vote& vote : votes[frame])
            if (vote.cluster == cluster) return vote.activity / vote.chunks;
        return 0;
    }

    std::vector<std::vector<Vote>> votes;
    std::vector<double> speakerSum; ///< activity of everyone heard in all chunks, recognised or not
    std::vector<double> chunkCount; ///< chunks that overlap in the frame
};

/// Adds up the votes of all chunks. Each chunk has its own numbers for the speakers in it, the local
/// speakers. `hardClusters` tells who they are in the recording.
FrameGrid buildGrid(const SegmentationOutput& segmentation, const Matrix<int>& hardClusters, int clusters,
                    double windowSeconds) {
    const double frameDuration = segmentation.frameDuration;
    const auto offset = [&](std::size_t chunk) {
        return chunk < segmentation.chunkOffsets.size() ? segmentation.chunkOffsets[chunk]
                                                        : windowSeconds * double(chunk);
    };
    double end = 0;
    for (int chunk = 0; chunk < segmentation.numChunks; ++chunk)
        end = std::max(end, offset(chunk) + frameDuration * segmentation.numFrames);
    FrameGrid grid(std::size_t(std::max(1.0, std::ceil(end / frameDuration))));

    const std::size_t chunks =
        std::min(std::size_t(segmentation.numChunks), segmentation.speakerWeights.size());
    for (std::size_t chunk = 0; chunk < chunks; ++chunk) {
        const Matrix<float>& weights = segmentation.speakerWeights[chunk];
        // Two local speakers of one chunk can be the same person. In each frame, the more active one counts.
        std::map<int, std::vector<std::size_t>> localSpeakersOf; // by cluster
        if (chunk < hardClusters.rows())
            for (std::size_t local = 0; local < std::min(hardClusters.columns(), weights.columns()); ++local)
                if (const int cluster = hardClusters(chunk, local); cluster >= 0 && cluster < clusters)
                    localSpeakersOf[cluster].push_back(local);

        for (std::size_t frame = 0; frame < weights.rows(); ++frame) {
            const double position =
                std::round((offset(chunk) + frameDuration * double(frame)) / frameDuration);
            const auto target = std::size_t(std::clamp(position, 0.0, double(grid.frames() - 1)));
            const auto row = weights.row(frame);
            grid.chunkCount[target] += 1;
            for (float weight : row) grid.speakerSum[target] += weight;

            for (const auto& [cluster, localSpeakers] : localSpeakersOf) {
                float activity = 0;
                for (std::size_t local : localSpeakers) activity = std::max(activity, row[local]);
                if (activity > 0) grid.vote(target, cluster, activity);
            }
        }
    }
    return grid;
}

/// Returns how many speakers talk in each frame. This is the mean over all chunks, rounded to the nearest
/// number. Halves are rounded to the even one, so 2.5 becomes 2.
std::vector<int> countSpeakers(const FrameGrid& grid, int limit) {
    std::vector<int> counts(grid.frames(), 0);
    std::map<int, int> histogram;
    for (std::size_t frame = 0; frame < counts.size(); ++frame) {
        if (!(grid.chunkCount[frame] > 0)) continue;
        const double mean = std::nearbyint(grid.speakerSum[frame] / grid.chunkCount[frame]);
        counts[frame] = int(std::clamp(mean, 0.0, double(limit)));
        ++histogram[counts[frame]];
    }
    std::vector<std::string> entries;
    for (const auto& [count, frames] : histogram) entries.push_back(fmt::format("{}:{}", count, frames));
    if (!entries.empty()) logger().debug(fmt::format("Speaker-count histogram {}", fmt::join(entries, ", ")));
    return counts;
}

/// Returns the speakers of each frame, most active first. Unused columns hold -1. `counts` tells how many
/// speakers talk. If fewer than that were recognised, guesses the others: the speakers with the lowest
/// numbers among the rest.
Matrix<int> chooseSpeakers(FrameGrid& grid, const std::vector<int>& counts, int limit) {
    Matrix<int> chosen(grid.frames(), limit, -1);
    for (std::size_t frame = 0; frame < grid.frames(); ++frame) {
        auto& votes = grid.votes[frame];
        std::sort(votes.begin(), votes.end(), [](const Vote& a, const Vote& b) {
            return a.activity != b.activity ? a.activity > b.activity : a.cluster < b.cluster;
        });
        const auto row = chosen.row(frame).first(std::size_t(counts[frame]));
        std::size_t position = 0;
        for (; position < std::min(row.size(), votes.size()); ++position)
            row[position] = votes[position].cluster;
        for (int cluster = 0; position < row.size(); ++cluster)
            if (std::find(row.begin(), row.end(), cluster) == row.end()) row[position++] = cluster;
    }
    return chosen;
}

/// Improves the guesses of `chooseSpeakers`, which the log calls "tie-break assignments". Looks for longer
/// runs of frames in which one person speaks, but no chunk has voted for a speaker, and computes an embedding
/// of each run's audio. The speaker with the most similar centroid gets the run.
void applyZeroVoteReembed(Matrix<int>& perFrameClusters, const std::vector<int>& counts,
                          const FrameGrid& grid, double frameDuration, double minDurationSeconds,
                          const Matrix<double>& centroids,
                          const OfflineReconstruction::SpanEmbedder& spanEmbedder) {
    std::vector<bool> hasVotes;
    for (const auto& votes : grid.votes) hasVotes.push_back(!votes.empty());
    for (const auto& run :
         ZeroVoteReembedder::detectRuns(counts, hasVotes, frameDuration, minDurationSeconds)) {
        const double start = frameDuration * double(run.begin), end = frameDuration * double(run.end);
        std::optional<ZeroVoteReembedder::Assignment> assignment;
        if (const auto embedding = spanEmbedder(start, end))
            assignment = ZeroVoteReembedder::assignment(
                std::vector<double>(embedding->begin(), embedding->end()), centroids);
        if (!assignment) {
            logger().warning(fmt::format(
                "Zero-vote re-embed [{:.2f}s–{:.2f}s]: embedding failed; keeping tie-break assignment", start,
                end));
            continue;
        }
        for (std::size_t frame = run.begin; frame < run.end; ++frame)
            perFrameClusters(frame, 0) = assignment->cluster; // the frame's only speaker
        logger().info(fmt::format("Zero-vote re-embed [{:.2f}s–{:.2f}s]: assigned S{} (cosines [{:.3f}])",
                                  start, end, assignment->cluster + 1, fmt::join(assignment->cosines, ", ")));
    }
}

/// A turn that is still in progress.
struct Accumulator {
    double start = 0;
    double end = 0;
    double scoreSum = 0;
    int frameCount = 0;
};

TimedSpeakerSegment makeSegment(int cluster, const Accumulator& turn, const Matrix<double>& centroids) {
    std::vector<float> embedding(centroids.columns(), 0);
    if (cluster < int(centroids.rows())) {
        const auto centroid = centroids.row(cluster);
        embedding.assign(centroid.begin(), centroid.end());
    }
    const double quality = std::clamp(turn.scoreSum / turn.frameCount, 0.0, 1.0);
    return {fmt::format("S{}", cluster + 1), std::move(embedding), float(turn.start), float(turn.end),
            float(quality)};
}

/// Joins the consecutive frames of each speaker into turns.
std::vector<TimedSpeakerSegment> collectTurns(const Matrix<int>& perFrameClusters, const FrameGrid& grid,
                                              double frameDuration, const Matrix<double>& centroids) {
    std::vector<TimedSpeakerSegment> segments;
    std::map<int, Accumulator> openTurns; // by speaker
    for (std::size_t frame = 0; frame < grid.frames(); ++frame) {
        const double time = frameDuration * double(frame);
        const auto speakers = perFrameClusters.row(frame);
        for (auto turn = openTurns.begin(); turn != openTurns.end();) {
            if (std::find(speakers.begin(), speakers.end(), turn->first) != speakers.end()) {
                ++turn;
                continue;
            }
            turn->second.end = time;
            segments.push_back(makeSegment(turn->first, turn->second, centroids));
            turn = openTurns.erase(turn);
        }
        for (int speaker : speakers) {
            if (speaker < 0) continue; // an unused column
            Accumulator& turn = openTurns.try_emplace(speaker, Accumulator{time}).first->second;
            turn.end = time + frameDuration;
            turn.scoreSum += grid.meanActivation(frame, speaker);
            ++turn.frameCount;
        }
    }
    for (const auto& [speaker, turn] : openTurns) segments.push_back(makeSegment(speaker, turn, centroids));
    return segments;
}

/// Sorts by start, end and speaker. Names are compared as text, so "S10" comes before "S2".
void sortByTime(std::vector<TimedSpeakerSegment>& segments) {
    std::stable_sort(segments.begin(), segments.end(), [](const auto& a, const auto& b) {
        return std::tie(a.startTimeSeconds, a.endTimeSeconds, a.speakerId) <
               std::tie(b.startTimeSeconds, b.endTimeSeconds, b.speakerId);
    });
}

float clampedQuality(double quality) { return float(std::clamp(quality, 0.0, 1.0)); }

} // namespace

std::vector<TimedSpeakerSegment>
OfflineReconstruction::buildSegments(const SegmentationOutput& segmentation, const Matrix<int>& hardClusters,
                                     const Matrix<double>& centroids,
                                     const SpanEmbedder& spanEmbedder) const {
    const double frameDuration = segmentation.frameDuration;
    if (segmentation.numChunks <= 0 || segmentation.numFrames <= 0 || !(frameDuration > 0)) return {};

    const int clusters = std::max(1, int(centroids.rows()));
    const int limit = std::min(segmentation.numSpeakers, clusters);
    FrameGrid grid =
        buildGrid(segmentation, hardClusters, clusters, config_.segmentation.windowDurationSeconds);
    const std::vector<int> counts = countSpeakers(grid, limit);
    Matrix<int> perFrameClusters = chooseSpeakers(grid, counts, limit);
    // Where somebody talks, but no chunk has voted for a speaker, the voice is compared separately.
    if (config_.zeroVoteReembed.enabled && spanEmbedder && !centroids.empty())
        applyZeroVoteReembed(perFrameClusters, counts, grid, frameDuration,
                             config_.zeroVoteReembed.minDurationSeconds, centroids, spanEmbedder);
    return sanitize(mergeSegments(collectTurns(perFrameClusters, grid, frameDuration, centroids)));
}

/// Joins two turns of one speaker if the gap between them is short, and no turn of another speaker starts
/// between their starts.
std::vector<TimedSpeakerSegment>
OfflineReconstruction::mergeSegments(std::vector<TimedSpeakerSegment> segments) const {
    const double gapThreshold =
        std::max(config_.postProcessing.minGapDurationSeconds, config_.segmentation.minDurationOff);
    sortByTime(segments);
    std::vector<TimedSpeakerSegment> merged;
    const auto continues = [&](const TimedSpeakerSegment& turn, const TimedSpeakerSegment& next) {
        return turn.speakerId == next.speakerId &&
               double(next.startTimeSeconds) - double(turn.endTimeSeconds) <= gapThreshold;
    };
    for (TimedSpeakerSegment& next : segments) {
        if (merged.empty() || !continues(merged.back(), next)) {
            merged.push_back(std::move(next));
            continue;
        }
        TimedSpeakerSegment& current = merged.back();
        const double duration = current.durationSeconds(), nextDuration = next.durationSeconds(),
                     total = duration + nextDuration;
        const double quality =
            total > 0 ? (duration * current.qualityScore + nextDuration * next.qualityScore) / total
                      : (double(current.qualityScore) + next.qualityScore) / 2;
        current = TimedSpeakerSegment(
            current.speakerId, std::move(current.embedding), current.startTimeSeconds,
            std::max(current.endTimeSeconds, next.endTimeSeconds), clampedQuality(quality));
    }
    return merged;
}

std::vector<TimedSpeakerSegment>
OfflineReconstruction::sanitize(std::vector<TimedSpeakerSegment> segments) const {
    sortByTime(segments);
    const float minimum = std::max(float(config_.embedding.minSegmentDurationSeconds),
                                   float(config_.segmentation.minDurationOn));
    std::erase_if(segments, [&](const auto& segment) { return !(segment.durationSeconds() >= minimum); });
    return config_.postProcessing.exclusiveSegments ? excludeOverlaps(segments) : segments;
}

std::vector<TimedSpeakerSegment>
OfflineReconstruction::excludeOverlaps(const std::vector<TimedSpeakerSegment>& segments) const {
    std::vector<TimedSpeakerSegment> exclusive;
    for (const TimedSpeakerSegment& segment : segments) {
        const float end = segment.endTimeSeconds;
        const float start = exclusive.empty()
                                ? segment.startTimeSeconds
                                : std::max(segment.startTimeSeconds, exclusive.back().endTimeSeconds);
        if (end <= start || end - start < config_.embedding.minSegmentDurationSeconds) continue;
        const double keptFraction = double(end - start) / segment.durationSeconds();
        exclusive.emplace_back(segment.speakerId, segment.embedding, start, end,
                               clampedQuality(segment.qualityScore * keptFraction));
    }
    return exclusive;
}

std::map<std::string, std::vector<float>>
OfflineReconstruction::buildSpeakerDatabase(const std::vector<TimedSpeakerSegment>& segments) {
    std::map<std::string, std::vector<float>> database;
    std::map<std::string, int> counts;
    for (const TimedSpeakerSegment& segment : segments) {
        std::vector<float>& sum = database[segment.speakerId];
        sum.resize(std::max(sum.size(), segment.embedding.size()));
        for (std::size_t i = 0; i < segment.embedding.size(); ++i) sum[i] += segment.embedding[i];
        ++counts[segment.speakerId];
    }
    for (auto& [speaker, sum] : database) platform::scale(sum, 1.0f / float(counts[speaker]));
    return database;
}

} // namespace vantor
