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

/// `autoApp` is the application whose call starts the recording. It is empty if the user starts it.
void AppModel::startMeeting(std::optional<std::string> autoApp) {
    Impl& impl = *impl_;
    if (!state().recording.mayStart()) return;
    if (impl.callDetector.activeCall()) impl.isCallHandled = true; // the call won't start a second one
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
    // Dismiss old messages now. If that happened after the sources have started, it could hide an error of a
    // source. A message about unsaved utterances stays.
    if (unsaved.empty()) model.dismissBanner();
    const platform::Date now = services.loop.now();
    const double steadyStart = services.loop.steadySeconds();
    const std::string title = autoApp ? L::callTitle(model.callAppName(*autoApp), now) : L::meetingTitle(now);
    background.run(
        dataQueue, [store = store, title, now] { return store->createMeeting(title, now); },
        [this, steadyStart, autoApp](const std::shared_future<Meeting>& meeting) {
            try {
                startSources(meeting.get(), steadyStart, autoApp);
            } catch (const std::exception& failure) {
                handleStartFailure(failure, autoApp);
            }
        });
}

void AppModel::Impl::startSources(const Meeting& meeting, double steadyStart,
                                  const std::optional<std::string>& autoApp) {
    live = LiveMeeting{meeting.id, meeting.startedAt, steadyStart};
    if (state.settings.identifySpeakers && SpeakerDiarizer::isSupported())
        live->diarization = std::make_shared<MeetingDiarization>(diarization, store, meeting.id);
    // Somebody may have set the computer's clock since the meeting began. So its start is computed again, by
    // the clock as it is now.
    const platform::Date start = platform::Date::now() - (services.loop.steadySeconds() - steadyStart);
    const auto pipeline = std::make_shared<TranscriptionPipeline>(
        store, meeting.id, start, transcriber, HallucinationFilter(HallucinationFilter::defaultPhrases()),
        state.settings.echoSuppression, live->diarization ? live->diarization->audio : nullptr);
    live->pipeline = pipeline;
    state.backlog[meeting.id] = 0;
    state.echoSuppressed = 0;
    state.segmentCounts[meeting.id] = 0; // from now on, utterances are counted as they are reported

    Mailbox& mailbox = *background.mailbox;
    pipeline->onSegment = mailbox.receiver([this](const Segment& segment) { handleStoredSegment(segment); });
    pipeline->onBacklogChange = mailbox.receiver([this, id = meeting.id](std::int64_t count) {
        state.backlog[id] = count;
        changed(Change::recording);
    });
    pipeline->onEchoSuppressed = mailbox.receiver([this, id = meeting.id](std::int64_t count) {
        if (!isBeingRecorded(id)) return;
        state.echoSuppressed = count;
        changed(Change::recording);
    });
    pipeline->onError = mailbox.receiver([this, id = meeting.id](const std::exception_ptr& failure) {
        try {
            std::rethrow_exception(failure);
        } catch (const StoreError& error) {
            handleStoringFailure(id, error);
        } catch (const std::exception& error) {
            model.showError(L::describe(error));
        }
    });
    pipeline->onSourceError =
        mailbox.receiver([this, id = meeting.id](Speaker whoseSound, const std::exception_ptr& failure) {
            if (whoseSound == Speaker::others) return model.showError(L::systemAudioStopped());
            model.showError(L::describe(failure));
            if (!isBeingRecorded(id)) return;
            live->microphoneError = L::describe(failure);
            live->microphoneErrorSeconds = model.steadyNow() - live->startedAt;
        });

    background.run([pipeline, sources = services.audioSources] { pipeline->start(sources()); },
                   [this, autoApp](const std::shared_future<void>& result) {
                       try {
                           result.get();
                           handleStart(autoApp);
                       } catch (const std::exception& failure) {
                           handleStartFailure(failure, autoApp);
                       }
                   });
}

/// Deletes the meeting whose recording couldn't start, and reports why.
void AppModel::Impl::handleStartFailure(const std::exception& failure,
                                        const std::optional<std::string>& autoApp) {
    const auto* capture = dynamic_cast<const AudioCaptureError*>(&failure);
    if (capture && capture->kind == AudioCaptureError::Case::microphoneDenied) {
        state.microphone = PermissionState::denied;
        changed(Change::readiness);
    }
    if (const auto failedMeeting = std::exchange(live, std::nullopt)) {
        state.backlog.erase(failedMeeting->id);
        background.run(
            dataQueue, [store = store, id = failedMeeting->id] { store->deleteMeeting(id); },
            // If it can't be deleted, it stays in the database. Lavena then ends it at the next start, as
            // after a crash.
            [this, id = failedMeeting->id](const std::shared_future<void>&) { handleDeletion(id); });
    }
    setRecording(RecordingState::Case::idle);
    model.showError(L::describe(failure));
    // A user who relies on automatic recording is looking at the call, not at the window.
    if (autoApp) notifier.post(L::autoFailedTitle(model.callAppName(*autoApp)), L::describe(failure));
}

void AppModel::Impl::handleStart(const std::optional<std::string>& autoApp) {
    setRecording(RecordingState::Case::recording, live->id);
    state.autoRecordingApp = autoApp;
    scheduleLiveDiarization(live->id);
    // Keep the computer awake if the user has started the recording: in a meeting around a table, the
    // computer may not be touched for an hour.
    //
    // If a call has started it, the call's own program does that. If Lavena did it as well, the user couldn't
    // suspend the computer until the end of the call is noticed, some seconds late.
    if (!autoApp)
        background.run(services.stayAwake,
                       [this, id = live->id](const std::shared_future<std::shared_ptr<void>>& wakeLock) {
                           if (isBeingRecorded(id)) live->wakeLock = wakeLock.get();
                       });
    reloadMeetings();
    model.setSelection(SidebarItem{live->id});
    if (!autoApp) return;
    notifier.post(L::autoStartedTitle(model.callAppName(*autoApp)), L::autoStartedBody());
    const bool hasCallEnded = callDetector.activeCall() != autoApp; // while the recording was starting
    if (hasCallEnded) model.stopMeeting(StopReason::callEnded);
}

void AppModel::Impl::handleStoringFailure(std::int64_t id, const StoreError& failure) {
    unsaved.insert(id);
    state.unsavedReason = L::describe(failure);
    storingError = L::storingFailed(state.unsavedReason);
    model.showError(storingError);
    changed(Change::recording);
}

void AppModel::Impl::clearUnsaved(std::int64_t id) {
    if (unsaved.erase(id) == 0 || !unsaved.empty()) return;
    state.unsavedReason.clear();
    dismissError(storingError);
    changed(Change::recording);
}

void AppModel::Impl::handleStoredSegment(const Segment& segment) {
    clearUnsaved(segment.meetingId); // if its other utterances can't be stored, that is reported again
    scheduleTranscript(segment.meetingId);
    ++state.segmentCounts[segment.meetingId];
    // The user has spoken since the microphone failed, so it works again and the error no longer applies.
    if (isBeingRecorded(segment.meetingId) && segment.speaker == Speaker::me &&
        segment.start > live->microphoneErrorSeconds)
        dismissError(live->microphoneError);
    changed(Change::counts);
    if (!isShown(segment.meetingId)) return;
    const auto order = [](const Segment& a, const Segment& b) {
        return std::tie(a.start, a.id) < std::tie(b.start, b.id);
    };
    auto& segments = state.segments;
    const auto position = std::ranges::lower_bound(segments, segment, order);
    // The segment is already there if the meeting was read from the database after this segment was stored.
    if (position != segments.end() && position->id == segment.id) return;
    const auto index = std::size_t(position - segments.begin());
    segments.insert(position, segment);
    notifyObservers([index](AppObserver& observer) { observer.segmentInserted(index); });
}

/// Ends the recording at once. What isn't transcribed yet is transcribed in the background, which may take
/// minutes on a slow computer. The next recording doesn't have to wait for that.
void AppModel::stopMeeting(StopReason reason) {
    Impl& impl = *impl_;
    if (!state().recording.isRecording()) return;
    const platform::Date end = steadyNow();
    impl.live->wakeLock.reset(); // the computer may sleep now; transcription goes on afterwards
    const LiveMeeting meeting = *std::exchange(impl.live, std::nullopt);
    const auto callApp = std::exchange(impl.state.autoRecordingApp, std::nullopt);
    const auto endedCallApp = reason == StopReason::callEnded ? callApp : std::nullopt;
    impl.state.recording.finishing.insert(meeting.id);
    impl.setRecording(RecordingState::Case::idle);
    impl.background.run(
        [pipeline = meeting.pipeline] {
            pipeline->stop();
            pipeline->drain();
        },
        [&impl, meeting, end, endedCallApp](const std::shared_future<void>&) {
            impl.storeEnd(meeting, end, endedCallApp);
        });
}

void AppModel::setQuitting(bool isAppQuitting) {
    impl_->state.recording.isAppQuitting = isAppQuitting;
    impl_->changed(Change::recording);
}

void AppModel::notifyAboutConsent() { impl_->notifier.post(L::consentTitle(), L::consentNotificationBody()); }

platform::Date AppModel::steadyNow() const {
    const auto& live = impl_->live;
    const platform::MainLoop& loop = impl_->services.loop;
    if (!live) return loop.now();
    return live->startedAt + (loop.steadySeconds() - live->steadyStart); // unaffected if the clock is set
}

/// Stores the meeting's end, and the utterances that couldn't be stored before. Then completes the transcript
/// file. If the recording ended because its call did, `endedCallApp` is the call's application, and the user
/// is notified.
///
/// If the disk is full, tries again every ten seconds: what isn't stored would be lost if Lavena quit.
void AppModel::Impl::storeEnd(const LiveMeeting& meeting, platform::Date end,
                              const std::optional<std::string>& endedCallApp, bool isRetry) {
    background.run(
        dataQueue,
        [store = store, endMeeting = functionToEndMeeting(), id = meeting.id, pipeline = meeting.pipeline,
         end] {
            endMeeting(id, end);
            const bool areAllStored = pipeline->drain();
            return areAllStored || !store->meeting(id); // a deleted meeting has nothing left to store
        },
        [=, this](const std::shared_future<bool>& result) {
            if (!isRetry) finishMeeting(meeting);
            refreshMeeting(meeting.id);
            refreshSpeakers(meeting.id);
            bool isStored = false;
            try {
                isStored = result.get();
                // The pipeline doesn't say why utterances couldn't be stored. Usually, the disk is full.
                if (!isStored && !unsaved.contains(meeting.id))
                    handleStoringFailure(meeting.id, StoreError(StoreError::Case::full));
            } catch (const StoreError&) {
                // The disk is still full: not even the meeting's end could be stored.
            }
            constexpr double pauseSeconds = 10;
            if (!isStored) {
                // The missing utterances may still be stored while the application quits. The next start then
                // updates the file.
                markTranscriptUnfinished(meeting.id);
                return background.mailbox->after(
                    pauseSeconds, [=, this] { storeEnd(meeting, end, endedCallApp, /*isRetry=*/true); });
            }
            clearUnsaved(meeting.id);
            if (isRetry) writeTranscriptIfEnabled(meeting.id); // otherwise, finishMeeting() has done so
            if (endedCallApp)
                notifier.post(L::autoEndedTitle(model.callAppName(*endedCallApp)), L::autoEndedBody());
        });
}

void AppModel::Impl::finishMeeting(const LiveMeeting& meeting) {
    writeTranscriptIfEnabled(meeting.id);
    identifySpeakers(meeting);
    state.recording.finishing.erase(meeting.id);
    state.backlog.erase(meeting.id);
    changed(Change::recording);
}

} // namespace lavena
