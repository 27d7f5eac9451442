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
    double steadyStart = 0; ///< when the meeting started, in seconds of the main loop's steady clock
    std::shared_ptr<TranscriptionPipeline> pipeline = {};
    std::shared_ptr<MeetingDiarization> diarization = {}; ///< null if speakers aren't to be told apart
    /// Keeps the computer awake. Null if a call started the recording: the call's own program then does that.
    std::shared_ptr<void> wakeLock = {};
    std::string microphoneError = {};  ///< the last message shown about the microphone
    double microphoneErrorSeconds = 0; ///< when it was shown, in seconds after `startedAt`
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

    // AppModel.cpp: starting and ending the application, reporting changes and errors
    std::vector<AppObserver*> observers;
    Changes pendingChanges;
    std::optional<std::string> lastError; ///< the last error shown, for diagnostics()
    void start();
    void recover(); ///< ends the meetings that a crash has left open
    void endAtLastUtterance(const Meeting& meeting);
    void changed(Changes changes);
    void notifyObservers(const std::function<void(AppObserver&)>& call);
    void dismissError(const std::string& error); ///< hides this error message if it is still shown

    // Readiness.cpp: the speech model, the API key, and what the desktop provides
    const std::shared_ptr<WhisperTranscriber> transcriber;
    int latestPreparation = 0; ///< counts the preparations of the speech model; only the latest may report
    bool isPreparing = false;
    WhisperTranscriber::Settings transcriberSettings() const;
    void findModel();
    void setModelStatus(int preparationNumber, ModelStatus status);

    const Keychain keychain;    ///< the user's API key, which the desktop's keyring stores
    SerialQueue keyringQueue;   ///< runs calls of `keychain`, because the keyring may be slow to answer
    bool isKeyringRead = false; ///< whether `state.hasAPIKey` is known
    void readKeyring();
    void setHasAPIKey(bool hasKey);
    LoginItem loginItem;
    const Notifier notifier;
    /// Shows a file, folder or web page: calls `show` in a task with the desktop's Opener. Reports errors.
    void showOnDesktop(std::function<void(platform::Opener&)> show);
    void requestMicrophone(const std::function<void()>& then = {});
    void requestPermission(const std::function<PermissionState()>& ask, PermissionState& permission,
                           const std::function<void()>& then = {});

    // Settings.cpp
    const std::shared_ptr<SettingsStore> settingsStore;
    const bool isFirstRun;

    // Meetings.cpp: the list of meetings, and the meeting shown
    std::string readingError; ///< the last message shown about a failure to read the database
    void showReadingFailure(const StoreError& failure);
    void reloadMeetings();
    void countUtterances();
    void show(std::int64_t id);
    bool isShown(std::int64_t id) const { return state.meeting && state.meeting->id == id; }
    void loadMeeting(std::int64_t id);    ///< into `state.meeting`
    void refreshMeeting(std::int64_t id); ///< reads it again wherever it is shown, because it has changed
    void refreshSpeakers(std::int64_t id);
    void handleDeletion(std::int64_t id);
    void truncateJournal(); ///< of the database

    // Recording.cpp: starting and ending a recording, and storing what was said
    std::optional<LiveMeeting> live; ///< the meeting being recorded
    bool isBeingRecorded(std::int64_t id) const { return live && live->id == id; }
    std::string storingError;       ///< the last message shown about utterances that can't be stored
    std::set<std::int64_t> unsaved; ///< meetings with utterances that wait for space on the disk
    void handleStoringFailure(std::int64_t id, const StoreError& failure);
    void clearUnsaved(std::int64_t id);
    void setRecording(RecordingState::Case kind, std::int64_t meeting = 0);
    /// `autoApp` is the call application that starts the recording; see AppModel::startMeeting.
    void createMeeting(const std::optional<std::string>& autoApp);
    void startSources(const Meeting& meeting, double steadyStart, const std::optional<std::string>& autoApp);
    void handleStartFailure(const std::exception& failure, const std::optional<std::string>& autoApp);
    void handleStart(const std::optional<std::string>& autoApp);
    void handleStoredSegment(const Segment& segment);
    void storeEnd(const LiveMeeting& meeting, platform::Date end,
                  const std::optional<std::string>& endedCallApp, bool isRetry = false);
    void finishMeeting(const LiveMeeting& meeting);

    // Calls.cpp: noticing video and phone calls, which can start a recording
    /// A call begins after 3 s of microphone use, and ends after 10 s without any activity.
    CallDetector callDetector{3, 10};
    CallAppDiscovery callDiscovery;
    /// True if the call in progress mustn't start a recording, because one was already running or tried.
    bool isCallHandled = false;
    /// When the call last used the microphone or others in it last spoke, in seconds of the steady clock.
    double callActiveAt = 0;
    /// Counts how often updateCallMonitor() was called. A polling ends when it is no longer the latest.
    int latestPolling = 0;
    std::set<std::string> availableCallApps; ///< ids of those that are installed or were seen in use
    void updateCallMonitor();
    bool shouldMonitorCalls() const;
    void pollCalls(int pollingNumber);
    void processActivities(std::vector<AudioClientActivity> activities, double atSeconds);
    bool isAutomaticStartDue() const;
    void findCallApps();

    // Speakers.cpp: finding out who speaks when (diarization)
    const std::shared_ptr<DiarizationEngine> diarization; ///< tells speakers apart by their voices
    void scheduleLiveDiarization(std::int64_t id);        ///< identifies the speakers during the recording
    void identifySpeakers(const LiveMeeting& meeting);    ///< identifies them once more after the recording

    // Transcripts.cpp: the transcript files
    const std::shared_ptr<TranscriptKeeper> transcriptFiles;
    SerialQueue fileQueue; ///< runs the functions of `transcriptFiles` that aren't thread-safe
    /// When the file of each meeting is due to be written, in seconds of the steady clock. By meeting id.
    std::map<std::int64_t, double> scheduledWrites;
    std::set<std::int64_t> writing; ///< meetings whose files are being written
    std::string writingError;       ///< the last message shown about a transcript file that can't be written
    using FileReceiver = std::function<void(const std::optional<platform::Path>&)>;
    using KeeperResult = std::shared_future<TranscriptKeeper::Result>;
    platform::Path exportFolder = platform::folders::documents(); ///< where the user last saved a copy
    platform::Path transcriptFolder() const { return state.settings.transcriptFolderURL(); }
    /// Calls `find` in the background, because the disk may hang. Then calls `then` with its result, or with
    /// nothing if there is none after a second.
    void findPath(std::function<std::optional<platform::Path>()> find, FileReceiver then);
    /// Calls `then` with the folder in which a dialog starts: `wanted`, its nearest existing parent, or home.
    void findInitialFolder(platform::Path wanted, const std::function<void(const platform::Path&)>& then);
    /// Returns a function that stores the end of a meeting. It may block, so call it in a task.
    std::function<void(std::int64_t id, platform::Date end)> functionToEndMeeting() const;
    void writeTranscript(std::int64_t id, const FileReceiver& then = {});
    void writeTranscriptIfEnabled(std::int64_t id);
    /// Like writeTranscript(), but doesn't recreate a file that the user has deleted. If `isRetry` is true, a
    /// failure isn't shown again.
    void updateTranscript(std::int64_t id, bool isRetry = false);
    void markTranscriptUnfinished(std::int64_t id);
    std::optional<platform::Path> handleWriteResult(std::int64_t id, const platform::Path& folder,
                                                    const KeeperResult& result, bool isRetry = false);
    void scheduleTranscript(std::int64_t id);
    void importFileChanges();
    void finishTranscripts(bool isRetry);

    // Chat.cpp: questions about a meeting, and their answers
    /// The answer to a question, and the chat session after it.
    struct Answer {
        ChatSession session;
        std::string text;
        std::optional<std::string> usage; ///< how many tokens the answer used, as a text for the user
    };
    std::map<std::int64_t, platform::Cancellation> pendingAnswers; ///< by meeting; for cancelling them
    ClaudeClient::TextReceiver answerReceiver(std::int64_t meetingId, const std::string& answerId);
    ChatItem* answerItem(std::int64_t meetingId, const std::string& answerId);
    void handleAnswer(std::int64_t meetingId, const std::string& answerId,
                      const std::shared_future<Answer>& result);
    void reportChange(ChatState& chat); ///< tells the observers that this chat has changed

    // Programs.cpp: the AI programs on this computer
    platform::Cancellation engineCheckCancellation; ///< ends the running check of the AI program
    int latestEngineCheck = 0;                      ///< counts these checks; only the latest may report
    std::function<platform::Path()> programFinder(ChatEngine engine) const;
    std::optional<std::string> programModel(ChatEngine engine) const;
    void setEngineCheck(EngineCheck check);
    std::string serverCommand() const; ///< starts lavena-mcp, which lets AI programs read the transcripts
    bool hasCustomDataFolder() const;

    // Updates.cpp: looking for new versions of Lavena
    void checkForUpdatesWhenDue();
    void setUpdateState(UpdateState update);
};

} // namespace lavena
