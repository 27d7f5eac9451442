#include "LavenaSpeakers/MeetingDiarization.h"

#include "LavenaAudio/SpeakerAudioBuffer.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaSpeakers/DiarizationEngine.h"
#include "Platform/System/Log.h"

#include <algorithm>
#include <string>
#include <utility>

namespace lavena {
namespace {

constexpr double longestMeeting = 3 * 3600; // seconds; later sound isn't kept

/// Returns whether there is enough new sound for another pass. The first pass needs a minute of sound. Each
/// later pass covers the whole meeting again, so it needs two more minutes. In long meetings it needs even
/// more: a quarter of what the last pass covered.
bool isDue(double recordedSeconds, double coveredSeconds) {
    if (coveredSeconds == 0) return recordedSeconds >= 60;
    return recordedSeconds - coveredSeconds >= std::max(120.0, 0.25 * coveredSeconds);
}

} // namespace

MeetingDiarization::MeetingDiarization(std::shared_ptr<DiarizationEngine> engine,
                                       std::shared_ptr<TranscriptStore> store, std::int64_t meetingId)
    : audio(std::make_shared<SpeakerAudioBuffer>(longestMeeting)),
      engine_(std::move(engine)),
      store_(std::move(store)),
      meetingId_(meetingId) {}

bool MeetingDiarization::livePassIfDue() {
    {
        std::lock_guard lock(mutex_);
        if (isPassRunning_ || hasFinalPassBegun_) return false;
        const double recordedSeconds = double(audio->endPosition()) / SpeakerAudioBuffer::sampleRate;
        if (!isDue(recordedSeconds, coveredSeconds_)) return false;
        isPassRunning_ = true; // until pass() ends
    }
    try {
        constexpr bool isFinal = false;
        return pass(isFinal);
    } catch (const std::exception&) {
        return false; // already logged; a later pass covers the same sound again
    }
}

bool MeetingDiarization::finish() {
    // Wait for the live pass, if one is running.
    for (;; platform::sleepSeconds(0.2)) {
        std::lock_guard lock(mutex_);
        if (isPassRunning_) continue;
        isPassRunning_ = hasFinalPassBegun_ = true;
        break;
    }
    constexpr bool isFinal = true;
    return pass(isFinal);
}

bool MeetingDiarization::pass(bool final) {
    // Ends the pass, however this function returns.
    struct PassGuard {
        MeetingDiarization& meeting;
        const bool freesSound;
        ~PassGuard() {
            if (freesSound) meeting.freeSound();
            std::lock_guard lock(meeting.mutex_);
            meeting.isPassRunning_ = false;
        }
    } guard{*this, final};
    try {
        auto sound = audio->snapshot();
        if (sound->sampleCount() < 1) return false;
        // Set before the pass runs. If the pass fails, the next call would otherwise repeat it at once.
        coveredSeconds_ = sound->duration();
        const auto turns = SpeakerTurns::relabel(engine_->diarize(sound, cache_), previousTurns_);
        if (turns.empty()) return false;
        previousTurns_ = turns;
        if (final) { // store() may wait for a long time, so free the memory now
            sound.reset();
            freeSound();
        }
        store(turns, final);
        return true;
    } catch (const platform::CancellationError&) {
        throw;
    } catch (const std::exception& error) {
        platform::log(platform::LogLevel::error, "local.lavena", "speakers",
                      std::string(final ? "The last" : "A") + " speaker identification pass for meeting " +
                          std::to_string(meetingId_) + " failed: " + error.what());
        throw;
    }
}

void MeetingDiarization::freeSound() {
    audio->clear();
    cache_.reset();
}

/// Stores the turns in the database. If the disk is full, the final pass waits until there is space: its
/// sound is already deleted, so it can't be repeated.
void MeetingDiarization::store(const std::vector<SpeakerTurn>& turns, bool final) {
    for (;; platform::sleepSeconds(1)) {
        try {
            return store_->replaceSpeakerTurns(meetingId_, turns, coveredSeconds_, final);
        } catch (const StoreError& failure) {
            if (!final || failure.kind != StoreError::Case::full) throw;
        }
    }
}

} // namespace lavena
