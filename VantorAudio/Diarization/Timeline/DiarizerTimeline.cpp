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

float evaluate(DiarizerActivityType type, float probability) {
    if (type == DiarizerActivityType::sigmoids) return probability;
    const float p = std::clamp(probability, 1e-6f, 0.999999f); // keeps the logarithm finite
    return std::log(p / (1 - p));
}

std::int64_t framesIn(float seconds, float frameDurationSeconds) {
    const auto frames = platform::numbers::truncated(std::round(seconds / frameDurationSeconds));
    if (!frames) throw std::invalid_argument("a time that is no number of frames");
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

/// Goes through the frames of one slot and emits the segments that are complete. SegmentScratch explains its
/// state.
class DiarizerTimeline::Segmentation {
public:
    Segmentation(const DiarizerTimelineConfig& config, SegmentScratch scratch, std::int64_t slot,
                 bool isFinalized, std::vector<DiarizerSegment>& segments)
        : config_(config), scratch_(scratch), slot_(slot), isFinalized_(isFinalized), segments_(segments) {}

    void add(std::int64_t frame, float probability) {
        SegmentScratch& state = scratch_;
        if (state.speaking) {
            if (probability < config_.offsetThreshold)
                endRun(frame);
            else {
                ++state.unmergedActiveFrameCount;
                state.unmergedActivitySum += evaluate(config_.activityType, probability);
            }
        } else if (probability > config_.onsetThreshold) {
            beginRun(frame - config_.onsetPadFrames);
            state.unmergedActiveFrameCount = 1;
            state.unmergedActivitySum = evaluate(config_.activityType, probability);
        }
    }

    /// Called after the last finalized frame. Emits the waiting segment if it ended so long ago that no later
    /// run can join it.
    SegmentScratch endFinalized(std::int64_t end) {
        const std::int64_t boundary =
            end - config_.minFramesOff - config_.onsetPadFrames - config_.offsetPadFrames;
        if (scratch_.hasSegment && scratch_.endFrame < boundary) {
            emit(scratch_.endFrame);
            scratch_.hasSegment = false;
        }
        return scratch_;
    }

    /// Called after the last tentative frame. Emits all speech found so far, even if it isn't complete.
    void endTentative(std::int64_t end) {
        SegmentScratch& state = scratch_;
        if (state.hasSegment) emit(state.endFrame);
        const std::int64_t trailingEnd = end + config_.offsetPadFrames;
        if (!state.speaking || trailingEnd < state.startFrame + minLength()) return;
        // If the run in progress is too short so far, the segment ends where it did before the run.
        const bool runCounts = trailingEnd >= state.unmergedStartFrame + minLength();
        if (runCounts) commitActivity();
        emit(runCounts ? trailingEnd : state.endFrame);
    }

private:
    /// Returns the length of the shortest run that counts, with its padding.
    std::int64_t minLength() const {
        return config_.onsetPadFrames + config_.offsetPadFrames + config_.minFramesOn;
    }

    void beginRun(std::int64_t start) {
        SegmentScratch& state = scratch_;
        state.unmergedStartFrame = start;
        // After a short pause, the run continues the waiting segment. After a longer one, that segment is
        // complete.
        const bool joins = state.hasSegment && state.endFrame + config_.minFramesOff >= start;
        if (state.hasSegment && !joins) emit(state.endFrame);
        if (!joins) state.startFrame = start;
        state.hasSegment = false;
        state.speaking = true;
    }

    void endRun(std::int64_t frame) {
        SegmentScratch& state = scratch_;
        state.speaking = false;
        const std::int64_t end = frame + config_.offsetPadFrames;
        if (end < state.unmergedStartFrame + minLength()) {
            // The run is too short and is dropped. If it would have continued a segment, that segment waits
            // for the next run.
            state.hasSegment = state.endFrame >= state.startFrame + minLength();
            return;
        }
        commitActivity();
        state.endFrame = end;
        state.hasSegment = true;
    }

    void commitActivity() {
        scratch_.activeFrameCount += scratch_.unmergedActiveFrameCount;
        scratch_.activitySum += scratch_.unmergedActivitySum;
    }

    void emit(std::int64_t end) {
        SegmentScratch& state = scratch_;
        const float activity =
            state.activeFrameCount < 1 ? 0 : state.activitySum / float(state.activeFrameCount);
        segments_.emplace_back(slot_, state.startFrame, end, isFinalized_, config_.frameDurationSeconds,
                               activity);
        state.activitySum = 0;
        state.activeFrameCount = 0;
    }

    const DiarizerTimelineConfig& config_;
    SegmentScratch scratch_;
    const std::int64_t slot_;
    const bool isFinalized_;
    std::vector<DiarizerSegment>& segments_;
};

DiarizerTimeline::DiarizerTimeline(const DiarizerTimelineConfig& config) : config_(config) {
    if (config.numSpeakers < 1) throw std::invalid_argument("DiarizerTimeline: no speakers");
    if (!(config.frameDurationSeconds > 0) || !std::isfinite(config.frameDurationSeconds))
        throw std::invalid_argument("DiarizerTimeline: frame duration");
    scratches_.resize(std::size_t(config.numSpeakers));
}

DiarizerTimeline::DiarizerTimeline(const DiarizerTimelineConfig& config,
                                   std::vector<float> finalizedPredictions,
                                   std::vector<float> tentativePredictions, bool isComplete)
    : DiarizerTimeline(config) {
    rebuild(std::move(finalizedPredictions), std::move(tentativePredictions), false, isComplete);
}

DiarizerTimeline::DiarizerTimeline(const DiarizerTimelineConfig& config, const Snapshot& snapshot)
    : DiarizerTimeline(config) {
    if (snapshot.scratches.size() != scratches_.size())
        throw std::invalid_argument("DiarizerTimeline: a snapshot with another number of speakers");
    rollback(snapshot, false);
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
    const std::int64_t stored = std::ssize(finalizedPredictions_) / config_.numSpeakers;
    return storedValue(finalizedPredictions_, speaker, frame - finalizedCursorFrame_ + stored);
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
    resetUnlocked();
    if (!keepingSpeakers) speakers_.clear();
    DiarizerTimelineUpdate update = segment(std::move(finalizedPredictions), std::move(tentativePredictions));
    if (isComplete) finalizeUnlocked();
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
    // After the end of a stream, begin as if silence came before the chunk.
    if (std::exchange(isEnded_, false)) scratches_.assign(scratches_.size(), {});
    finalizedPredictions_.insert(finalizedPredictions_.end(), chunk.finalizedPredictions.begin(),
                                 chunk.finalizedPredictions.end());
    trimPredictions();
    tentativePredictions_ = chunk.tentativePredictions;
    for (const auto& [slot, speaker] : speakers_) speaker->clearTentative();

    DiarizerTimelineUpdate update;
    update.finalizedSegments = updateSegments(chunk.finalizedPredictions, true);
    finalizedCursorFrame_ += chunk.finalizedFrameCount;
    update.tentativeSegments = updateSegments(chunk.tentativePredictions, false);
    update.chunkResult = std::move(chunk);
    return update;
}

std::vector<DiarizerSegment> DiarizerTimeline::updateSegments(std::span<const float> predictions,
                                                              bool isFinalized) {
    std::vector<DiarizerSegment> segments;
    if (predictions.empty() && isFinalized) return segments;
    const std::int64_t slots = config_.numSpeakers, frames = std::ssize(predictions) / slots;
    for (std::int64_t slot = 0; slot < slots; ++slot) {
        SegmentScratch& scratch = scratches_[std::size_t(slot)];
        Segmentation segmentation(config_, scratch, slot, isFinalized, segments);
        for (std::int64_t frame = 0; frame < frames; ++frame)
            segmentation.add(finalizedCursorFrame_ + frame, predictions[std::size_t(frame * slots + slot)]);
        if (isFinalized)
            scratch = segmentation.endFinalized(finalizedCursorFrame_ + frames);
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
    finalizeUnlocked();
}

void DiarizerTimeline::finalizeUnlocked() {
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
    resetUnlocked();
}

void DiarizerTimeline::resetUnlocked() {
    finalizedPredictions_.clear();
    tentativePredictions_.clear();
    finalizedCursorFrame_ = 0;
    scratches_.assign(scratches_.size(), {});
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
    snapshot.scratches = scratches_;
    snapshot.isEnded = isEnded_;
    return snapshot;
}

void DiarizerTimeline::rollback(const Snapshot& snapshot, bool keepingSpeakers) {
    std::lock_guard lock(mutex_);
    finalizedPredictions_ = snapshot.finalizedPredictions;
    tentativePredictions_ = snapshot.tentativePredictions;
    finalizedCursorFrame_ = snapshot.numFinalizedFrames;
    scratches_ = snapshot.scratches;
    isEnded_ = snapshot.isEnded;
    std::erase_if(speakers_, [&](const auto& entry) {
        return !keepingSpeakers && !snapshot.speakers.contains(entry.first);
    });
    for (const auto& [slot, speaker] : speakers_)
        if (const auto before = snapshot.speakers.find(slot); before != snapshot.speakers.end())
            speaker->rollback(before->second, keepingSpeakers);
}

/// Returns the given slot, by default the first free one. Returns nothing if there is no such slot.
std::optional<std::int64_t> DiarizerTimeline::slotOrFree(std::optional<std::int64_t> slot) const {
    if (!slot)
        for (slot = 0; speakers_.contains(*slot);) ++*slot;
    return *slot >= 0 && *slot < config_.numSpeakers ? slot : std::nullopt;
}

std::shared_ptr<DiarizerSpeaker> DiarizerTimeline::upsertSpeaker(std::optional<std::string> name,
                                                                 std::optional<std::int64_t> wanted) {
    std::lock_guard lock(mutex_);
    const auto slot = slotOrFree(wanted);
    if (!slot) return nullptr;
    auto& speaker = speakers_[*slot];
    if (speaker)
        speaker->rename(std::move(name));
    else
        speaker = std::make_shared<DiarizerSpeaker>(*slot, std::move(name));
    return speaker;
}

std::shared_ptr<DiarizerSpeaker> DiarizerTimeline::upsertSpeaker(std::shared_ptr<DiarizerSpeaker> speaker,
                                                                 std::optional<std::int64_t> wanted,
                                                                 bool transferCurrentSegment) {
    std::lock_guard lock(mutex_);
    const auto slot = slotOrFree(wanted);
    if (!slot) return nullptr;
    auto& current = speakers_[*slot];
    SegmentScratch& scratch = scratches_[std::size_t(*slot)];
    if (!transferCurrentSegment)
        scratch = {};
    else if (scratch.speaking && current && current != speaker)
        if (auto segment = current->popLastIf(
                [&](const DiarizerSegment& last) { return last.startFrame >= scratch.startFrame; }))
            speaker->append(*std::move(segment));
    current = std::move(speaker);
    current->reassign(*slot);
    return current;
}

std::shared_ptr<DiarizerSpeaker> DiarizerTimeline::removeSpeaker(std::int64_t slot,
                                                                 bool clearCurrentSegment) {
    std::lock_guard lock(mutex_);
    if (slot < 0 || slot >= config_.numSpeakers) return nullptr;
    if (clearCurrentSegment) scratches_[std::size_t(slot)] = {};
    const auto entry = speakers_.extract(slot);
    return entry ? entry.mapped() : nullptr;
}

} // namespace vantor
