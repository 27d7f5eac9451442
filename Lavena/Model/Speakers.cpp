#include "Lavena/Model/AppModelImpl.h"
#include "LavenaSpeakers/MeetingDiarization.h"
#include "Platform/Models/MLModel.h"

namespace lavena {

/// Tells the speakers apart while the meeting is being recorded. Each pass covers everything that they have
/// said so far, so it runs only when there is enough new sound. That is checked every 15 seconds.
void AppModel::Impl::scheduleLiveDiarization(std::int64_t id) {
    background.mailbox->after(15, [this, id] {
        if (!state.recording.isRecording() || live->id != id || !live->diarization) return;
        background.run([diarization = live->diarization] { return diarization->livePassIfDue(); },
                       [this, id](const std::shared_future<bool>& hasNewTurns) {
                           if (hasNewTurns.get()) {
                               refreshSpeakers(id);
                               scheduleTranscript(id);
                           }
                           scheduleLiveDiarization(id);
                       });
    });
}

/// Tells the speakers apart once more at the end, in the whole meeting. Then frees the memory of the neural
/// networks, which may not be needed again for hours.
void AppModel::Impl::identifySpeakers(const LiveMeeting& meeting) {
    const auto freeMemory = [this] {
        background.run(platform::MLModel::releaseIdleMemory, [](const std::shared_future<void>&) {});
    };
    if (!meeting.diarization) return freeMemory();
    state.identifyingSpeakers.insert(meeting.id);
    changed(Change::identifying);
    markTranscriptUnfinished(meeting.id);
    background.run([diarization = meeting.diarization] { return diarization->finish(); },
                   [this, freeMemory, id = meeting.id](const std::shared_future<bool>& hasNewTurns) {
                       freeMemory();
                       state.identifyingSpeakers.erase(id);
                       changed(Change::identifying);
                       try {
                           if (!hasNewTurns.get()) return;
                       } catch (const std::exception&) {
                           return; // already logged; the speakers stay as they were found during the meeting
                       }
                       refreshSpeakers(id);
                       if (state.settings.saveTranscriptFiles) updateTranscript(id);
                   });
}

} // namespace lavena
