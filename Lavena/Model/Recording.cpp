#include "Lavena/Model/Jobs.h"
#include "Lavena/Texts/L.h"
#include "LavenaAudio/AudioCaptureError.h"
#include "LavenaAudio/AudioSource.h"
#include "LavenaSpeakers/MeetingDiarization.h"
#include "LavenaSpeakers/SpeakerDiarizer.h"
#include "LavenaTranscription/TranscriptionPipeline.h"

#include <algorithm>
#include <tuple>

namespace lavena {

void AppModel::startMeeting(std::optional<std::string> autoApp) {
    Jobs& jobs = *jobs_;
    RecordingState& recording = jobs.state.recording;
    // Where recognising takes longer than speaking, the next call has long begun when the last is written
    // down.
    if (autoApp && recording.kind == RecordingState::Case::stopping)
        recording.earlier.insert(recording.meeting);
    else if (!recording.isIdle())
        return;
    jobs.live.reset();
    if (jobs.callDetector.activeCall()) jobs.isCallHandled = true;
    jobs.setRecording(RecordingState::Case::starting);
    refreshReadiness();
    if (state().microphone == PermissionState::notDetermined)
        jobs.requestMicrophone([&jobs, autoApp] { jobs.createMeeting(autoApp); });
    else
        jobs.createMeeting(autoApp);
}

void AppModel::Jobs::setRecording(RecordingState::Case kind, std::int64_t meeting) {
    state.recording.kind = kind;
    state.recording.meeting = meeting;
    changed(Change::recording);
}

void AppModel::Jobs::recordingOver() {
    auto& earlier = state.recording.earlier;
    if (earlier.empty()) return setRecording(RecordingState::Case::idle);
    setRecording(RecordingState::Case::stopping, earlier.extract(earlier.begin()).value());
}

void AppModel::Jobs::createMeeting(const std::optional<std::string>& autoApp) {
    if (const auto blocker = model.startBlocker()) {
        recordingOver();
        model.showError(L::blocked(*blocker));
        model.setSetupPane(SetupPane::general);
        return model.setSelection(SidebarItem::setup());
    }
    // Now, not once the sources run: what they find wrong by then must stay to be read.
    if (unsaved.empty()) model.dismissBanner();
    const platform::Date now = services.loop.now();
    const double startSeconds = services.loop.steadySeconds();
    const std::string title = autoApp ? L::callTitle(model.callAppName(*autoApp), now) : L::meetingTitle(now);
    background.run(
        dataWork, [store = store, title, now] { return store->createMeeting(title, now); },
        [this, startSeconds, autoApp](const std::shared_future<Meeting>& meeting) {
            try {
                startSources(meeting.get(), startSeconds, autoApp);
            } catch (const std::exception& failure) {
                startFailed(failure);
            }
        });
}

void AppModel::Jobs::startSources(const Meeting& meeting, double startSeconds,
                                  const std::optional<std::string>& autoApp) {
    live = LiveMeeting{meeting.id, meeting.startedAt, startSeconds};
    if (state.settings.identifySpeakers && SpeakerDiarizer::isSupported())
        live->diarization = std::make_shared<MeetingDiarization>(diarization, store, meeting.id);
    // Its start by the clock as it is now: that may have been set since.
    const platform::Date start = platform::Date::now() - (services.loop.steadySeconds() - startSeconds);
    const auto pipeline = std::make_shared<TranscriptionPipeline>(
        store, meeting.id, start, transcriber, HallucinationFilter(HallucinationFilter::defaultPhrases()),
        state.settings.echoSuppression, live->diarization ? live->diarization->audio : nullptr);
    live->pipeline = pipeline;
    state.backlog = state.echoSuppressed = 0;

    const auto mailbox = background.mailbox;
    pipeline->onSegment = [this, mailbox](const Segment& segment) {
        mailbox->post([this, segment] { stored(segment); });
    };
    const auto counter = [this, mailbox, id = meeting.id](std::int64_t AppState::*field) {
        return [this, mailbox, id, field](std::int64_t count) {
            mailbox->post([this, id, field, count] {
                if (live && live->id != id) return;
                state.*field = count;
                changed(Change::recording);
            });
        };
    };
    pipeline->onBacklogChange = counter(&AppState::backlog);
    pipeline->onEchoSuppressed = counter(&AppState::echoSuppressed);
    pipeline->onError = [this, mailbox, id = meeting.id](const std::exception_ptr& failure) {
        mailbox->post([this, id, failure] {
            try {
                std::rethrow_exception(failure);
            } catch (const StoreError& full) {
                storingFailed(id, full);
            } catch (const std::exception& lost) {
                model.showError(L::describe(lost));
            }
        });
    };
    pipeline->onSourceError = [this, mailbox](Speaker speaker, const std::exception_ptr& failure) {
        mailbox->post([this, speaker, failure] {
            if (speaker == Speaker::others) return model.showError(L::systemAudioStopped());
            model.showError(L::describe(failure));
            if (!live) return;
            live->microphoneError = L::describe(failure);
            live->microphoneErrorSeconds = model.meetingTime() - live->startedAt;
        });
    };

    background.run([pipeline, sources = services.audioSources] { pipeline->start(sources()); },
                   [this, autoApp](const std::shared_future<void>& result) {
                       try {
                           result.get();
                           started(autoApp);
                       } catch (const std::exception& failure) {
                           startFailed(failure);
                       }
                   });
}

/// Nothing of the meeting remains.
void AppModel::Jobs::startFailed(const std::exception& failure) {
    const auto* capture = dynamic_cast<const AudioCaptureError*>(&failure);
    if (capture && capture->kind == AudioCaptureError::Case::microphoneDenied) {
        state.microphone = PermissionState::denied;
        changed(Change::readiness);
    }
    if (const auto unheard = std::exchange(live, std::nullopt))
        background.run(
            dataWork, [store = store, id = unheard->id] { store->deleteMeeting(id); },
            // A row that stays is closed at the next start.
            [this, id = unheard->id](const std::shared_future<void>&) { deleted(id); });
    recordingOver();
    model.showError(L::describe(failure));
}

void AppModel::Jobs::started(const std::optional<std::string>& autoApp) {
    setRecording(RecordingState::Case::recording, live->id);
    state.autoRecordingApp = autoApp;
    watchSpeakers(live->id);
    reloadMeetings();
    model.setSelection(SidebarItem{live->id});
    if (!autoApp) return;
    notifier.post(L::autoStartedTitle(model.callAppName(*autoApp)), L::autoStartedBody());
    if (callDetector.activeCall() != autoApp) model.stopMeeting(StopReason::callEnded);
}

void AppModel::Jobs::storingFailed(std::int64_t id, const StoreError& failure) {
    unsaved.insert(id);
    state.unsavedReason = L::describe(failure);
    model.showError(storingError = L::storingFailed(state.unsavedReason));
    changed(Change::recording);
}

void AppModel::Jobs::allStored(std::int64_t id) {
    if (unsaved.erase(id) == 0 || !unsaved.empty()) return;
    state.unsavedReason.clear();
    takeBack(storingError);
    changed(Change::recording);
}

void AppModel::Jobs::stored(const Segment& segment) {
    allStored(segment.meetingId); // as far as is known: who couldn't store the next says so right after
    scheduleTranscript(segment.meetingId);
    ++state.segmentCounts[segment.meetingId];
    if (live && live->id == segment.meetingId) {
        ++live->utterances;
        // The user has plugged in another microphone, or the same one again.
        if (segment.speaker == Speaker::me && segment.start > live->microphoneErrorSeconds)
            takeBack(live->microphoneError);
    }
    changed(Change::counts);
    if (!isShown(segment.meetingId)) return;
    const auto order = [](const Segment& a, const Segment& b) {
        return std::tie(a.start, a.id) < std::tie(b.start, b.id);
    };
    auto& segments = state.segments;
    const auto place = std::ranges::lower_bound(segments, segment, order);
    // It may have been read with the meeting before it was reported.
    if (place != segments.end() && place->id == segment.id) return;
    const auto index = std::size_t(place - segments.begin());
    segments.insert(place, segment);
    tell([index](AppObserver& observer) { observer.segmentInserted(index); });
}

void AppModel::stopMeeting(StopReason reason) {
    Jobs& jobs = *jobs_;
    if (!state().recording.isRecording()) return;
    jobs.setRecording(RecordingState::Case::stopping, jobs.live->id);
    const auto endedApp = reason == StopReason::callEnded ? state().autoRecordingApp : std::nullopt;
    jobs.background.run(
        [pipeline = jobs.live->pipeline] {
            pipeline->stop();
            pipeline->drain();
        },
        [&jobs, meeting = *jobs.live, end = meetingTime(), endedApp](const std::shared_future<void>&) {
            jobs.storeEnd(meeting.id, meeting.pipeline, end,
                          [&jobs, meeting, endedApp] { jobs.ended(meeting, endedApp); });
        });
}

void AppModel::notifyOfConsent() { jobs_->notifier.post(L::consentTitle(), L::consentNotificationBody()); }

platform::Date AppModel::meetingTime() const {
    const auto& live = jobs_->live;
    const platform::MainLoop& loop = jobs_->services.loop;
    return live ? live->startedAt + (loop.steadySeconds() - live->startSeconds) : loop.now();
}

/// Tries again where the disk is full, with what was said and found no room: only then is the meeting's file
/// written to its end. Soon, for until then the user shall not quit.
void AppModel::Jobs::storeEnd(std::int64_t id, const std::shared_ptr<TranscriptionPipeline>& pipeline,
                              platform::Date end, const std::function<void()>& then) {
    background.run(
        dataWork,
        [store = store, ender = meetingEnder(), id, pipeline, end] {
            ender(id, end);
            return pipeline->drain() || !store->meeting(id);
        },
        [=, this](const std::shared_future<bool>& isDone) {
            then();
            constexpr double pauseSeconds = 10;
            try {
                if (isDone.get()) return allStored(id);
                if (!unsaved.contains(id)) storingFailed(id, StoreError(StoreError::Case::full));
            } catch (const StoreError&) {
                // Not even the end.
            }
            background.mailbox->after(pauseSeconds, [=, this] {
                storeEnd(id, pipeline, end, [=, this] {
                    reload(id);
                    refreshSpeakers(id);
                });
            });
        });
}

void AppModel::Jobs::ended(const LiveMeeting& meeting, const std::optional<std::string>& endedApp) {
    writeTranscript(meeting.id, false);
    identifySpeakers(meeting);
    if (endedApp) notifier.post(L::autoEndedTitle(model.callAppName(*endedApp)), L::autoEndedBody());
    if (state.recording.earlier.erase(meeting.id) > 0) {
        changed(Change::recording);
    } else {
        live.reset();
        state.autoRecordingApp.reset();
        recordingOver();
    }
    reload(meeting.id);
}

} // namespace lavena
