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

/// Keeps the stored speaker turns of one meeting up to date while it is recorded, and settles them at its
/// end. A speaker keeps his number from pass to pass. Any thread; both operations block their caller for as
/// long as a pass takes.
class MeetingDiarization {
public:
    MeetingDiarization(std::shared_ptr<DiarizationEngine> engine, std::shared_ptr<TranscriptStore> store,
                       std::int64_t meetingId);

    /// What the others say, for the pipeline to fill: up to three hours.
    const std::shared_ptr<SpeakerAudioBuffer> audio;

    /// Call it every few seconds. Runs a pass if enough was said since the last one, and tells whether new
    /// turns were stored. Returns false at once while another pass runs and after the end. Never throws: a
    /// failed pass is logged and the stored turns stay.
    bool livePassIfDue();

    /// The last pass, over the whole meeting, once the pipeline is drained; then the sound is let go. Tells
    /// whether turns were stored, for which it waits while the disk is full. If the pass fails, its failure
    /// is logged and thrown and the turns of the last live pass stay. Cancelled while an earlier pass still
    /// runs, it throws platform::CancellationError and can be called again.
    bool finish();

private:
    bool pass(bool final);
    void letSoundGo();
    void store(const std::vector<SpeakerTurn>& turns, bool final);

    const std::shared_ptr<DiarizationEngine> engine_;
    const std::shared_ptr<TranscriptStore> store_;
    const std::int64_t meetingId_;

    std::mutex mutex_; ///< for the two flags; the rest belongs to the pass that runs
    bool running_ = false;
    bool finished_ = false;
    std::shared_ptr<const vantor::PreparedDiarization> heard_; ///< spares the next pass what this one heard
    std::vector<SpeakerTurn> previous_;                        ///< of the last pass that found any
    double lastPassSeconds_ = 0; ///< length of the sound at the last pass, 0 before the first
};

} // namespace lavena
