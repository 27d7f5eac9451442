#include "Lavena/Model/AppModel.h"

#include "Lavena/Model/AppModelImpl.h"
#include "Lavena/Texts/L.h"
#include "LavenaSpeakers/DiarizationEngine.h"
#include "LavenaTranscription/TranscriptionPipeline.h"
#include "Platform/System/Files.h"
#include "Platform/System/Random.h"

#include <algorithm>

namespace lavena {

namespace {

std::shared_ptr<DiarizationEngine> makeDiarization(const platform::Cancellation& cancellation) {
    // The engine's constructor takes `cancellation` from this scope. Cancelling it ends the engine's work.
    const platform::CancellationScope scope(cancellation);
    return std::make_shared<DiarizationEngine>();
}

} // namespace

AppModel::AppModel(AppServices services) : impl_(std::make_unique<Impl>(*this, std::move(services))) {
    impl_->start();
}

AppModel::~AppModel() = default;

AppModel::Impl::Impl(AppModel& appModel, AppServices appServices)
    : model(appModel),
      services(std::move(appServices)),
      background(services.loop),
      store(std::make_shared<TranscriptStore>(services.databasePath)),
      reader(services.databasePath, /*readOnly=*/true),
      transcriber(services.transcriber ? services.transcriber
                                       : std::make_shared<WhisperTranscriber>(transcriberSettings())),
      keychain(services.keyring),
      loginItem(services.autostart),
      notifier(services.notifications),
      settingsStore(std::make_shared<SettingsStore>(SettingsStore::defaultURL(services.databasePath))),
      isFirstRun(!platform::files::exists(settingsStore->url())), // url() is the path of the settings file
      diarization(services.diarization ? services.diarization : makeDiarization(background.cancellation)),
      transcriptFiles(std::make_shared<TranscriptKeeper>(store)) {}

void AppModel::Impl::start() {
    state.settings = settingsStore->load();
    state.microphone = services.microphone;
    state.screenRecording = services.screenRecording;
    state.showOnboarding = !state.settings.onboardingDone;
    transcriber->update(transcriberSettings());

    reloadMeetings();
    if (store->isReadOnly())
        model.showError(L::databaseReadOnly(services.databasePath, transcriptFolder().string()));
    recover();
    loginItem.configureOnFirstLaunch();
    model.refreshReadiness();
    if (!model.needsSetup() && !state.meetings.empty())
        model.setSelection(SidebarItem{state.meetings.front().id});
    // If the disk can't be written to, the user already knows. So this first attempt then counts as a retry,
    // whose failures aren't shown.
    finishTranscripts(/*isRetry=*/store->isReadOnly());
    truncateJournal();
    if (state.modelStatus.kind == ModelStatus::Case::downloaded) model.prepareModel();
    model.refreshPrograms();
    updateCallMonitor();
    importFileChanges();
    checkForUpdatesWhenDue();
}

/// Ends the meetings that a crash has left open, and tells the user. There may be several, because an earlier
/// meeting stays open until all of it is transcribed.
void AppModel::Impl::recover() {
    if (!services.isOnlyInstance || store->isReadOnly()) return;
    std::vector<std::string> titles;
    for (const Meeting& meeting : state.meetings) {
        if (!meeting.isOngoing()) continue;
        endAtLastUtterance(meeting);
        titles.push_back(meeting.title);
    }
    if (!titles.empty()) notifier.post(L::interruptedTitle(), L::interruptedBody(titles));
}

/// Sets the meeting's end to the end of its last utterance. If that can't be stored, for example because the
/// disk is full, tries again every minute. Until then, the meeting's transcript file isn't completed.
void AppModel::Impl::endAtLastUtterance(const Meeting& meeting) {
    background.run(
        dataQueue,
        [store = store, endMeeting = functionToEndMeeting(), meeting] {
            double seconds = 0;
            for (const Segment& segment : store->segments(meeting.id))
                seconds = std::max(seconds, segment.end);
            endMeeting(meeting.id, meeting.startedAt + seconds);
        },
        [this, meeting](const std::shared_future<void>& result) {
            try {
                result.get();
                refreshMeeting(meeting.id);
                if (state.settings.saveTranscriptFiles) updateTranscript(meeting.id);
            } catch (const StoreError&) {
                background.mailbox->after(60, [this, meeting] { endAtLastUtterance(meeting); });
            }
        });
}

AppModel::Impl::~Impl() {
    // The windows are closed, but everything that was said is still transcribed and stored.
    if (state.recording.isRecording())
        runDetached([live = *live, endMeeting = functionToEndMeeting(), now = model.steadyNow()] {
            live.pipeline->stop();
            live.pipeline->drain();
            endMeeting(live.id, now);
        });
}

const AppState& AppModel::state() const { return impl_->state; }
bool AppModel::isBusy() const { return impl_->background.isBusy(); }
const platform::Path& AppModel::databasePath() const { return impl_->services.databasePath; }
bool AppModel::isFirstRun() const { return impl_->isFirstRun; }

void AppModel::addObserver(AppObserver& observer) { impl_->observers.push_back(&observer); }
void AppModel::removeObserver(AppObserver& observer) { std::erase(impl_->observers, &observer); }

/// Calls each observer. During its call, an observer may remove itself or others, so this works on a copy of
/// the list.
void AppModel::Impl::notifyObservers(const std::function<void(AppObserver&)>& call) {
    for (AppObserver* observer : std::vector(observers))
        if (std::ranges::find(observers, observer) != observers.end()) call(*observer);
}

/// Collects the changes. Observers hear of them together, in the next turn of the main loop.
void AppModel::Impl::changed(Changes changes) {
    if (!pendingChanges)
        background.mailbox->post([this] {
            const Changes now = std::exchange(pendingChanges, {});
            notifyObservers([now](AppObserver& observer) { observer.changed(now); });
        });
    pendingChanges |= changes;
}

void AppModel::setSelection(std::optional<SidebarItem> item) {
    AppState& state = impl_->state;
    if (state.selection != item) {
        state.selection = item;
        impl_->changed(Change::selection);
    }
    if (item && item->meeting) impl_->show(*item->meeting);
}

void AppModel::setSetupPane(SetupPane pane) {
    impl_->state.setupPane = pane;
    impl_->changed(Change::selection);
}

void AppModel::showError(std::string message) {
    impl_->state.banner = Banner{platform::uuid(), Banner::Kind::error, message};
    impl_->lastError = std::move(message);
    impl_->changed(Change::banner);
}

/// Hides an error message that no longer applies.
void AppModel::Impl::dismissError(const std::string& error) {
    if (state.banner && state.banner->message == error) model.dismissBanner();
}

void AppModel::dismissBanner() {
    impl_->state.banner.reset();
    impl_->changed(Change::banner);
}

} // namespace lavena
