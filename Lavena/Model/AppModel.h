#pragma once

#include "Lavena/Model/AppObserver.h"
#include "Lavena/Model/AppServices.h"
#include "Lavena/Model/AppState.h"
#include "LavenaCore/Support/DiagnosticsInfo.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace lavena {

/// The application without its windows: detects calls, records and transcribes them, manages the meetings
/// with their files and speakers, and answers questions. One instance per process.
///
/// Use it on the main loop's thread only. Functions return at once: long work runs in tasks, and its results
/// arrive as changes of the state. Only the constructor throws.
class AppModel {
public:
    /// Opens the database, closes the meetings that a crash left open, and starts its regular work. Throws
    /// StoreError or platform::FileError when the database can't be used.
    explicit AppModel(AppServices services);
    /// Cancels running tasks, but still stores what was said. Nothing reaches the main loop afterwards.
    ~AppModel();
    AppModel(const AppModel&) = delete;
    AppModel& operator=(const AppModel&) = delete;

    const AppState& state() const;
    /// Calls the observer until it is removed. It may remove itself or others during a call.
    void addObserver(AppObserver& observer);
    void removeObserver(AppObserver& observer);

    /// Whether tasks still run whose results will change the state. Tests wait for their end.
    bool isBusy() const;

    const platform::Path& databasePath() const;
    bool isFirstRun() const; ///< there was no settings file

    // What is on screen
    void setSelection(std::optional<SidebarItem> item); ///< shows the meeting, too
    void setSetupPane(SetupPane pane);
    void dismissBanner();
    void showError(std::string message);

    // Readiness
    void refreshReadiness();
    bool permissionsGranted() const;
    bool needsSetup() const;
    std::optional<StartBlocker> startBlocker() const;
    void requestMicrophone();
    void requestScreenRecording();
    void grantNextPermission();
    void relaunch();
    void setLaunchAtLogin(bool on);
    /// Stores the key, or removes the stored one if `key` is blank. The keyring may ask the user first;
    /// `done` then receives whether it worked.
    void setAPIKey(std::string key, std::function<void(bool)> done = {});
    void prepareModel(); ///< downloads and loads the chosen speech model as far as needed

    // Settings
    void update(const std::function<void(LavenaSettings&)>& change);
    void finishOnboarding(bool autoRecord, std::string language, bool checkUpdates);
    void hideOnboarding(); ///< until the next start
    bool assistantReady() const;

    // Meetings
    /// The meeting being recorded, otherwise the latest that is still being transcribed.
    std::optional<Meeting> recordingMeeting() const;
    /// The current time by the recording's clock: its start plus the seconds since, like the times of its
    /// utterances. Ignores changes of the computer's clock, and stops while the computer sleeps.
    platform::Date meetingTime() const;
    void renameMeeting(std::int64_t id, std::string_view title);
    void deleteMeeting(std::int64_t id); ///< does nothing while it is being recorded or transcribed
    /// Passes on the meeting's transcript file, or nothing if there is none or the user's folder doesn't
    /// answer within a second. The file belongs to the user and outlives the meeting.
    void findTranscriptFile(std::int64_t id, std::function<void(const std::optional<platform::Path>&)> then);

    // Recording
    enum class StopReason { manual, callEnded };
    void startMeeting(std::optional<std::string> autoApp = {});
    void stopMeeting(StopReason reason);
    /// While the application is about to quit, no recording can start, neither by hand nor with a call.
    void setQuitting(bool isAppQuitting);
    /// Lets the call in progress start a recording, as at the application's start.
    void rearmAutomaticStart();
    void notifyOfConsent(); ///< shows a notification that reminds the user to tell the others

    // Call applications
    std::vector<CallAppChoice> callAppChoices() const; ///< changes are reported as Change::settings
    std::string callAppName(std::string_view key) const;
    void hideDiscoveredApp(std::string_view key);

    // Transcripts
    void exportMarkdown();
    void copyTranscript();
    void revealTranscriptFile(std::int64_t id);
    void showTranscriptFolder();
    void showDataFolder(); ///< selected in its parent folder
    void chooseTranscriptFolder();

    // Questions about the meeting shown
    const ChatState* currentChat() const; ///< null before the first question
    bool canAsk(std::string_view text) const;
    bool ask(std::string_view question); ///< returns whether it was sent to an engine
    void cancelAsk();

    // The assistant
    void setEngine(ChatEngine engine);
    void setLocalProgramsAllowed(bool allowed);
    void refreshPrograms();
    void checkEngine();
    /// Commands and settings that register the transcript server with AI programs, ready to be pasted.
    std::string claudeCodeCommand() const;
    std::string codexCommand() const;
    std::string geminiCommand() const;
    std::string mcpJSONConfig() const;

    // Updates and support
    void checkForUpdates(bool manual);
    DiagnosticsInfo diagnostics() const;
    void openThirdPartyNotices();
    void openLink(std::string address); ///< only https, http and mailto

private:
    struct Impl; ///< one source file for each kind of work
    std::unique_ptr<Impl> impl_;
};

} // namespace lavena
