#include "Platform/Compute/Matrix.h"
#include "Platform/Compute/VectorMath.h"
#include "VantorAudio/Diarization/DiarizationResult.h"
#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Foundation/VDSPOperations.h"
#include "VantorAudio/Speakers/SpeakerUtilities.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>

namespace vantor::SpeakerUtilities {
namespace {

/// The speech of one speaker.
struct SpeakerSpeech {
    struct Entry { ///< the voice in one chunk
        std::vector<float> embedding;
        std::size_t chunkIndex; ///< in `chunks`
    };
    Intervals clean;                ///< the speech during which nobody else talks
    std::vector<Intervals> chunks;  ///< the clean speech in each chunk
    std::vector<Entry> chunkVoices; ///< one for each chunk with enough clean speech
};

const AppLogger& logger() {
    static const AppLogger instance("SpeakerUtilities");
    return instance;
}

/// Returns the parts of the intervals between `start` and `end`.
Intervals clipped(const Intervals& intervals, double start, double end) {
    Intervals result;
    for (const auto& [from, to] : intervals)
        if (const Interval overlap{std::max(start, from), std::min(end, to)}; overlap.first < overlap.second)
            result.push_back(overlap);
    return result;
}

double durationOf(const Intervals& intervals) {
    double seconds = 0;
    for (const auto& [start, end] : intervals) seconds += end - start;
    return seconds;
}

/// Returns the indices of the embeddings that are similar to the medoid. This is the most typical one, with
/// the smallest total distance to all others.
std::vector<std::size_t> inliers(const std::vector<SpeakerSpeech::Entry>& voices, float maxDistance) {
    const std::size_t count = voices.size();
    platform::Matrix<float> distances(count, count);
    for (std::size_t i = 0; i < count; ++i)
        for (std::size_t j = i + 1; j < count; ++j)
            distances(i, j) = distances(j, i) = cosineDistance(voices[i].embedding, voices[j].embedding);
    if (count == 2 && !(distances(0, 1) <= maxDistance)) return {}; // nobody can tell which one is wrong

    std::size_t medoid = 0;
    float least = INFINITY;
    for (std::size_t i = 0; i < count; ++i) {
        const auto row = distances.row(i);
        if (const float total = std::accumulate(row.begin(), row.end(), 0.0f); total < least) {
            medoid = i;
            least = total;
        }
    }
    std::vector<std::size_t> result;
    for (std::size_t i = 0; i < count; ++i)
        if (i == medoid || distances(medoid, i) <= maxDistance) result.push_back(i);
    return result;
}

/// Returns the mean embedding of the speaker's similar chunks, weighted by their seconds of clean speech.
/// Returns nothing if the similar chunks don't meet the limits.
std::optional<std::vector<float>> robustEmbedding(const std::string& id, const SpeakerSpeech& speaker,
                                                  const CleanSpeechLimits& limits) {
    const std::size_t dimension = speaker.chunkVoices[0].embedding.size();
    if (std::any_of(speaker.chunkVoices.begin(), speaker.chunkVoices.end(),
                    [&](const auto& voice) { return voice.embedding.size() != dimension; })) {
        logger().warning("Mixed embedding sizes for speaker " + id + "; skipping");
        return std::nullopt;
    }
    const std::vector<std::size_t> kept = inliers(speaker.chunkVoices, limits.maxDistanceToMedoid);
    if (kept.empty() || std::ssize(kept) < limits.minChunks) return std::nullopt;

    // Each chunk's weight is its clean speech in seconds. Where chunks overlap, they share the time.
    const std::vector<float> secondsOfChunk = sharedWeights(speaker.chunks);
    const float allSeconds = std::accumulate(secondsOfChunk.begin(), secondsOfChunk.end(), 0.0f);
    float keptSeconds = 0;
    std::vector<float> sum(dimension);
    for (std::size_t i : kept) {
        const float seconds = secondsOfChunk[speaker.chunkVoices[i].chunkIndex];
        keptSeconds += seconds;
        platform::addScaled(sum, seconds, speaker.chunkVoices[i].embedding);
    }
    if (double(keptSeconds) < limits.minTotalCleanSpeech ||
        double(keptSeconds) < limits.minConsensus * double(allSeconds))
        return std::nullopt;
    return VDSPOperations::l2Normalize(std::move(sum));
}

} // namespace

Intervals merged(Intervals intervals) {
    std::erase_if(intervals, [](const Interval& interval) { return !(interval.first < interval.second); });
    std::sort(intervals.begin(), intervals.end());
    Intervals result;
    for (const Interval& interval : intervals)
        if (!result.empty() && interval.first <= result.back().second)
            result.back().second = std::max(result.back().second, interval.second);
        else
            result.push_back(interval);
    return result;
}

Intervals subtract(const Intervals& from, const Intervals& taken) {
    Intervals result;
    for (auto [cursor, end] : from) {
        for (const auto& [takenStart, takenEnd] : taken) {
            if (cursor >= takenEnd || takenStart >= end) continue;
            if (cursor < takenStart) result.emplace_back(cursor, takenStart);
            cursor = takenEnd;
        }
        if (cursor < end) result.emplace_back(cursor, end);
    }
    return result;
}

std::vector<float> sharedWeights(std::span<const Intervals> lists) {
    // The weight of a list is the time that it covers. Lists that cover the same time share it equally.
    struct Event {
        double time;
        bool isStart; ///< an interval of the list starts, otherwise one ends
        std::size_t list;
    };
    std::vector<Event> events;
    for (std::size_t i = 0; i < lists.size(); ++i)
        for (const auto& [start, end] : lists[i])
            if (start < end) {
                events.push_back({start, /*isStart=*/true, i});
                events.push_back({end, /*isStart=*/false, i});
            }
    // If an interval ends when the next one of its list starts, the end must come first.
    std::stable_sort(events.begin(), events.end(), [](const Event& a, const Event& b) {
        return std::pair(a.time, a.isStart) < std::pair(b.time, b.isStart);
    });

    std::vector<double> seconds(lists.size());
    std::set<std::size_t> covering; // the lists that cover the time from the previous event to the next
    double previous = events.empty() ? 0 : events[0].time;
    for (const Event& event : events) {
        for (std::size_t list : covering) seconds[list] += (event.time - previous) / double(covering.size());
        previous = event.time;
        if (event.isStart)
            covering.insert(event.list);
        else
            covering.erase(event.list);
    }
    return {seconds.begin(), seconds.end()};
}

std::map<std::string, std::vector<float>> cleanEmbeddingsBySpeaker(const DiarizationResult& result,
                                                                   const CleanSpeechLimits& limits) {
    if (!result.chunkEmbeddings) {
        logger().warning("cleanEmbeddingsBySpeaker needs chunk embeddings; set exposeChunkEmbeddings = true");
        return {};
    }
    std::map<std::string, Intervals> speech;
    for (const TimedSpeakerSegment& segment : result.segments)
        if (segment.startTimeSeconds < segment.endTimeSeconds)
            speech[segment.speakerId].emplace_back(segment.startTimeSeconds, segment.endTimeSeconds);
    const auto speechAlone = [&](const std::string& id) {
        Intervals others;
        for (const auto& [other, intervals] : speech)
            if (other != id) others.insert(others.end(), intervals.begin(), intervals.end());
        return subtract(merged(speech[id]), merged(std::move(others)));
    };

    std::map<std::string, SpeakerSpeech> speakers;
    for (const ChunkEmbedding& chunk : *result.chunkEmbeddings) {
        const std::vector<float>& embedding = chunk.embedding256;
        const auto isFinite = [](float x) { return std::isfinite(x); };
        if (chunk.speakerId.empty() || !std::all_of(embedding.begin(), embedding.end(), isFinite) ||
            !validateEmbedding(embedding))
            continue;
        const auto [entry, isNew] = speakers.try_emplace(chunk.speakerId);
        SpeakerSpeech& speaker = entry->second;
        if (isNew) speaker.clean = speechAlone(chunk.speakerId);
        speaker.chunks.push_back(clipped(speaker.clean, chunk.startTimeSeconds, chunk.endTimeSeconds));
        if (durationOf(speaker.chunks.back()) >= limits.minChunkCleanSpeech)
            speaker.chunkVoices.push_back(
                {VDSPOperations::l2Normalize(embedding), speaker.chunks.size() - 1});
    }

    std::map<std::string, std::vector<float>> embeddings;
    for (const auto& [id, speaker] : speakers)
        if (!speaker.chunkVoices.empty())
            if (auto embedding = robustEmbedding(id, speaker, limits))
                embeddings.emplace(id, *std::move(embedding));
    return embeddings;
}

} // namespace vantor::SpeakerUtilities
