#include "Lavena/Model/AppModelImpl.h"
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
    Impl& impl = *impl_;
    if (!state().recording.mayStart()) return;
    if (impl.callDetector.activeCall()) impl.isCallHandled = true;
    impl.setRecording(RecordingState::Case::starting);
    refreshReadiness();
    if (state().microphone == PermissionState::notDetermined)
        impl.requestMicrophone([&impl, autoApp] { impl.createMeeting(autoApp); });
    else
        impl.createMeeting(autoApp);
}

void AppModel::Impl::setRecording(RecordingState::Case kind, std::int64_t meeting) {
    state.recording.kind = kind;
    state.recording.meeting = meeting;
    changed(Change::recording);
}

void AppModel::Impl::createMeeting(const std::optional<std::string>& autoApp) {
    if (const auto blocker = model.startBlocker()) {
        setRecording(RecordingState::Case::idle);
        model.showError(L::blocked(*blocker));
        model.setSetupPane(SetupPane::general);
        return model.setSelection(SidebarItem::setup());
    }
    // Old messages are dismissed before the sources start, so that errors which those report stay visible. A
    // message about unsaved utterances stays, too.
    if (unsaved.empty()) model.dismissBanner();
    const platform::Date now = services.loop.now();
    const double startSeconds = services.loop.steadySeconds();
    const std::string title = autoApp ? L::callTitle(model.callAppName(*autoApp), now) : L::meetingTitle(now);
    background.run(
        dataQueue, [store = store, title, now] { return store->createMeeting(title, now); },
        [this, startSeconds, autoApp](const std::shared_future<Meeting>& meeting) {
            try {
                startSources(meeting.get(), startSeconds, autoApp);
            } catch (const std::exception& failure) {
                startFailed(failure, autoApp);
            }
        });
}

void AppModel::Impl::startSources(const Meeting& meeting, double startSeconds,
                                  const std::optional<std::string>& autoApp) {
    live = LiveMeeting{meeting.id, meeting.startedAt, startSeconds};
    if (state.settings.identifySpeakers && SpeakerDiarizer::isSupported())
        live->diarization = std::make_shared<MeetingDiarization>(diarization, store, meeting.id);
    // Somebody may have set the computer's clock since the meeting began. So its start is computed again, by
    // the clock as it is now.
    const platform::Date start = platform::Date::now() - (services.loop.steadySeconds() - startSeconds);
    const auto pipeline = std::make_shared<TranscriptionPipeline>(
        store, meeting.id, start, transcriber, HallucinationFilter(HallucinationFilter::defaultPhrases()),
        state.settings.echoSuppression, live->diarization ? live->diarization->audio : nullptr);
    live->pipeline = pipeline;
    state.backlog[meeting.id] = state.echoSuppressed = 0;
    state.segmentCounts[meeting.id] = 0; // from now on, utterances are counted as they are reported

    Mailbox& loop = *background.mailbox;
    pipeline->onSegment = loop.receiver([this](const Segment& segment) { stored(segment); });
    pipeline->onBacklogChange = loop.receiver([this, id = meeting.id](std::int64_t count) {
        state.backlog[id] = count;
        changed(Change::recording);
    });
    pipeline->onEchoSuppressed = loop.receiver([this, id = meeting.id](std::int64_t count) {
        if (!isLive(id)) return;
        state.echoSuppressed = count;
        changed(Change::recording);
    });
    pipeline->onError = loop.receiver([this, id = meeting.id](const std::exception_ptr& failure) {
        try {
            std::rethrow_exception(failure);
        } catch (const StoreError& full) {
            storingFailed(id, full);
        } catch (const std::exception& lost) {
            model.showError(L::describe(lost));
        }
    });
    pipeline->onSourceError =
        loop.receiver([this, id = meeting.id](Speaker speaker, const std::exception_ptr& failure) {
            if (speaker == Speaker::others) return model.showError(L::systemAudioStopped());
            model.showError(L::describe(failure));
            if (!isLive(id)) return;
            live->microphoneError = L::describe(failure);
            live->microphoneErrorSeconds = model.meetingTime() - live->startedAt;
        });

    background.run([pipeline, sources = services.audioSources] { pipeline->start(sources()); },
                   [this, autoApp](const std::shared_future<void>& result) {
                       try {
                           result.get();
                           started(autoApp);
                       } catch (const std::exception& failure) {
                           startFailed(failure, autoApp);
                       }
                   });
}

/// Deletes the meeting whose recording couldn't start, and reports why.
void AppModel::Impl::startFailed(const std::exception& failure, const std::optional<std::string>& autoApp) {
    const auto* capture = dynamic_cast<const AudioCaptureError*>(&failure);
    if (capture && capture->kind == AudioCaptureError::Case::microphoneDenied) {
        state.microphone = PermissionState::denied;
        changed(Change::readiness);
    }
    if (const auto failedMeeting = std::exchange(live, std::nullopt)) {
        state.backlog.erase(failedMeeting->id);
        background.run(
            dataQueue, [store = store, id = failedMeeting->id] { store->deleteMeeting(id); },
            // If the meeting can't be deleted, the application ends it at its next start.
            [this, id = failedMeeting->id](const std::shared_future<void>&) { deleted(id); });
    }
    setRecording(RecordingState::Case::idle);
    model.showError(L::describe(failure));
    // A user who relies on automatic recording is looking at the call, not at the window.
    if (autoApp) notifier.post(L::autoFailedTitle(model.callAppName(*autoApp)), L::describe(failure));
}

void AppModel::Impl::started(const std::optional<std::string>& autoApp) {
    setRecording(RecordingState::Case::recording, live->id);
    state.autoRecordingApp = autoApp;
    scheduleLivePass(live->id);
    // Keep the computer awake if the user has started the recording: in a meeting around a table, the
    // computer may not be touched for an hour.
    //
    // During a call, the call's own program does that. If Lavena did it as well, the user couldn't suspend
    // the computer until the end of the call is noticed, some seconds late.
    if (!autoApp)
        background.run(services.stayAwake,
                       [this, id = live->id](const std::shared_future<std::shared_ptr<void>>& wakeLock) {
                           if (isLive(id)) live->wakeLock = wakeLock.get();
                       });
    reloadMeetings();
    model.setSelection(SidebarItem{live->id});
    if (!autoApp) return;
    notifier.post(L::autoStartedTitle(model.callAppName(*autoApp)), L::autoStartedBody());
    if (callDetector.activeCall() != autoApp) model.stopMeeting(StopReason::callEnded);
}

void AppModel::Impl::storingFailed(std::int64_t id, const StoreError& failure) {
    unsaved.insert(id);
    state.unsavedReason = L::describe(failure);
    model.showError(storingError = L::storingFailed(state.unsavedReason));
    changed(Change::recording);
}

void AppModel::Impl::clearUnsaved(std::int64_t id) {
    if (unsaved.erase(id) == 0 || !unsaved.empty()) return;
    state.unsavedReason.clear();
    dismissError(storingError);
    changed(Change::recording);
}

void AppModel::Impl::stored(const Segment& segment) {
    clearUnsaved(segment.meetingId); // the disk has space again, at least for this one
    scheduleTranscript(segment.meetingId);
    ++state.segmentCounts[segment.meetingId];
    // The user has spoken since the microphone failed, so it works again and the error no longer applies.
    if (isLive(segment.meetingId) && segment.speaker == Speaker::me &&
        segment.start > live->microphoneErrorSeconds)
        dismissError(live->microphoneError);
    changed(Change::counts);
    if (!isShown(segment.meetingId)) return;
    const auto order = [](const Segment& a, const Segment& b) {
        return std::tie(a.start, a.id) < std::tie(b.start, b.id);
    };
    auto& segments = state.segments;
    const auto place = std::ranges::lower_bound(segments, segment, order);
    // The segment is already there if the meeting was read after it was stored.
    if (place != segments.end() && place->id == segment.id) return;
    const auto index = std::size_t(place - segments.begin());
    segments.insert(place, segment);
    notifyObservers([index](AppObserver& observer) { observer.segmentInserted(index); });
}

/// Ends the recording at once. What isn't transcribed yet is transcribed in the background, which may take
/// minutes on a slow computer. The next recording doesn't have to wait for that.
void AppModel::stopMeeting(StopReason reason) {
    Impl& impl = *impl_;
    if (!state().recording.isRecording()) return;
    const platform::Date end = meetingTime();
    impl.live->wakeLock.reset(); // the computer may sleep now; transcription goes on afterwards
    const LiveMeeting meeting = *std::exchange(impl.live, std::nullopt);
    auto endedApp = std::exchange(impl.state.autoRecordingApp, std::nullopt);
    if (reason != StopReason::callEnded) endedApp.reset();
    impl.state.recording.finishing.insert(meeting.id);
    impl.setRecording(RecordingState::Case::idle);
    impl.background.run(
        [pipeline = meeting.pipeline] {
            pipeline->stop();
            pipeline->drain();
        },
        [&impl, meeting, end, endedApp](const std::shared_future<void>&) {
            impl.storeEnd(meeting, end, endedApp);
        });
}

void AppModel::setQuitting(bool isAppQuitting) {
    impl_->state.recording.isAppQuitting = isAppQuitting;
    impl_->changed(Change::recording);
}

void AppModel::notifyOfConsent() { impl_->notifier.post(L::consentTitle(), L::consentNotificationBody()); }

platform::Date AppModel::meetingTime() const {
    const auto& live = impl_->live;
    const platform::MainLoop& loop = impl_->services.loop;
    return live ? live->startedAt + (loop.steadySeconds() - live->startSeconds) : loop.now();
}

/// Stores the meeting's end, and the utterances that couldn't be stored before. Then completes the transcript
/// file and, if a call has ended the recording, notifies the user.
///
/// If the disk is full, tries again every ten seconds, because the user shouldn't quit until everything is
/// stored.
void AppModel::Impl::storeEnd(const LiveMeeting& meeting, platform::Date end,
                              const std::optional<std::string>& endedApp, bool isRetry) {
    background.run(
        dataQueue,
        [store = store, ender = meetingEnder(), id = meeting.id, pipeline = meeting.pipeline, end] {
            ender(id, end);
            return pipeline->drain() || !store->meeting(id);
        },
        [=, this](const std::shared_future<bool>& result) {
            if (!isRetry) ended(meeting);
            reload(meeting.id);
            refreshSpeakers(meeting.id);
            bool isStored = false;
            try {
                isStored = result.get();
                if (!isStored && !unsaved.contains(meeting.id))
                    storingFailed(meeting.id, StoreError(StoreError::Case::full));
            } catch (const StoreError&) {
                // The disk is still full: not even the meeting's end could be stored.
            }
            constexpr double pauseSeconds = 10;
            if (!isStored) {
                // The missing utterances may still be stored while the application quits. The next start then
                // updates the file.
                markTranscriptOutdated(meeting.id);
                return background.mailbox->after(pauseSeconds,
                                                 [=, this] { storeEnd(meeting, end, endedApp, true); });
            }
            clearUnsaved(meeting.id);
            if (isRetry) writeTranscript(meeting.id, false);
            if (endedApp) notifier.post(L::autoEndedTitle(model.callAppName(*endedApp)), L::autoEndedBody());
        });
}

void AppModel::Impl::ended(const LiveMeeting& meeting) {
    writeTranscript(meeting.id, false);
    identifySpeakers(meeting);
    state.recording.finishing.erase(meeting.id);
    state.backlog.erase(meeting.id);
    changed(Change::recording);
}

} // namespace lavena
