#include "Lavena/Model/AppModel.h"

#include "Lavena/Model/Jobs.h"
#include "Lavena/Texts/L.h"
#include "LavenaSpeakers/DiarizationEngine.h"
#include "LavenaTranscription/TranscriptionPipeline.h"
#include "Platform/System/Files.h"
#include "Platform/System/Random.h"

#include <algorithm>

namespace lavena {

namespace {

std::shared_ptr<DiarizationEngine> makeDiarization(const platform::Cancellation& cancellation) {
    const platform::CancellationScope scope(cancellation); // cancelling it ends the engine's passes
    return std::make_shared<DiarizationEngine>();
}

} // namespace

AppModel::AppModel(AppServices services) : jobs_(std::make_unique<Jobs>(*this, std::move(services))) {
    jobs_->start();
}

AppModel::~AppModel() = default;

AppModel::Jobs::Jobs(AppModel& appModel, AppServices appServices)
    : model(appModel),
      services(std::move(appServices)),
      background(services.loop),
      store(std::make_shared<TranscriptStore>(services.databasePath)),
      reader(services.databasePath, true),
      transcriber(services.transcriber ? services.transcriber
                                       : std::make_shared<WhisperTranscriber>(transcriberSettings())),
      keychain(services.keyring),
      loginItem(services.autostart),
      notifier(services.notifications),
      settingsStore(std::make_shared<SettingsStore>(SettingsStore::defaultURL(services.databasePath))),
      isFirstRun(!platform::files::exists(settingsStore->url())),
      diarization(services.diarization ? services.diarization : makeDiarization(background.cancellation)),
      keeper(std::make_shared<TranscriptKeeper>(store)) {}

void AppModel::Jobs::start() {
    state.settings = settingsStore->load();
    state.microphone = services.microphone;
    state.screenRecording = services.screenRecording;
    state.showOnboarding = !state.settings.onboardingDone;
    transcriber->update(transcriberSettings());

    reloadMeetings();
    if (store->isReadOnly())
        model.showError(L::onlyReading(services.databasePath, state.settings.transcriptFolderURL().string()));
    recover();
    loginItem.configureOnFirstLaunch();
    model.refreshReadiness();
    if (!model.needsSetup() && !state.meetings.empty())
        model.setSelection(SidebarItem{state.meetings.front().id});
    finishTranscripts(store->isReadOnly());
    emptyJournal();
    if (state.modelStatus.kind == ModelStatus::Case::downloaded) model.prepareModel();
    model.refreshPrograms();
    updateCallMonitor();
    takeInChanges();
    checkForUpdatesWhenDue();
}

/// Ends the meetings that a crash has left open, on a slow computer perhaps those of a whole day.
void AppModel::Jobs::recover() {
    if (!services.isOnlyCopy || store->isReadOnly()) return;
    std::vector<std::string> titles;
    for (const Meeting& meeting : state.meetings) {
        if (!meeting.isOngoing()) continue;
        endAtLastUtterance(meeting);
        titles.push_back(meeting.title);
    }
    if (!titles.empty()) notifier.post(L::cutOffTitle(), L::cutOffBody(titles));
}

/// Retries if the end can't be stored, say on a full disk: until then the meeting gets no file.
void AppModel::Jobs::endAtLastUtterance(const Meeting& meeting) {
    background.run(
        dataWork,
        [store = store, ender = meetingEnder(), meeting] {
            double seconds = 0;
            for (const Segment& segment : store->segments(meeting.id))
                seconds = std::max(seconds, segment.end);
            ender(meeting.id, meeting.startedAt + seconds);
        },
        [this, meeting](const std::shared_future<void>& result) {
            try {
                result.get();
                reload(meeting.id);
                if (state.settings.saveTranscriptFiles) updateTranscript(meeting.id);
            } catch (const StoreError&) {
                background.mailbox->after(60, [this, meeting] { endAtLastUtterance(meeting); });
            }
        });
}

AppModel::Jobs::~Jobs() {
    // Nothing is shown any more, but everything that was said still gets stored.
    if (state.recording.isRecording())
        beside(
            [live = *live, end = meetingEnder(), now = model.meetingTime()] {
                live.pipeline->stop();
                live.pipeline->drain();
                end(live.id, now);
            },
            platform::Cancellation());
}

const AppState& AppModel::state() const { return jobs_->state; }
bool AppModel::isBusy() const { return jobs_->background.isBusy(); }
const platform::Path& AppModel::databasePath() const { return jobs_->services.databasePath; }
bool AppModel::isFirstRun() const { return jobs_->isFirstRun; }

void AppModel::addObserver(AppObserver& observer) { jobs_->observers.push_back(&observer); }
void AppModel::removeObserver(AppObserver& observer) { std::erase(jobs_->observers, &observer); }

/// Observers may remove themselves or others during the call.
void AppModel::Jobs::tell(const std::function<void(AppObserver&)>& call) {
    for (AppObserver* observer : std::vector(observers))
        if (std::ranges::find(observers, observer) != observers.end()) call(*observer);
}

void AppModel::Jobs::changed(Changes changes) {
    if (!untold)
        background.mailbox->post([this] {
            const Changes now = std::exchange(untold, {});
            tell([now](AppObserver& observer) { observer.changed(now); });
        });
    untold |= changes;
}

void AppModel::setSelection(std::optional<SidebarItem> item) {
    AppState& state = jobs_->state;
    if (state.selection != item) {
        state.selection = item;
        jobs_->changed(Change::selection);
    }
    if (item && item->meeting) jobs_->show(*item->meeting);
}

void AppModel::setSetupPane(SetupPane pane) {
    jobs_->state.setupPane = pane;
    jobs_->changed(Change::selection);
}

void AppModel::showError(std::string message) {
    jobs_->state.banner = Banner{platform::uuid(), Banner::Kind::error, message};
    jobs_->lastError = std::move(message);
    jobs_->changed(Change::banner);
}

/// Hides an error message that no longer applies.
void AppModel::Jobs::takeBack(const std::string& error) {
    if (state.banner && state.banner->message == error) model.dismissBanner();
}

void AppModel::dismissBanner() {
    jobs_->state.banner.reset();
    jobs_->changed(Change::banner);
}

} // namespace lavena
