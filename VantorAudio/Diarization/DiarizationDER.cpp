#include "VantorAudio/Diarization/DiarizationDER.h"

#include "Platform/Compute/Matrix.h"
#include "Platform/Text/Numbers.h"
#include "VantorAudio/Diarization/HungarianAssignment.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <vector>

namespace vantor::DiarizationDER {
namespace {

/// Calls `visit` for each frame of the recording from `first` up to, but not including, `end`.
template<class Visitor>
void forFrames(double first, double end, std::size_t frameCount, const Visitor& visit) {
    const auto clamped = [&](double frame) {
        return std::size_t(std::clamp(frame, 0.0, double(frameCount)));
    };
    for (std::size_t frame = clamped(first); frame < clamped(end); ++frame) visit(frame);
}

/// Which speakers talk in each frame.
struct Activity {
    std::vector<std::string> speakers;
    platform::Matrix<char> frames; ///< one column per speaker

    Activity(std::span<const DERSpeakerSegment> segments, std::size_t frameCount, double step) {
        std::map<std::string, std::size_t> columnOfSpeaker;
        std::vector<std::size_t> columnOfSegment;
        for (const DERSpeakerSegment& segment : segments) {
            const auto [entry, isNew] = columnOfSpeaker.emplace(segment.speaker, speakers.size());
            if (isNew) speakers.push_back(segment.speaker);
            columnOfSegment.push_back(entry->second);
        }
        frames = platform::Matrix<char>(frameCount, speakers.size());
        // A frame belongs to a segment if its middle does. So this returns the first frame whose middle is at
        // `seconds` or later.
        const auto firstFrameAt = [&](double seconds) { return std::ceil(seconds / step - 0.5); };
        for (std::size_t i = 0; i < segments.size(); ++i)
            if (segments[i].start < segments[i].end)
                forFrames(firstFrameAt(segments[i].start), firstFrameAt(segments[i].end), frameCount,
                          [&](std::size_t frame) { frames(frame, columnOfSegment[i]) = 1; });
    }
};

/// Returns 1 for each frame that is scored, and 0 for those near the start or end of a reference segment.
std::vector<char> collarMask(std::span<const DERSpeakerSegment> ref, std::size_t frameCount, double step,
                             double collar) {
    std::vector<char> isScored(frameCount, 1);
    if (collar > 0)
        for (const DERSpeakerSegment& segment : ref)
            if (segment.start < segment.end)
                for (double time : {segment.start, segment.end})
                    forFrames(std::floor((time - collar / 2) / step), std::ceil((time + collar / 2) / step),
                              frameCount, [&](std::size_t frame) { isScored[frame] = 0; });
    return isScored;
}

/// Returns, for each hypothesis speaker, the reference speaker who is probably the same person, or -1 for
/// none. Chooses the pairs that talk at the same time for the greatest total number of frames.
std::vector<int> mapSpeakers(const Activity& ref, const Activity& hyp) {
    const std::size_t n = std::max(ref.speakers.size(), hyp.speakers.size());
    platform::Matrix<std::int64_t> overlap(n, n);
    for (std::size_t frame = 0; frame < ref.frames.rows(); ++frame)
        for (std::size_t h = 0; h < hyp.speakers.size(); ++h)
            if (hyp.frames(frame, h))
                for (std::size_t r = 0; r < ref.speakers.size(); ++r) overlap(h, r) += ref.frames(frame, r);

    const std::int64_t maxOverlap = *std::max_element(overlap.values().begin(), overlap.values().end());
    std::vector<std::int64_t> costs; // low for a large overlap
    for (std::int64_t frames : overlap.values()) costs.push_back(maxOverlap - frames);
    std::vector<int> refSpeakerOf = HungarianAssignment::solve(costs, int(n));
    refSpeakerOf.resize(hyp.speakers.size());
    for (std::size_t h = 0; h < refSpeakerOf.size(); ++h)
        if (overlap(h, std::size_t(refSpeakerOf[h])) == 0) refSpeakerOf[h] = -1;
    return refSpeakerOf;
}

} // namespace

DERResult compute(std::span<const DERSpeakerSegment> ref, std::span<const DERSpeakerSegment> hyp,
                  double frameStep, double collar) {
    if (!(frameStep > 0)) throw std::invalid_argument("DiarizationDER: invalid frame step");
    if (!(collar >= 0)) throw std::invalid_argument("DiarizationDER: invalid collar");
    if (ref.empty() && hyp.empty()) return {};
    double maxEnd = 0;
    for (const auto& segments : {ref, hyp})
        for (const DERSpeakerSegment& segment : segments) maxEnd = std::max(maxEnd, segment.end);
    const auto frames = platform::numbers::truncated(std::ceil(maxEnd / frameStep));
    if (!frames || *frames >= INT32_MAX) throw std::invalid_argument("DiarizationDER: too many frames");
    const auto frameCount = std::size_t(*frames);

    const Activity reference(ref, frameCount, frameStep), hypothesis(hyp, frameCount, frameStep);
    const std::vector<int> refSpeakerOf = mapSpeakers(reference, hypothesis);
    const std::vector<char> isScored = collarMask(ref, frameCount, frameStep, collar);
    std::int64_t miss = 0, falseAlarm = 0, confusion = 0, total = 0;
    for (std::size_t frame = 0; frame < frameCount; ++frame) {
        if (!isScored[frame]) continue;
        const auto refRow = reference.frames.row(frame), hypRow = hypothesis.frames.row(frame);
        const std::int64_t refTalkers = std::count(refRow.begin(), refRow.end(), 1),
                           hypTalkers = std::count(hypRow.begin(), hypRow.end(), 1);
        std::int64_t correct = 0;
        for (std::size_t h = 0; h < refSpeakerOf.size(); ++h)
            correct += hypRow[h] && refSpeakerOf[h] >= 0 && refRow[std::size_t(refSpeakerOf[h])];
        miss += std::max<std::int64_t>(0, refTalkers - hypTalkers);
        falseAlarm += std::max<std::int64_t>(0, hypTalkers - refTalkers);
        confusion += std::min(refTalkers, hypTalkers) - correct;
        total += refTalkers;
    }

    DERResult result;
    result.confusion = double(confusion) * frameStep;
    result.falseAlarm = double(falseAlarm) * frameStep;
    result.miss = double(miss) * frameStep;
    result.totalRefSpeech = double(total) * frameStep;
    if (total > 0) result.der = double(confusion + falseAlarm + miss) / double(total);
    for (std::size_t h = 0; h < refSpeakerOf.size(); ++h)
        if (refSpeakerOf[h] >= 0)
            result.mapping.emplace(hypothesis.speakers[h], reference.speakers[std::size_t(refSpeakerOf[h])]);
    return result;
}

} // namespace vantor::DiarizationDER
