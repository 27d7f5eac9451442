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

/// The application without its windows. Detects calls, records and transcribes them, manages the meetings
/// with their files and speakers, and answers questions about them. There is one instance per process.
///
/// Use it on the main loop's thread only. Functions return at once, because long work runs in the background.
/// Its results appear in `state()`, and observers are told. Only the constructor throws.
class AppModel {
public:
    /// Opens the database, ends the meetings that a crash left open, and starts its regular work. Throws
    /// StoreError or platform::FileError if the database can't be used.
    explicit AppModel(AppServices services);
    /// Returns at once. In the background, what was said so far is still transcribed, and everything is
    /// saved. Other work is cancelled, and observers hear of nothing more.
    ~AppModel();
    AppModel(const AppModel&) = delete;
    AppModel& operator=(const AppModel&) = delete;

    const AppState& state() const;
    /// Reports changes to the observer until it is removed. The observer may remove itself or others when it
    /// is called.
    void addObserver(AppObserver& observer);
    void removeObserver(AppObserver& observer);

    /// Returns whether background work is still running that may change the state. Tests wait for its end.
    bool isBusy() const;

    const platform::Path& databasePath() const;
    bool isFirstRun() const; ///< whether there was no settings file at the start

    // What is on screen
    /// Selects a row of the sidebar, or none. If the row is a meeting, also loads and shows it.
    void setSelection(std::optional<SidebarItem> item);
    void setSetupPane(SetupPane pane);
    void dismissBanner();
    void showError(std::string message);

    // Readiness
    void refreshReadiness(); ///< looks again for the speech model, the API key and call applications
    bool permissionsGranted() const;
    bool needsSetup() const; ///< whether a permission or a working speech model is missing
    std::optional<StartBlocker> startBlocker() const; ///< what a new recording still lacks; empty if nothing
    void requestMicrophone();
    /// Asks for "screen recording", the permission to record the sound of other programs.
    void requestScreenRecording();
    void grantNextPermission(); ///< asks for the first permission that is missing
    void relaunch();            ///< quits and starts again, or shows an error if that isn't possible
    void setLaunchAtLogin(bool on);
    /// Stores the key, or removes the stored one if `key` is blank. The keyring may ask the user to unlock it
    /// first. `done` receives whether it worked.
    void setAPIKey(std::string key, std::function<void(bool)> done = {});
    void prepareModel(); ///< makes sure that the speech model is downloaded and loaded

    // Settings
    void update(const std::function<void(LavenaSettings&)>& change); ///< changes the settings and saves them
    void finishOnboarding(bool autoRecord, std::string language, bool checkUpdates);
    void hideOnboarding();       ///< hides the questions of the first run until the next start
    bool assistantReady() const; ///< whether the assistant has the API key or the program that it needs

    // Meetings
    /// Returns the meeting being recorded, otherwise the latest that is still being transcribed, if any.
    std::optional<Meeting> recordingMeeting() const;
    /// Returns the current time. During a recording, that is its start plus the seconds since then. So it
    /// doesn't jump when somebody sets the computer's clock, and it stands still while the computer sleeps.
    platform::Date steadyNow() const;
    void renameMeeting(std::int64_t id, std::string_view title);
    void deleteMeeting(std::int64_t id); ///< does nothing while it is being recorded or transcribed
    /// Calls `then` with the meeting's transcript file, or with nothing if there is none or its folder
    /// doesn't answer within a second. The file belongs to the user and stays when the meeting is deleted.
    void findTranscriptFile(std::int64_t id, std::function<void(const std::optional<platform::Path>&)> then);

    // Recording
    enum class StopReason { manual, callEnded };
    /// Starts a recording. `autoApp` is the key of the application in which a call has begun, such as "zoom".
    /// It is empty if the user starts the recording by hand.
    void startMeeting(std::optional<std::string> autoApp = {});
    void stopMeeting(StopReason reason);
    /// Tells the model whether the application is quitting. While it is, no recording can start, neither by
    /// hand nor with a call.
    void setQuitting(bool isAppQuitting);
    /// Lets the call in progress start a recording again. Normally, a call starts only one.
    void rearmAutomaticStart();
    /// Shows a notification that reminds the user to tell the other people that they are recorded.
    void notifyAboutConsent();

    // Call applications
    std::vector<CallAppChoice> callAppChoices() const; ///< changes are reported as Change::settings
    std::string callAppName(std::string_view key) const;
    void hideDiscoveredApp(std::string_view key); ///< never offers this application again

    // Transcripts
    void exportMarkdown(); ///< asks for a file name, and saves the shown meeting's transcript under it
    void copyTranscript(); ///< copies the shown meeting's transcript to the clipboard
    void revealTranscriptFile(std::int64_t id); ///< shows the meeting's transcript file in the file manager
    void showTranscriptFolder();
    void showDataFolder(); ///< shows the database's folder in the file manager
    void chooseTranscriptFolder();

    // Questions about the meeting shown
    const ChatState* currentChat() const;     ///< null if nothing has been asked yet
    bool canAsk(std::string_view text) const; ///< whether this text can be sent as a question now
    bool ask(std::string_view question);      ///< returns whether the question was sent
    void cancelAsk();

    // The assistant
    void setEngine(ChatEngine engine);          ///< chooses the service or AI program that answers questions
    void setLocalProgramsAllowed(bool allowed); ///< whether AI programs on this computer may answer questions
    void refreshPrograms();                     ///< looks again for AI programs on this computer
    void checkEngine();                         ///< tests whether the chosen AI program answers
    /// Each of these four returns text that the user pastes into a terminal or a settings file, to give an AI
    /// program access to the transcripts.
    std::string claudeCodeCommand() const;
    std::string codexCommand() const;
    std::string geminiCommand() const;
    std::string mcpJSONConfig() const;

    // Updates and support
    void checkForUpdates(bool manual); ///< shows failures only if `manual`, because the user has asked for it
    DiagnosticsInfo diagnostics() const;
    void openThirdPartyNotices();
    void openLink(std::string address); ///< accepts only web and mail addresses

private:
    struct Impl; ///< defined in AppModelImpl.h; has one source file for each kind of work
    std::unique_ptr<Impl> impl_;
};

} // namespace lavena
