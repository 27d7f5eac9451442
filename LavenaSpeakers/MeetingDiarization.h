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

/// Finds out who speaks when in one meeting, and stores the speakers' turns in the database. It does so in
/// passes, each of which covers everything recorded so far: several during the recording, and a final one at
/// its end. Speakers keep their numbers from pass to pass. Thread-safe. livePassIfDue() and finish() block
/// the caller while their pass runs.
class MeetingDiarization {
public:
    MeetingDiarization(std::shared_ptr<DiarizationEngine> engine, std::shared_ptr<TranscriptStore> store,
                       std::int64_t meetingId);

    /// The sound of everybody except the user, up to three hours of it. The TranscriptionPipeline fills it.
    const std::shared_ptr<SpeakerAudioBuffer> audio;

    /// Runs a pass if there is enough new sound since the previous one, and returns whether new turns were
    /// stored. Call it every few seconds. Returns false at once while another pass runs and after finish().
    /// Never throws: a failed pass is logged, and the stored turns stay.
    bool livePassIfDue();

    /// Runs the final pass, over the whole meeting, and frees the sound. Call it after the pipeline's
    /// drain(). Returns whether turns were stored. While the disk is full, waits for space.
    ///
    /// If the pass fails, logs and rethrows the failure, and the turns of the previous pass stay. If
    /// cancelled while an earlier pass still runs, throws platform::CancellationError and can be called
    /// again.
    bool finish();

private:
    bool pass(bool final);
    void freeSound();
    void store(const std::vector<SpeakerTurn>& turns, bool final);

    const std::shared_ptr<DiarizationEngine> engine_;
    const std::shared_ptr<TranscriptStore> store_;
    const std::int64_t meetingId_;

    std::mutex mutex_; ///< protects the next two members; only the running pass uses the others
    bool isPassRunning_ = false;
    bool hasFinalPassBegun_ = false;
    std::shared_ptr<const vantor::PreparedDiarization> cache_; ///< results that the next pass reuses
    std::vector<SpeakerTurn> previousTurns_; ///< the turns of the latest pass that found any
    double coveredSeconds_ = 0; ///< how much of the meeting the latest pass covered; 0 before the first
};

} // namespace lavena
