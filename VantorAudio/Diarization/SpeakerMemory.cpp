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
          rowLength_(frames_ + settings.spkcacheSilFramesPerSpk),
          scores_(std::size_t(rowLength_ * speakers_), infinity) {
        const float quota = float(settings.spkcacheLen / speakers_ - settings.spkcacheSilFramesPerSpk);
        score(probabilities);
        dropWeak(probabilities, std::int64_t(quota * settings.minPosScoresRate));
        // The frames after the first `spkcacheLen` are new. Raise their scores, so that they have a chance
        // against frames that were chosen before.
        for (std::int64_t speaker = 0; speaker < speakers_; ++speaker)
            for (std::int64_t frame = settings.spkcacheLen; frame < frames_; ++frame)
                at(speaker, frame) += settings.scoresBoostLatest;
        // Raise the best scores of each speaker, so that nobody is crowded out. Scores are logarithms of
        // probabilities, so adding ln 2 doubles a probability.
        boostBest(std::int64_t(quota * settings.strongBoostRate), 2 * ln2);
        boostBest(std::int64_t(quota * settings.weakBoostRate), ln2);
    }

    /// Returns the frames for the cache, sorted by speaker, then by time; -1 stands for silence.
    std::vector<std::int64_t> chooseFrames() const {
        std::vector<std::int64_t> positions(scores_.size());
        std::iota(positions.begin(), positions.end(), 0);
        keepBest(positions, settings_.spkcacheLen);
        std::sort(positions.begin(), positions.end());
        for (std::int64_t& position : positions)
            position = position % rowLength_ < frames_ ? position % rowLength_ : -1;
        positions.resize(std::size_t(settings_.spkcacheLen), -1);
        return positions;
    }

private:
    float& at(std::int64_t speaker, std::int64_t frame) {
        return scores_[std::size_t(speaker * rowLength_ + frame)];
    }

    /// Scores the probability that this speaker talks and nobody else does. The score is positive if the
    /// probability is above 0.5.
    void score(std::span<const float> probabilities) {
        // With the arguments in this order, NaN becomes the threshold.
        const auto logarithm = [&](float p) { return std::log(std::max(settings_.predScoreThreshold, p)); };
        for (std::int64_t frame = 0; frame < frames_; ++frame) {
            const auto p = probabilities.subspan(std::size_t(frame * speakers_), std::size_t(speakers_));
            float logSilence = 0;
            for (const float probability : p) logSilence += logarithm(1 - probability);
            for (std::int64_t speaker = 0; speaker < speakers_; ++speaker) {
                const float own = p[std::size_t(speaker)];
                at(speaker, frame) = logarithm(own) - logarithm(1 - own) + ln2 + logSilence;
            }
        }
    }

    /// Drops the frames in which a speaker is silent. If a speaker has at least `enough` clear frames, drops
    /// the unclear ones, too. A frame is clear if its score is positive.
    void dropWeak(std::span<const float> probabilities, std::int64_t enough) {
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

    /// Keeps the `count` positions with the best scores. Of equal scores, the first ones are kept. Dropped
    /// frames are never kept.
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

SpeakerFrames SpeakerMemory::enqueue(const SpeakerMemorySettings& settings, const SpeakerChunk& chunk) {
    const std::int64_t speakers = settings.numSpeakers, dims = settings.preEncoderDims;
    const auto predictions = [&](std::int64_t first, std::int64_t count) {
        return chunk.predictions.subspan(std::size_t(first * speakers), std::size_t(count * speakers));
    };
    const auto queued = predictions(spkcacheLength, fifoLength);
    // With each chunk, the network also returns new probabilities for the frames in the queue.
    fifoPreds.assign(queued.begin(), queued.end());
    append(fifoPreds, predictions(spkcacheLength + fifoLength + chunk.leftContext, chunk.coreFrames));
    append(fifo, chunk.embeddings.subspan(std::size_t(chunk.leftContext * dims),
                                          std::size_t(chunk.coreFrames * dims)));
    fifoLength += chunk.coreFrames;

    std::int64_t spilled = 0;
    if (fifoLength > settings.fifoLen)
        spilled =
            std::min(fifoLength, std::max(settings.spkcacheUpdatePeriod, fifoLength - settings.fifoLen));
    else if (chunk.coreFrames == 0 && settings.silentChunkEmptiesFifo)
        spilled = fifoLength;
    fifoLength -= spilled;
    return {takeFirst(fifo, spilled * dims), takeFirst(fifoPreds, spilled * speakers)};
}

void SpeakerMemory::store(const SpeakerMemorySettings& settings, const SpeakerFrames& spilled,
                          std::span<const float> predictions, std::span<const float> silence) {
    const std::int64_t speakers = settings.numSpeakers, dims = settings.preEncoderDims,
                       length = spkcacheLength + std::ssize(spilled.embeddings) / dims;
    // The cache overflows for the first time, and needs its own copy of the probabilities from now on.
    if (length > settings.spkcacheLen && !spkcachePreds) {
        const auto fresh = predictions.first(std::size_t(spkcacheLength * speakers));
        spkcachePreds.emplace(fresh.begin(), fresh.end());
    }
    append(spkcache, spilled.embeddings);
    if (spkcachePreds) append(*spkcachePreds, spilled.probabilities);
    spkcacheLength = length;
    if (length <= settings.spkcacheLen) return;

    SpeakerFrames kept;
    kept.embeddings.reserve(std::size_t(settings.spkcacheLen * dims));
    for (const std::int64_t frame : FrameScores(settings, *spkcachePreds).chooseFrames()) {
        if (frame < 0) {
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
    spkcacheLength = settings.spkcacheLen;
}

} // namespace vantor
