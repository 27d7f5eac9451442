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

/// Finds stretches of speech without tokens. Returns each only once.
class GapSearch {
public:
    /// `energySums` contains the sum of squares of each whole frame. A gap has at least `minSeconds`; without
    /// marked words, at least 18 frames (1.4 s).
    GapSearch(std::span<const float> energySums, float silence, double minSeconds, bool includesStart,
              const WordRules& rules)
        : rules_(rules),
          minFrames_(std::max(rules.spliceSafeTokenIds ? 2 : 18, int(minSeconds / frameSeconds))),
          includesStart_(includesStart),
          gapsLeft_(std::max(32, int(double(energySums.size()) * frameSeconds / 60 * 12))) {
        for (const float sum : energySums) rms_.push_back(std::sqrt(sum / float(frameSamples)));
        speechRms_ = adaptiveSpeechRmsThreshold(silence);
    }

    std::vector<SeamGap> find(const RecognizedTokens& tokens) {
        std::vector<SeamGap> gaps;
        for (std::size_t next = includesStart_ ? 0 : 1; next < tokens.size() && gapsLeft_ > 0; ++next) {
            if (rules_.spliceSafeTokenIds && !rules_.isMarkedWordStart(tokens[next])) continue;
            const RecognizedToken* const before = next > 0 ? &tokens[next - 1] : nullptr;
            const int start = before ? before->timestamp + std::max(1, before->duration) : 0;
            const int end = tokens[next].timestamp;
            if (end - start < minFrames_ || seen_.contains(start) || speechLikeSeconds(start, end) < 0.5)
                continue;
            seen_.insert(start);
            --gapsLeft_;
            SeamGap gap{start, end, std::nullopt, neighborWord(tokens, next, 1, rules_)};
            if (before) gap.leadWord = neighborWord(tokens, next - 1, -1, rules_);
            gaps.push_back(std::move(gap));
        }
        return gaps;
    }

private:
    /// Returns the level above which sound counts as speech: 30 % of the level that a quarter of the
    /// recording exceeds.
    float adaptiveSpeechRmsThreshold(float silence) const {
        constexpr float highest = 0.008f;
        std::vector<float> loud;
        std::ranges::copy_if(rms_, std::back_inserter(loud), [](float rms) { return rms > 0; });
        if (loud.empty()) return highest;
        const auto quartile =
            loud.begin() + std::min(std::ssize(loud) - 1, std::ptrdiff_t(double(loud.size()) * 0.75));
        std::ranges::nth_element(loud, quartile);
        return std::clamp(*quartile * 0.3f, silence, highest);
    }
    /// Returns how many seconds between two frames are loud enough for speech.
    double speechLikeSeconds(int start, int end) const {
        const auto frame = [this](int index) {
            return rms_.begin() + std::min<std::ptrdiff_t>(index, std::ssize(rms_));
        };
        return double(
                   std::count_if(frame(start), frame(end), [this](float rms) { return rms > speechRms_; })) *
               frameSeconds;
    }

    const WordRules& rules_;
    const int minFrames_;
    const bool includesStart_;
    int gapsLeft_; ///< limits the work to 12 gaps per minute, or 32 if that is more
    std::vector<float> rms_;
    float speechRms_ = 0;
    std::set<int> seen_;
};

/// A stretch of sound around a gap, to be decoded again.
struct Placement {
    std::int64_t start, end;
    bool isLastChunk;
};

/// Returns the stretches to try in turn. For a gap of more than 17 frames (1.4 s), these are a whole window
/// from the gap's start, and one around its middle. The last one is only the gap with a margin of 0.8 s.
std::vector<Placement> placementsAround(const SeamGap& gap, std::int64_t windowSamples,
                                        std::int64_t totalSamples) {
    constexpr std::int64_t margin = 10 * frameSamples;
    const std::int64_t start = std::int64_t(gap.startFrame) * frameSamples;
    const std::int64_t end = std::min(std::int64_t(gap.endFrame) * frameSamples, totalSamples);
    std::vector<Placement> placements;
    const auto add = [&](std::int64_t wantedStart, std::int64_t wantedLength) {
        const std::int64_t length = std::min(wantedLength, windowSamples);
        const std::int64_t first = std::max<std::int64_t>(0, std::min(wantedStart, totalSamples - length)) /
                                   frameSamples * frameSamples;
        placements.push_back({first, std::min(first + length, totalSamples), first + length >= totalSamples});
    };
    if (gap.endFrame - gap.startFrame > 17) {
        add(start, windowSamples);
        add((start + end) / 2 - windowSamples / 2, windowSamples);
    }
    add(start - margin, end - start + 2 * margin);
    return placements;
}

const AppLogger& logger() {
    static const AppLogger instance("ChunkProcessor");
    return instance;
}

} // namespace

RecognizedTokens ChunkProcessor::repairSeamGaps(RecognizedTokens tokens, const Job& job) const {
    const WordRules rules{job.rules.spliceSafeTokenIds, job.vocabulary()};
    const auto& ladder = job.models().encoderLadder;
    const int longest = ladder.empty() ? ASRConstants::maxModelSamples
                                       : std::min(ASRConstants::maxModelSamples,
                                                  int(ladder.front().seconds * ASRConstants::sampleRate));
    const int windowSamples =
        std::max((longest - ASRConstants::melHopSize) / frameSamples * frameSamples, frameSamples);
    GapSearch search(std::span(job.levels.energySums).first(std::size_t(totalSamples / frameSamples)),
                     job.levels.silence, job.manager.config().seamGapRepairMinGapSeconds,
                     versionInfo(job.models().version).isV3Family, rules);

    // The recovered tokens may leave smaller gaps, which the next pass tries to fill.
    for (int pass = 0; pass < 3; ++pass) {
        const std::vector<SeamGap> gaps = search.find(tokens);
        std::vector<RecognizedTokens> recovered(gaps.size());
        Workers<RecognizedTokens> workers(
            job.manager.config().parallelChunkConcurrency,
            [&](std::size_t index, RecognizedTokens found) { recovered[index] = std::move(found); });
        for (std::size_t i = 0; i < gaps.size(); ++i)
            workers.add(i, [&, &gap = gaps[i]] {
                for (const Placement& placement : placementsAround(gap, windowSamples, totalSamples)) {
                    const RecognizedTokens decoded =
                        decode(job, read(placement.start, placement.end),
                               {.isLastChunk = placement.isLastChunk,
                                .globalFrameOffset = int(placement.start / frameSamples)});
                    RecognizedTokens candidate = spliceCandidate(decoded, gap, rules);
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
