#include "VantorAudio/Foundation/AppLogger.h"
#include "VantorAudio/Transducer/ChunkProcessor.h"
#include "VantorAudio/Transducer/SeamGap.h"
#include "VantorAudio/Transducer/Workers.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <span>

namespace vantor {

namespace {

constexpr int frameSamples = ASRConstants::samplesPerEncoderFrame;
constexpr double frameSeconds = ASRConstants::secondsPerEncoderFrame;

/// Finds stretches of speech without tokens. They are called seam gaps, because many are at the seam of two
/// windows. Returns each only once.
class GapSearch {
public:
    /// `energySums` contains the sum of squares of each whole frame.
    GapSearch(std::span<const float> energySums, float silenceRms, double minSeconds,
              bool searchesBeforeFirstToken, const WordRules& rules)
        : rules_(rules), searchesBeforeFirstToken_(searchesBeforeFirstToken) {
        // If the vocabulary doesn't mark where words begin, a short gap may lie within a word.
        const int leastFrames = rules.areWordsMarked() ? 2 : 18; // 0.16 or 1.4 s
        minFrames_ = std::max(leastFrames, int(minSeconds / frameSeconds));
        // To limit the work, search 12 gaps per minute, but 32 in a short recording.
        const double minutes = double(energySums.size()) * frameSeconds / 60;
        gapsLeft_ = std::max(32, int(minutes * 12));
        for (const float sum : energySums) frameRms_.push_back(std::sqrt(sum / float(frameSamples)));
        speechRms_ = adaptiveSpeechRmsThreshold(silenceRms);
    }

    std::vector<SeamGap> find(const RecognizedTokens& tokens) {
        constexpr double minSpeechSeconds = 0.5;
        std::vector<SeamGap> gaps;
        for (std::size_t next = searchesBeforeFirstToken_ ? 0 : 1; next < tokens.size() && gapsLeft_ > 0;
             ++next) {
            if (!rules_.beginsWord(tokens[next])) continue;
            const RecognizedToken* const before = next > 0 ? &tokens[next - 1] : nullptr;
            const int start = before ? before->timestamp + std::max(1, before->duration) : 0;
            const int end = tokens[next].timestamp;
            if (end - start < minFrames_ || foundStarts_.contains(start) ||
                speechLikeSeconds(start, end) < minSpeechSeconds)
                continue;
            foundStarts_.insert(start);
            --gapsLeft_;
            // The lead word is the one before the gap, and the tail word the one after it.
            SeamGap gap{.startFrame = start,
                        .endFrame = end,
                        .leadWord = std::nullopt,
                        .tailWord = neighborWord(tokens, next, Direction::forwards, rules_)};
            if (before) gap.leadWord = neighborWord(tokens, next - 1, Direction::backwards, rules_);
            gaps.push_back(std::move(gap));
        }
        return gaps;
    }

private:
    /// Returns the level above which sound counts as speech: 30 % of the level that a quarter of the
    /// recording exceeds. Digital silence isn't counted.
    float adaptiveSpeechRmsThreshold(float silenceRms) const {
        constexpr float maxThreshold = 0.008f; // quiet speech in a loud recording counts, too
        std::vector<float> levels;
        std::ranges::copy_if(frameRms_, std::back_inserter(levels), [](float rms) { return rms > 0; });
        if (levels.empty()) return maxThreshold;
        const auto quartile =
            levels.begin() + std::min(std::ssize(levels) - 1, std::ptrdiff_t(double(levels.size()) * 0.75));
        std::ranges::nth_element(levels, quartile);
        return std::clamp(*quartile * 0.3f, silenceRms, maxThreshold);
    }
    /// Returns how many seconds between two frames are loud enough for speech.
    double speechLikeSeconds(int start, int end) const {
        const auto frame = [this](int index) {
            return frameRms_.begin() + std::min<std::ptrdiff_t>(index, std::ssize(frameRms_));
        };
        const auto loudFrames =
            std::count_if(frame(start), frame(end), [this](float rms) { return rms > speechRms_; });
        return double(loudFrames) * frameSeconds;
    }

    const WordRules& rules_;
    const bool searchesBeforeFirstToken_;
    int minFrames_ = 0;           ///< length of the shortest gap
    int gapsLeft_ = 0;            ///< how many more gaps may be returned
    std::vector<float> frameRms_; ///< loudness of each frame, as a root mean square
    float speechRms_ = 0;         ///< a louder frame may be speech
    std::set<int> foundStarts_;   ///< frames where the gaps returned so far start
};

/// A stretch of sound to decode again, in samples.
struct Stretch {
    std::int64_t start, end;
    bool reachesEnd; ///< whether the recording ends here
};

/// Returns the stretches of sound to try in turn for a gap. If it is longer than a word (17 frames, 1.4 s),
/// the first ones are a whole window from its start and one around its middle. The last stretch, often the
/// only one, is the gap itself with a margin of 0.8 s.
std::vector<Stretch> stretchesAround(const SeamGap& gap, std::int64_t windowSamples,
                                     std::int64_t totalSamples) {
    constexpr std::int64_t margin = 10 * frameSamples;
    const std::int64_t start = std::int64_t(gap.startFrame) * frameSamples;
    const std::int64_t end = std::min(std::int64_t(gap.endFrame) * frameSamples, totalSamples);
    std::vector<Stretch> stretches;
    const auto add = [&](std::int64_t wantedStart, std::int64_t wantedLength) {
        const std::int64_t length = std::min(wantedLength, windowSamples);
        const std::int64_t possibleStart =
            std::max<std::int64_t>(0, std::min(wantedStart, totalSamples - length));
        const std::int64_t first = possibleStart / frameSamples * frameSamples;
        stretches.push_back({.start = first,
                             .end = std::min(first + length, totalSamples),
                             .reachesEnd = first + length >= totalSamples});
    };
    if (gap.endFrame - gap.startFrame > 17) {
        add(start, windowSamples);
        add((start + end) / 2 - windowSamples / 2, windowSamples);
    }
    add(start - margin, end - start + 2 * margin);
    return stretches;
}

const AppLogger& logger() {
    static const AppLogger instance("ChunkProcessor");
    return instance;
}

} // namespace

RecognizedTokens ChunkProcessor::repairSeamGaps(RecognizedTokens tokens, const Job& job) const {
    // "Splice-safe" tokens are those before which the text may be cut.
    const WordRules wordRules{job.rules.spliceSafeTokenIds, job.vocabulary()};
    // Each stretch to decode again must fit the encoder for the shortest sound, which is the fastest.
    const auto& ladder = job.models().encoderLadder;
    int encoderSamples = ASRConstants::maxModelSamples;
    if (!ladder.empty())
        encoderSamples = std::min(encoderSamples, int(ladder.front().seconds * ASRConstants::sampleRate));
    const int windowSamples =
        std::max((encoderSamples - inputMargin) / frameSamples * frameSamples, frameSamples);
    GapSearch search(std::span(job.loudness.energySums).first(std::size_t(totalSamples / frameSamples)),
                     job.loudness.silenceRms, job.manager.config().seamGapRepairMinGapSeconds,
                     /*searchesBeforeFirstToken=*/versionInfo(job.models().version).isV3Family, wordRules);

    // The recovered tokens may leave smaller gaps, which the next pass tries to fill.
    for (int pass = 0; pass < 3; ++pass) {
        const std::vector<SeamGap> gaps = search.find(tokens);
        std::vector<RecognizedTokens> recovered(gaps.size());
        Workers<RecognizedTokens> workers(
            job.manager.config().parallelChunkConcurrency,
            [&](std::size_t index, RecognizedTokens found) { recovered[index] = std::move(found); });
        for (std::size_t i = 0; i < gaps.size(); ++i)
            workers.add(i, [&, &gap = gaps[i]] {
                for (const Stretch& stretch : stretchesAround(gap, windowSamples, totalSamples)) {
                    const RecognizedTokens decoded =
                        decode(job, read(stretch.start, stretch.end),
                               {.isLastChunk = stretch.reachesEnd,
                                .globalFrameOffset = int(stretch.start / frameSamples)});
                    RecognizedTokens candidate = spliceCandidate(decoded, gap, wordRules);
                    if (isConfidentSplice(candidate)) return candidate;
                }
                return RecognizedTokens();
            });
        workers.finish();

        const std::size_t count = tokens.size();
        for (std::size_t i = 0; i < gaps.size(); ++i) {
            if (recovered[i].empty()) continue;
            logger().info(fmt::format("Seam-gap repair: recovered {} tokens in {:.2f}s–{:.2f}s gap",
                                      recovered[i].size(), gaps[i].startFrame * frameSeconds,
                                      gaps[i].endFrame * frameSeconds));
            tokens.insert(tokens.end(), recovered[i].begin(), recovered[i].end());
        }
        if (tokens.size() == count) break;
        std::ranges::stable_sort(tokens, {}, &RecognizedToken::timestamp);
    }
    return tokens;
}

} // namespace vantor
