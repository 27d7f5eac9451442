#pragma once

#include "LavenaCore/Speakers/SpeakerTurns.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

namespace vantor {
struct PreparedDiarization;
}

namespace lavena {

class DiarizationEngine;
class SpeakerAudioBuffer;
class TranscriptStore;

/// Keeps the stored speaker turns of one meeting up to date while it is recorded, and computes the final ones
/// at its end. Speakers keep their numbers from pass to pass. Thread-safe; both operations block the caller
/// for as long as a pass takes.
class MeetingDiarization {
public:
    MeetingDiarization(std::shared_ptr<DiarizationEngine> engine, std::shared_ptr<TranscriptStore> store,
                       std::int64_t meetingId);

    /// The others' sound, up to three hours. The pipeline fills it.
    const std::shared_ptr<SpeakerAudioBuffer> audio;

    /// Call it every few seconds. Runs a pass if the meeting has grown enough since the last one, and returns
    /// whether new turns were stored. Returns false at once while another pass runs and after finish(). Never
    /// throws: a failed pass is logged and the stored turns stay.
    bool livePassIfDue();

    /// Call it once the pipeline is drained. Runs the last pass, over the whole meeting, and frees the sound.
    /// Returns whether turns were stored; waits while the disk is full. If the pass fails, logs and rethrows
    /// the failure, and the turns of the last live pass stay. If cancelled while an earlier pass still runs,
    /// throws platform::CancellationError and can be called again.
    bool finish();

private:
    bool pass(bool final);
    void freeSound();
    void store(const std::vector<SpeakerTurn>& turns, bool final);

    const std::shared_ptr<DiarizationEngine> engine_;
    const std::shared_ptr<TranscriptStore> store_;
    const std::int64_t meetingId_;

    std::mutex mutex_; ///< for the two flags; only the running pass uses the rest
    bool running_ = false;
    bool finished_ = false;
    std::shared_ptr<const vantor::PreparedDiarization> cache_; ///< reused by the next pass
    std::vector<SpeakerTurn> previous_;                        ///< of the last pass that found any
    double lastPassSeconds_ = 0; ///< length of the sound at the last pass, 0 before the first
};

} // namespace lavena
