#include "VantorAudio/Diarization/Timeline/DiarizerTimeline.h"

#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>
#include <utility>

namespace vantor {
namespace {

using Case = DiarizerTimelineError::Case;

float valueAt(std::span<const float> values, std::int64_t frames, std::int64_t speaker, std::int64_t frame,
              std::int64_t numSpeakers) {
    if (frame < 0 || frame >= frames || speaker < 0 || speaker >= numSpeakers) return 0;
    const auto position = std::size_t(frame * numSpeakers + speaker);
    return position < values.size() ? values[position] : 0;
}

} // namespace

/// Returns the probability itself or its logit.
float toActivity(DiarizerActivityType type, float probability) {
    if (type == DiarizerActivityType::sigmoids) return probability;
    const float p = std::clamp(probability, 1e-6f, 0.999999f); // keeps the logarithm finite
    return std::log(p / (1 - p));
}

std::int64_t framesIn(float seconds, float frameDurationSeconds) {
    const auto frames = platform::numbers::truncated(std::round(seconds / frameDurationSeconds));
    if (!frames) // infinite, too large or not a number
        throw std::invalid_argument("DiarizerTimeline: time out of range");
    return *frames;
}

float DiarizerChunkResult::probability(std::int64_t speaker, std::int64_t frame,
                                       std::int64_t numSpeakers) const {
    return valueAt(finalizedPredictions, finalizedFrameCount, speaker, frame, numSpeakers);
}

float DiarizerChunkResult::tentativeProbability(std::int64_t speaker, std::int64_t frame,
                                                std::int64_t numSpeakers) const {
    return valueAt(tentativePredictions, tentativeFrameCount, speaker, frame, numSpeakers);
}

DiarizerTimelineError::DiarizerTimelineError(Case why, std::size_t values, std::int64_t speakers)
    : Error(fmt::format("The number of {} predictions ({}) isn't a multiple of the speaker count ({}).",
                        why == Case::misalignedFinalizedPredictions ? "finalized" : "tentative", values,
                        speakers)),
      kind(why),
      count(values),
      speakerCount(speakers) {}

/// Goes through the frames of one slot and emits the segments that are complete. Its state is the slot's
/// unfinished segment, which consists of runs of speech; see SegmentScratch.
class DiarizerTimeline::Segmentation {
public:
    Segmentation(const DiarizerTimelineConfig& config, SegmentScratch state, std::int64_t slot,
                 bool isFinalized, std::vector<DiarizerSegment>& segments)
        : config_(config), state_(state), slot_(slot), isFinalized_(isFinalized), segments_(segments) {}

    void add(std::int64_t frame, float probability) {
        if (!state_.speaking && probability > config_.onsetThreshold)
            beginRun(frame - config_.onsetPadFrames);
        else if (state_.speaking && probability < config_.offsetThreshold)
            endRun(frame + config_.offsetPadFrames);
        if (!state_.speaking) return;
        ++state_.unmergedActiveFrameCount;
        state_.unmergedActivitySum += toActivity(config_.activityType, probability);
    }

    /// Called after the last finalized frame. Emits the latest segment if the pause after it is already too
    /// long for another run to continue it. Returns the state for the next chunk.
    SegmentScratch endFinalized(std::int64_t end) {
        // The next run can't begin before `end` - `onsetPadFrames`. Subtracting `offsetPadFrames`, too, only
        // delays the segment a little.
        const std::int64_t boundary =
            end - config_.minFramesOff - config_.onsetPadFrames - config_.offsetPadFrames;
        if (state_.hasSegment && state_.endFrame < boundary) {
            emit(state_.endFrame);
            state_.hasSegment = false;
        }
        return state_;
    }

    /// Called after the last tentative frame. Emits all speech found so far, even if it isn't complete.
    void endTentative(std::int64_t end) {
        if (state_.hasSegment) emit(state_.endFrame); // the frames end in the pause after a run
        const std::int64_t runEnd = end + config_.offsetPadFrames;
        if (!state_.speaking || runEnd < state_.startFrame + minLength()) return;
        if (isRunLongEnough(runEnd)) {
            mergeRun();
            emit(runEnd);
        } else {
            emit(state_.endFrame); // the run is too short, but continues a segment: emit only the segment
        }
    }

private:
    /// Returns the minimum length of a run, with its padding. Shorter ones are dropped.
    std::int64_t minLength() const {
        return config_.onsetPadFrames + config_.offsetPadFrames + config_.minFramesOn;
    }
    bool isRunLongEnough(std::int64_t runEnd) const {
        return runEnd >= state_.unmergedStartFrame + minLength();
    }

    void beginRun(std::int64_t start) {
        state_.unmergedStartFrame = start;
        state_.unmergedActiveFrameCount = 0;
        state_.unmergedActivitySum = 0;
        // After a short pause, the run continues the unfinished segment. After a longer one, that segment is
        // complete, and the run begins another.
        const bool continues = state_.hasSegment && state_.endFrame + config_.minFramesOff >= start;
        if (state_.hasSegment && !continues) emit(state_.endFrame);
        if (!continues) state_.startFrame = start;
        state_.speaking = true;
        state_.hasSegment = false; // until the run ends
    }

    void endRun(std::int64_t end) {
        state_.speaking = false;
        if (isRunLongEnough(end)) {
            mergeRun();
            state_.endFrame = end;
            state_.hasSegment = true;
        } else {
            // Drop the run. If it continued a segment, the next run may still continue the same segment.
            // Otherwise, `startFrame` is where this run began, and `endFrame` is where an earlier segment
            // ended.
            const bool continuedSegment = state_.endFrame >= state_.startFrame + minLength();
            state_.hasSegment = continuedSegment;
        }
    }

    /// Adds the latest run's activity to that of the segment.
    void mergeRun() {
        state_.activeFrameCount += state_.unmergedActiveFrameCount;
        state_.activitySum += state_.unmergedActivitySum;
    }

    void emit(std::int64_t end) {
        const float activity =
            state_.activeFrameCount < 1 ? 0 : state_.activitySum / float(state_.activeFrameCount);
        segments_.emplace_back(slot_, state_.startFrame, end, isFinalized_, config_.frameDurationSeconds,
                               activity);
        state_.activitySum = 0;
        state_.activeFrameCount = 0;
    }

    const DiarizerTimelineConfig& config_;
    SegmentScratch state_;
    const std::int64_t slot_;
    const bool isFinalized_;
    std::vector<DiarizerSegment>& segments_;
};

DiarizerTimeline::DiarizerTimeline(const DiarizerTimelineConfig& config) : config_(config) {
    if (config.numSpeakers < 1) throw std::invalid_argument("DiarizerTimeline: no speakers");
    if (!(config.frameDurationSeconds > 0) || !std::isfinite(config.frameDurationSeconds))
        throw std::invalid_argument("DiarizerTimeline: invalid frame duration");
    unfinishedSegments_.resize(std::size_t(config.numSpeakers));
}

DiarizerTimeline::DiarizerTimeline(const DiarizerTimelineConfig& config,
                                   std::vector<float> finalizedPredictions,
                                   std::vector<float> tentativePredictions, bool isComplete)
    : DiarizerTimeline(config) {
    rebuild(std::move(finalizedPredictions), std::move(tentativePredictions), /*keepingSpeakers=*/false,
            isComplete);
}

DiarizerTimeline::DiarizerTimeline(const DiarizerTimelineConfig& config, const Snapshot& snapshot)
    : DiarizerTimeline(config) {
    if (snapshot.scratches.size() != unfinishedSegments_.size())
        throw std::invalid_argument("DiarizerTimeline: the snapshot has a different number of speakers");
    rollback(snapshot, /*keepingSpeakers=*/false); // adds no speakers
    if (config.storeSegments)
        for (const auto& [slot, speaker] : snapshot.speakers)
            speakers_.emplace(slot, std::make_shared<DiarizerSpeaker>(speaker));
}

std::vector<float> DiarizerTimeline::finalizedPredictions() const {
    std::lock_guard lock(mutex_);
    return finalizedPredictions_;
}

std::vector<float> DiarizerTimeline::tentativePredictions() const {
    std::lock_guard lock(mutex_);
    return tentativePredictions_;
}

std::int64_t DiarizerTimeline::numFinalizedFrames() const {
    std::lock_guard lock(mutex_);
    return finalizedCursorFrame_;
}

std::int64_t DiarizerTimeline::numTentativeFrames() const {
    std::lock_guard lock(mutex_);
    return std::ssize(tentativePredictions_) / config_.numSpeakers;
}

std::int64_t DiarizerTimeline::numFrames() const {
    std::lock_guard lock(mutex_);
    return finalizedCursorFrame_ + std::ssize(tentativePredictions_) / config_.numSpeakers;
}

float DiarizerTimeline::storedValue(std::span<const float> values, std::int64_t speaker,
                                    std::int64_t frame) const {
    const std::int64_t frames = std::ssize(values) / config_.numSpeakers;
    return frame < 0 || frame >= frames || speaker < 0 || speaker >= config_.numSpeakers
               ? std::numeric_limits<float>::quiet_NaN()
               : values[std::size_t(frame * config_.numSpeakers + speaker)];
}

float DiarizerTimeline::probability(std::int64_t speaker, std::int64_t frame) const {
    std::lock_guard lock(mutex_);
    // The oldest finalized frames may have been dropped, see `trimPredictions`.
    const std::int64_t stored = std::ssize(finalizedPredictions_) / config_.numSpeakers,
                       firstStored = finalizedCursorFrame_ - stored;
    return storedValue(finalizedPredictions_, speaker, frame - firstStored);
}

float DiarizerTimeline::tentativeProbability(std::int64_t speaker, std::int64_t frame) const {
    std::lock_guard lock(mutex_);
    return storedValue(tentativePredictions_, speaker, frame - finalizedCursorFrame_);
}

DiarizerTimeline::Speakers DiarizerTimeline::speakers() const {
    std::lock_guard lock(mutex_);
    return speakers_;
}

bool DiarizerTimeline::hasSegments() const {
    std::lock_guard lock(mutex_);
    return std::any_of(speakers_.begin(), speakers_.end(),
                       [](const auto& entry) { return entry.second->hasSegments(); });
}

void DiarizerTimeline::verifyPredictionCounts(std::span<const float> finalized,
                                              std::span<const float> tentative) const {
    const auto speakers = std::size_t(config_.numSpeakers);
    if (finalized.size() % speakers != 0)
        throw DiarizerTimelineError(Case::misalignedFinalizedPredictions, finalized.size(),
                                    config_.numSpeakers);
    if (tentative.size() % speakers != 0)
        throw DiarizerTimelineError(Case::misalignedTentativePredictions, tentative.size(),
                                    config_.numSpeakers);
}

DiarizerTimelineUpdate DiarizerTimeline::addPredictions(std::vector<float> finalizedPredictions,
                                                        std::vector<float> tentativePredictions) {
    std::lock_guard lock(mutex_);
    verifyPredictionCounts(finalizedPredictions, tentativePredictions);
    return segment(std::move(finalizedPredictions), std::move(tentativePredictions));
}

DiarizerTimelineUpdate DiarizerTimeline::addChunk(DiarizerChunkResult chunk) {
    std::lock_guard lock(mutex_);
    verifyPredictionCounts(chunk.finalizedPredictions, chunk.tentativePredictions);
    return segment(std::move(chunk));
}

DiarizerTimelineUpdate DiarizerTimeline::rebuild(std::vector<float> finalizedPredictions,
                                                 std::vector<float> tentativePredictions,
                                                 bool keepingSpeakers, bool isComplete) {
    std::lock_guard lock(mutex_);
    verifyPredictionCounts(finalizedPredictions, tentativePredictions);
    resetWhileLocked();
    if (!keepingSpeakers) speakers_.clear();
    DiarizerTimelineUpdate update = segment(std::move(finalizedPredictions), std::move(tentativePredictions));
    if (isComplete) finalizeWhileLocked();
    return update;
}

DiarizerTimelineUpdate DiarizerTimeline::segment(std::vector<float> finalizedPredictions,
                                                 std::vector<float> tentativePredictions) {
    const std::int64_t finalized = std::ssize(finalizedPredictions) / config_.numSpeakers,
                       tentative = std::ssize(tentativePredictions) / config_.numSpeakers;
    return segment({finalizedCursorFrame_, std::move(finalizedPredictions), finalized,
                    std::move(tentativePredictions), tentative});
}

DiarizerTimelineUpdate DiarizerTimeline::segment(DiarizerChunkResult chunk) {
    // After the end of a stream, begin without unfinished segments, as if silence came before the chunk.
    if (std::exchange(isEnded_, false)) unfinishedSegments_.assign(unfinishedSegments_.size(), {});
    finalizedPredictions_.insert(finalizedPredictions_.end(), chunk.finalizedPredictions.begin(),
                                 chunk.finalizedPredictions.end());
    trimPredictions();
    tentativePredictions_ = chunk.tentativePredictions;
    for (const auto& [slot, speaker] : speakers_) speaker->clearTentative();

    DiarizerTimelineUpdate update;
    update.finalizedSegments = updateSegments(chunk.finalizedPredictions, /*isFinalized=*/true);
    finalizedCursorFrame_ += chunk.finalizedFrameCount;
    update.tentativeSegments = updateSegments(chunk.tentativePredictions, /*isFinalized=*/false);
    update.chunkResult = std::move(chunk);
    return update;
}

std::vector<DiarizerSegment> DiarizerTimeline::updateSegments(std::span<const float> predictions,
                                                              bool isFinalized) {
    std::vector<DiarizerSegment> segments;
    // Without new finalized frames, there are no new finalized segments. But the tentative segments are
    // always updated: speech in finalized frames is tentative, too, while it is still going on.
    if (predictions.empty() && isFinalized) return segments;
    const std::int64_t slots = config_.numSpeakers, frames = std::ssize(predictions) / slots;
    for (std::int64_t slot = 0; slot < slots; ++slot) {
        SegmentScratch& state = unfinishedSegments_[std::size_t(slot)];
        Segmentation segmentation(config_, state, slot, isFinalized, segments);
        for (std::int64_t frame = 0; frame < frames; ++frame)
            segmentation.add(finalizedCursorFrame_ + frame, predictions[std::size_t(frame * slots + slot)]);
        if (isFinalized)
            state = segmentation.endFinalized(finalizedCursorFrame_ + frames);
        else
            segmentation.endTentative(finalizedCursorFrame_ + frames);
    }
    if (config_.storeSegments)
        for (const DiarizerSegment& segment : segments) {
            auto& speaker = speakers_[segment.speakerIndex];
            if (!speaker) speaker = std::make_shared<DiarizerSpeaker>(segment.speakerIndex);
            speaker->append(segment);
        }
    return segments;
}

void DiarizerTimeline::finalize() {
    std::lock_guard lock(mutex_);
    finalizeWhileLocked();
}

void DiarizerTimeline::finalizeWhileLocked() {
    finalizedPredictions_.insert(finalizedPredictions_.end(), tentativePredictions_.begin(),
                                 tentativePredictions_.end());
    finalizedCursorFrame_ += std::ssize(tentativePredictions_) / config_.numSpeakers;
    tentativePredictions_.clear();
    for (const auto& [slot, speaker] : speakers_) speaker->finalize();
    trimPredictions();
    isEnded_ = true;
}

void DiarizerTimeline::trimPredictions() {
    if (!config_.maxStoredFrames) return;
    const std::int64_t stored = std::ssize(finalizedPredictions_) / config_.numSpeakers;
    const std::int64_t excess = stored - std::clamp<std::int64_t>(*config_.maxStoredFrames, 0, stored);
    finalizedPredictions_.erase(finalizedPredictions_.begin(),
                                finalizedPredictions_.begin() + excess * config_.numSpeakers);
}

void DiarizerTimeline::reset(bool keepingSpeakers) {
    resetKeeping([=](const DiarizerSpeaker&) { return keepingSpeakers; });
}

void DiarizerTimeline::resetKeeping(const std::function<bool(const DiarizerSpeaker&)>& isKept) {
    std::lock_guard lock(mutex_);
    std::erase_if(speakers_, [&](const auto& entry) { return !isKept(*entry.second); });
    resetWhileLocked();
}

void DiarizerTimeline::resetWhileLocked() {
    finalizedPredictions_.clear();
    tentativePredictions_.clear();
    finalizedCursorFrame_ = 0;
    unfinishedSegments_.assign(unfinishedSegments_.size(), {});
    isEnded_ = false;
    for (const auto& [slot, speaker] : speakers_) speaker->reset();
}

DiarizerTimeline::Snapshot DiarizerTimeline::takeSnapshot() const {
    std::lock_guard lock(mutex_);
    Snapshot snapshot;
    for (const auto& [slot, speaker] : speakers_) snapshot.speakers.emplace(slot, speaker->takeSnapshot());
    snapshot.finalizedPredictions = finalizedPredictions_;
    snapshot.tentativePredictions = tentativePredictions_;
    snapshot.numFinalizedFrames = finalizedCursorFrame_;
    snapshot.scratches = unfinishedSegments_;
    snapshot.isEnded = isEnded_;
    return snapshot;
}

void DiarizerTimeline::rollback(const Snapshot& snapshot, bool keepingSpeakers) {
    std::lock_guard lock(mutex_);
    finalizedPredictions_ = snapshot.finalizedPredictions;
    tentativePredictions_ = snapshot.tentativePredictions;
    finalizedCursorFrame_ = snapshot.numFinalizedFrames;
    unfinishedSegments_ = snapshot.scratches;
    isEnded_ = snapshot.isEnded;
    if (!keepingSpeakers)
        std::erase_if(speakers_, [&](const auto& entry) { return !snapshot.speakers.contains(entry.first); });
    for (const auto& [slot, speaker] : speakers_)
        if (const auto before = snapshot.speakers.find(slot); before != snapshot.speakers.end())
            speaker->rollback(before->second, /*keepingName=*/keepingSpeakers);
}

/// Returns the wanted slot, by default the first free one. Returns nothing if there is no such slot.
std::optional<std::int64_t> DiarizerTimeline::chooseSlot(std::optional<std::int64_t> wantedSlot) const {
    std::int64_t slot = wantedSlot.value_or(0);
    if (!wantedSlot)
        while (speakers_.contains(slot)) ++slot;
    return slot >= 0 && slot < config_.numSpeakers ? std::optional(slot) : std::nullopt;
}

std::shared_ptr<DiarizerSpeaker> DiarizerTimeline::upsertSpeaker(std::optional<std::string> name,
                                                                 std::optional<std::int64_t> wantedSlot) {
    std::lock_guard lock(mutex_);
    const auto slot = chooseSlot(wantedSlot);
    if (!slot) return nullptr;
    auto& speaker = speakers_[*slot];
    if (speaker)
        speaker->rename(std::move(name));
    else
        speaker = std::make_shared<DiarizerSpeaker>(*slot, std::move(name));
    return speaker;
}

std::shared_ptr<DiarizerSpeaker> DiarizerTimeline::upsertSpeaker(std::shared_ptr<DiarizerSpeaker> speaker,
                                                                 std::optional<std::int64_t> wantedSlot,
                                                                 bool transferCurrentSegment) {
    std::lock_guard lock(mutex_);
    const auto slot = chooseSlot(wantedSlot);
    if (!slot) return nullptr;
    auto& current = speakers_[*slot];
    SegmentScratch& state = unfinishedSegments_[std::size_t(*slot)];
    // A segment in progress is already stored as a tentative one. All finished segments began before it.
    const auto isInProgress = [&](const DiarizerSegment& last) {
        return last.startFrame >= state.startFrame;
    };
    if (!transferCurrentSegment)
        state = {};
    else if (state.speaking && current && current != speaker)
        if (auto segment = current->popLastIf(isInProgress)) speaker->append(*std::move(segment));
    current = std::move(speaker);
    current->reassign(*slot);
    return current;
}

std::shared_ptr<DiarizerSpeaker> DiarizerTimeline::removeSpeaker(std::int64_t slot,
                                                                 bool clearCurrentSegment) {
    std::lock_guard lock(mutex_);
    if (slot < 0 || slot >= config_.numSpeakers) return nullptr;
    if (clearCurrentSegment) unfinishedSegments_[std::size_t(slot)] = {};
    const auto entry = speakers_.extract(slot);
    return entry ? entry.mapped() : nullptr;
}

} // namespace vantor
