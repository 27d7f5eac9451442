#pragma once

#include "Lavena/Model/AppModel.h"
#include "Lavena/Model/Background.h"
#include "Lavena/Model/Keychain.h"
#include "Lavena/Model/LoginItem.h"
#include "Lavena/Model/Notifier.h"
#include "Lavena/Model/TranscriptKeeper.h"
#include "LavenaCore/Calls/CallAppDiscovery.h"
#include "LavenaCore/Calls/CallDetector.h"
#include "LavenaCore/Settings/SettingsStore.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaTranscription/WhisperTranscriber.h"
#include "Platform/System/Folders.h"

#include <exception>
#include <functional>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace lavena {

class MeetingDiarization;
class TranscriptionPipeline;

/// A meeting that is being recorded.
struct LiveMeeting {
    std::int64_t id = 0;
    platform::Date startedAt;
    double startSeconds = 0; ///< the same moment by the main loop's steady clock
    std::shared_ptr<TranscriptionPipeline> pipeline = {};
    std::shared_ptr<MeetingDiarization> diarization = {}; ///< null if speakers aren't to be told apart
    std::shared_ptr<void> wakeLock = {};                  ///< keeps the computer awake after a manual start
    std::string microphoneError = {};                     ///< the last message shown about the microphone
    double microphoneErrorSeconds = 0;                    ///< when it was shown, in seconds after `startedAt`
};

/// The private members of AppModel, in groups: one for each source file.
///
/// Nothing here may block the main loop. Disk writes, requests to the desktop and long computations run in
/// `background`, and their results are handled on the loop. By then, the meeting may have been deleted,
/// another one selected or a setting changed.
struct AppModel::Impl {
    Impl(AppModel& model, AppServices services);
    ~Impl();

    AppModel& model;
    const AppServices services;
    AppState state;
    Background background;
    const std::shared_ptr<TranscriptStore> store; ///< the database, for tasks
    TranscriptStore reader; ///< the database, for the main loop: reading never waits for a writer
    SerialQueue dataQueue;  ///< runs work on the database and the settings file

    // AppModel.cpp
    std::vector<AppObserver*> observers;
    Changes pendingChanges;
    std::optional<std::string> lastError; ///< the last error shown, for the report to support
    void start();
    void recover();
    void endAtLastUtterance(const Meeting& meeting);
    void changed(Changes changes);
    void notifyObservers(const std::function<void(AppObserver&)>& call);
    void dismissError(const std::string& error);

    // Readiness.cpp
    const std::shared_ptr<WhisperTranscriber> transcriber;
    int preparation = 0; ///< counts the preparations of the speech model; only the latest may report
    bool isPreparing = false;
    WhisperTranscriber::Settings transcriberSettings() const;
    void findModel();
    void setModelStatus(int preparationNumber, ModelStatus status);

    const Keychain keychain;
    SerialQueue keyringQueue;
    bool isKeyringRead = false; ///< whether `state.hasAPIKey` is known
    void readKeyring();
    void setHasAPIKey(bool hasKey);
    LoginItem loginItem;
    const Notifier notifier;
    void open(std::function<void(platform::Opener&)> request);
    void requestMicrophone(const std::function<void()>& then = {});
    void request(const std::function<PermissionState()>& ask, PermissionState& permission,
                 const std::function<void()>& then = {});

    // Settings.cpp
    const std::shared_ptr<SettingsStore> settingsStore;
    const bool isFirstRun;

    // Meetings.cpp
    std::string readingError; ///< the last message shown about a failure to read the database
    void readingFailed(const StoreError& failure);
    void reloadMeetings();
    void countUtterances();
    void show(std::int64_t id);
    bool isShown(std::int64_t id) const { return state.meeting && state.meeting->id == id; }
    void reloadShownMeeting(std::int64_t id);
    void reload(std::int64_t id);
    void refreshSpeakers(std::int64_t id);
    void deleted(std::int64_t id);
    void truncateJournal();

    // Recording.cpp
    std::optional<LiveMeeting> live; ///< the meeting being recorded
    bool isLive(std::int64_t id) const { return live && live->id == id; }
    std::string storingError;       ///< the last message shown about utterances that can't be stored
    std::set<std::int64_t> unsaved; ///< meetings with utterances that wait for space on the disk
    void storingFailed(std::int64_t id, const StoreError& failure);
    void clearUnsaved(std::int64_t id);
    void setRecording(RecordingState::Case kind, std::int64_t meeting = 0);
    void createMeeting(const std::optional<std::string>& autoApp);
    void startSources(const Meeting& meeting, double startSeconds, const std::optional<std::string>& autoApp);
    void startFailed(const std::exception& failure, const std::optional<std::string>& autoApp);
    void started(const std::optional<std::string>& autoApp);
    void stored(const Segment& segment);
    void storeEnd(const LiveMeeting& meeting, platform::Date end, const std::optional<std::string>& endedApp,
                  bool isRetry = false);
    void ended(const LiveMeeting& meeting);

    // Calls.cpp
    /// A call begins after 3 s of microphone use, and ends after 10 s without any activity.
    CallDetector callDetector{3, 10};
    CallAppDiscovery callDiscovery;
    /// True if the call in progress mustn't start a recording, because one was already running or tried.
    bool isCallHandled = false;
    /// When the call last used the microphone, or the others last spoke, in seconds of the steady clock.
    double callActiveAt = 0;
    /// Counts how often the polling for calls was started or stopped. Each start ends the polling before it.
    int callMonitor = 0;
    std::set<std::string> installedApps; ///< ids of call applications that are installed or were seen in use
    void updateCallMonitor();
    bool shouldMonitorCalls() const;
    void pollCalls(int monitor);
    void processActivities(std::vector<AudioClientActivity> activities, double atSeconds);
    bool isAutomaticStartDue() const;
    void findCallApps();

    // Speakers.cpp
    const std::shared_ptr<DiarizationEngine> diarization;
    void scheduleLivePass(std::int64_t id);
    void identifySpeakers(const LiveMeeting& meeting);

    // Transcripts.cpp
    const std::shared_ptr<TranscriptKeeper> keeper;
    SerialQueue fileQueue; ///< runs the keeper's functions that aren't thread-safe, one at a time
    /// When the file of each meeting is due to be written, in seconds of the steady clock. By meeting id.
    std::map<std::int64_t, double> scheduledWrites;
    std::set<std::int64_t> writing; ///< meetings whose files are being written
    std::string writingError;       ///< the last message shown about a transcript file that can't be written
    using FileReceiver = std::function<void(const std::optional<platform::Path>&)>;
    using KeeperResult = std::shared_future<TranscriptKeeper::Result>;
    platform::Path exportFolder = platform::folders::documents(); ///< where the user last saved a copy
    void queryFolder(std::function<std::optional<platform::Path>()> question, FileReceiver then);
    void findDialogFolder(platform::Path folder, const std::function<void(const platform::Path&)>& then);
    std::function<void(std::int64_t id, platform::Date end)> meetingEnder() const;
    void writeTranscript(std::int64_t id, bool force, const FileReceiver& then = {});
    /// If `isRetry` is true, a failure isn't shown again.
    void updateTranscript(std::int64_t id, bool isRetry = false);
    void markTranscriptOutdated(std::int64_t id);
    std::optional<platform::Path> written(std::int64_t id, const platform::Path& folder,
                                          const KeeperResult& result, bool isRetry = false);
    void scheduleTranscript(std::int64_t id);
    void importFileChanges();
    void finishTranscripts(bool isRetry);

    // Chat.cpp
    /// The answer to a question, and the chat session after it.
    struct Answer {
        ChatSession session;
        std::string text;
        std::optional<std::string> usage;
    };
    std::map<std::int64_t, platform::Cancellation> pendingAnswers; ///< by meeting; for cancelling them
    ClaudeClient::TextReceiver answerReceiver(std::int64_t meetingId, const std::string& answerId);
    ChatItem* answerItem(std::int64_t meetingId, const std::string& answerId);
    void answered(std::int64_t meetingId, const std::string& answerId,
                  const std::shared_future<Answer>& result);
    void changed(ChatState& chat);

    // Programs.cpp
    platform::Cancellation engineCheck;
    int engineCheckNumber = 0; ///< counts the checks of the AI program; only the latest may report
    std::function<platform::Path()> programFinder(ChatEngine engine) const;
    std::optional<std::string> programModel(ChatEngine engine) const;
    void setEngineCheck(EngineCheck check);
    std::string serverCommand() const;
    bool hasCustomDataFolder() const;

    // Updates.cpp
    void checkForUpdatesWhenDue();
    void setUpdateState(UpdateState update);
};

} // namespace lavena
