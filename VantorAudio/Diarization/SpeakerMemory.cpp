#include "VantorAudio/Diarization/SpeakerMemory.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

namespace vantor {
namespace {

constexpr float infinity = std::numeric_limits<float>::infinity();
constexpr float ln2 = std::numbers::ln2_v<float>;
constexpr std::int64_t silentFrame = -1; ///< stands for silence in a list of frames

void append(std::vector<float>& values, std::span<const float> more) {
    values.insert(values.end(), more.begin(), more.end());
}

std::vector<float> takeFirst(std::vector<float>& values, std::int64_t count) {
    const auto end = values.begin() + count;
    std::vector<float> first(values.begin(), end);
    values.erase(values.begin(), end);
    return first;
}

/// Scores how well each frame represents each speaker. The scores are stored speaker by speaker: first those
/// of all frames, then those of the placeholders for silence. The latter are infinite, so that placeholders
/// are always kept.
class FrameScores {
public:
    FrameScores(const SpeakerMemorySettings& settings, std::span<const float> probabilities)
        : settings_(settings),
          speakers_(settings.numSpeakers),
          frames_(std::ssize(probabilities) / speakers_),
          rowLength_(frames_ + settings.silentFramesPerSpeaker),
          scores_(std::size_t(rowLength_ * speakers_), infinity) {
        const float framesPerSpeaker =
            float(settings.maxSpkcacheLength / speakers_ - settings.silentFramesPerSpeaker);
        score(probabilities);
        // Speakers who have enough frames in which they are heard clearly don't need the others.
        const auto enoughClearFrames = std::int64_t(framesPerSpeaker * settings.clearFramesRate);
        dropUnclear(probabilities, enoughClearFrames);
        // The frames after the first `maxSpkcacheLength` are new. Raise their scores, so that they have a
        // chance against frames that were chosen before.
        for (std::int64_t speaker = 0; speaker < speakers_; ++speaker)
            for (std::int64_t frame = settings.maxSpkcacheLength; frame < frames_; ++frame)
                at(speaker, frame) += settings.newFrameBoost;
        // Raise the best scores of each speaker, so that nobody is crowded out. Scores are logarithms of
        // probabilities, so adding ln 2 doubles a probability.
        boostBest(std::int64_t(framesPerSpeaker * settings.strongBoostRate), 2 * ln2);
        boostBest(std::int64_t(framesPerSpeaker * settings.weakBoostRate), ln2);
    }

    /// Returns the frames for the cache, sorted by speaker, then by time. `silentFrame` stands for silence.
    std::vector<std::int64_t> chooseFrames() const {
        std::vector<std::int64_t> positions(scores_.size());
        std::iota(positions.begin(), positions.end(), 0);
        keepBest(positions, settings_.maxSpkcacheLength);
        std::sort(positions.begin(), positions.end());
        std::vector<std::int64_t> frames;
        for (const std::int64_t position : positions) {
            const std::int64_t frame = position % rowLength_;
            const bool isPlaceholder = frame >= frames_; // each row ends with those for silence
            frames.push_back(isPlaceholder ? silentFrame : frame);
        }
        frames.resize(std::size_t(settings_.maxSpkcacheLength), silentFrame);
        return frames;
    }

private:
    float& at(std::int64_t speaker, std::int64_t frame) {
        return scores_[std::size_t(speaker * rowLength_ + frame)];
    }

    /// Scores each speaker in each frame by the probability that they talk and nobody else does. The score is
    /// positive if this probability is above 0.5.
    void score(std::span<const float> probabilities) {
        // With the arguments in this order, NaN becomes `minProbability`.
        const auto logarithm = [&](float p) { return std::log(std::max(settings_.minProbability, p)); };
        for (std::int64_t frame = 0; frame < frames_; ++frame) {
            const auto p = probabilities.subspan(std::size_t(frame * speakers_), std::size_t(speakers_));
            float logSilence = 0;
            for (const float probability : p) logSilence += logarithm(1 - probability);
            for (std::int64_t speaker = 0; speaker < speakers_; ++speaker) {
                const float own = p[std::size_t(speaker)];
                // Only the others must be silent, so take the speaker's own part out of `logSilence`. `ln2`
                // makes the score 0 for a probability of 0.5.
                at(speaker, frame) = logarithm(own) - logarithm(1 - own) + ln2 + logSilence;
            }
        }
    }

    /// Drops each speaker's scores for the frames in which they are silent. If at least `enough` of their
    /// remaining scores are positive, also drops those that aren't.
    void dropUnclear(std::span<const float> probabilities, std::int64_t enough) {
        for (std::int64_t speaker = 0; speaker < speakers_; ++speaker) {
            const auto speaks = [&](std::int64_t frame) {
                return probabilities[std::size_t(frame * speakers_ + speaker)] > 0.5f;
            };
            std::int64_t clear = 0;
            for (std::int64_t frame = 0; frame < frames_; ++frame)
                clear += speaks(frame) && at(speaker, frame) > 0;
            for (std::int64_t frame = 0; frame < frames_; ++frame)
                if (float& score = at(speaker, frame); !speaks(frame) || (score <= 0 && clear >= enough))
                    score = -infinity;
        }
    }

    /// Adds `boost` to the `count` best scores of each speaker.
    void boostBest(std::int64_t count, float boost) {
        for (std::int64_t speaker = 0; speaker < speakers_; ++speaker) {
            std::vector<std::int64_t> positions(std::size_t(frames_), 0);
            std::iota(positions.begin(), positions.end(), speaker * rowLength_);
            keepBest(positions, count);
            for (const std::int64_t position : positions) scores_[std::size_t(position)] += boost;
        }
    }

    /// Keeps the `count` positions with the best scores. Of equal scores, the first ones are kept. Frames
    /// that `dropUnclear` has dropped are never kept.
    void keepBest(std::vector<std::int64_t>& positions, std::int64_t count) const {
        const auto score = [&](std::int64_t position) { return scores_[std::size_t(position)]; };
        std::erase_if(positions, [&](std::int64_t position) { return score(position) == -infinity; });
        count = std::clamp<std::int64_t>(count, 0, std::ssize(positions));
        std::partial_sort(positions.begin(), positions.begin() + count, positions.end(),
                          [&](std::int64_t a, std::int64_t b) {
                              return score(a) != score(b) ? score(a) > score(b) : a < b;
                          });
        positions.resize(std::size_t(count));
    }

    const SpeakerMemorySettings& settings_;
    const std::int64_t speakers_, frames_, rowLength_;
    std::vector<float> scores_;
};

} // namespace

SpeakerFrames SpeakerMemory::advanceQueue(const SpeakerMemorySettings& settings, const SpeakerChunk& chunk) {
    const std::int64_t speakers = settings.numSpeakers, dims = settings.preEncoderDims;
    // The network's predictions are for the cache, the queue and the chunk, one after the other.
    const auto predictions = [&](std::int64_t first, std::int64_t count) {
        return chunk.predictions.subspan(std::size_t(first * speakers), std::size_t(count * speakers));
    };
    const auto queued = predictions(spkcacheLength, fifoLength);
    fifoPreds.assign(queued.begin(), queued.end());
    append(fifoPreds, predictions(spkcacheLength + fifoLength + chunk.leftContext, chunk.coreFrames));
    append(fifo, chunk.embeddings.subspan(std::size_t(chunk.leftContext * dims),
                                          std::size_t(chunk.coreFrames * dims)));
    fifoLength += chunk.coreFrames;

    const std::int64_t excess = fifoLength - settings.maxFifoLength;
    std::int64_t removed = 0;
    if (excess > 0)
        removed = std::min(fifoLength, std::max(settings.minDequeuedFrames, excess));
    else if (chunk.coreFrames == 0 && settings.emptiesFifoWithoutNewFrames)
        removed = fifoLength;
    fifoLength -= removed;
    return {takeFirst(fifo, removed * dims), takeFirst(fifoPreds, removed * speakers)};
}

void SpeakerMemory::addToCache(const SpeakerMemorySettings& settings, const SpeakerFrames& dequeued,
                               std::span<const float> predictions, std::span<const float> silence) {
    const std::int64_t speakers = settings.numSpeakers, dims = settings.preEncoderDims;
    const std::int64_t oldLength = spkcacheLength;
    spkcacheLength += std::ssize(dequeued.embeddings) / dims;
    const bool overflows = spkcacheLength > settings.maxSpkcacheLength;
    // The cache stores probabilities only from its first overflow on. The network has just returned those for
    // the frames that are in the cache already: `predictions` begins with them.
    if (overflows && !spkcachePreds) {
        const auto ofCache = predictions.first(std::size_t(oldLength * speakers));
        spkcachePreds.emplace(ofCache.begin(), ofCache.end());
    }
    append(spkcache, dequeued.embeddings);
    if (spkcachePreds) append(*spkcachePreds, dequeued.probabilities);
    if (!overflows) return;

    SpeakerFrames kept;
    kept.embeddings.reserve(std::size_t(settings.maxSpkcacheLength * dims));
    for (const std::int64_t frame : FrameScores(settings, *spkcachePreds).chooseFrames()) {
        if (frame == silentFrame) {
            append(kept.embeddings, silence);
            kept.probabilities.resize(kept.probabilities.size() + std::size_t(speakers));
            continue;
        }
        append(kept.embeddings, std::span(spkcache).subspan(std::size_t(frame * dims), std::size_t(dims)));
        append(kept.probabilities,
               std::span(*spkcachePreds).subspan(std::size_t(frame * speakers), std::size_t(speakers)));
    }
    spkcache = std::move(kept.embeddings);
    spkcachePreds = std::move(kept.probabilities);
    spkcacheLength = settings.maxSpkcacheLength;
}

} // namespace vantor
