#include "Lavena/Model/AppModelImpl.h"
#include "LavenaSpeakers/MeetingDiarization.h"
#include "Platform/Models/MLModel.h"

namespace lavena {

/// While the meeting is being recorded, asks every 15 seconds whether enough was said for a new pass.
void AppModel::Impl::scheduleLivePass(std::int64_t id) {
    background.mailbox->after(15, [this, id] {
        if (!state.recording.isRecording() || live->id != id || !live->diarization) return;
        background.run([diarization = live->diarization] { return diarization->livePassIfDue(); },
                       [this, id](const std::shared_future<bool>& hasNewTurns) {
                           if (hasNewTurns.get()) {
                               refreshSpeakers(id);
                               scheduleTranscript(id);
                           }
                           scheduleLivePass(id);
                       });
    });
}

/// Runs the last pass, over the whole meeting, then frees the networks' memory: they may be idle for hours.
void AppModel::Impl::identifySpeakers(const LiveMeeting& meeting) {
    const auto freeMemory = [this] {
        background.run(platform::MLModel::releaseIdle, [](const std::shared_future<void>&) {});
    };
    if (!meeting.diarization) return freeMemory();
    state.identifyingSpeakers.insert(meeting.id);
    changed(Change::identifying);
    markTranscriptOutdated(meeting.id);
    background.run([diarization = meeting.diarization] { return diarization->finish(); },
                   [this, freeMemory, id = meeting.id](const std::shared_future<bool>& hasNewTurns) {
                       freeMemory();
                       state.identifyingSpeakers.erase(id);
                       changed(Change::identifying);
                       try {
                           if (!hasNewTurns.get()) return;
                       } catch (const std::exception&) {
                           return; // logged; the speakers stay as the last live pass found them
                       }
                       refreshSpeakers(id);
                       if (state.settings.saveTranscriptFiles) updateTranscript(id);
                   });
}

} // namespace lavena
