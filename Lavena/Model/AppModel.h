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

/// The application without its windows: it notices calls, records them, has them recognised, keeps the
/// meetings, their files and speakers, and answers questions. One for the life of the process.
///
/// Everything here belongs to the main loop's thread and returns at once; what takes long runs in tasks, and
/// its result arrives as a change of the state. Nothing throws but the constructor.
class AppModel {
public:
    /// Opens the database, closes the meetings that a crash left open, and starts its regular work. Throws
    /// StoreError or platform::FileError when the database can't be used.
    explicit AppModel(AppServices services);
    /// Cancels what still runs; nothing reaches the main loop afterwards.
    ~AppModel();
    AppModel(const AppModel&) = delete;
    AppModel& operator=(const AppModel&) = delete;

    const AppState& state() const;
    /// Until removed. An observer may remove itself, or others, while it is called.
    void addObserver(AppObserver& observer);
    void removeObserver(AppObserver& observer);

    /// Whether tasks still run whose results will change the state. Tests wait for their end.
    bool isBusy() const;

    const platform::Path& databasePath() const;
    bool isFirstRun() const; ///< there was no settings file

    // What the user looks at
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
    /// Stores the key, or removes it when it is blank. The keyring may ask the user first; `done` then hears
    /// whether it holds what it should.
    void setAPIKey(std::string key, std::function<void(bool)> done = {});
    void prepareModel(); ///< downloads and loads the chosen speech model as far as needed

    // Settings
    void update(const std::function<void(LavenaSettings&)>& change);
    void finishOnboarding(bool autoRecord, std::string language, bool checkUpdates);
    void hideOnboarding(); ///< until the next start
    bool assistantReady() const;

    // Meetings
    /// The one that is being recorded, else the latest that is still being written down.
    std::optional<Meeting> recordingMeeting() const;
    /// Now, by the clock of the recording: its start and the seconds since, as for its utterances, whatever
    /// date the computer has. It stands still while that sleeps.
    platform::Date meetingTime() const;
    void renameMeeting(std::int64_t id, std::string_view title);
    void deleteMeeting(std::int64_t id); ///< not the one that is being recorded
    /// Tells of the meeting's transcript file, if there is one. It outlives the meeting: it is the user's
    /// own. Where his folder doesn't answer, none is told of after a second.
    void findTranscriptFile(std::int64_t id, std::function<void(const std::optional<platform::Path>&)> then);

    // Recording
    enum class StopReason { manual, callEnded };
    void startMeeting(std::optional<std::string> autoApp = {});
    void stopMeeting(StopReason reason);
    /// While the application is about to end no recording begins, neither by hand nor with a call.
    void setEnding(bool isEnding);
    /// A call that goes on counts as one that begins, as at the application's start.
    void noticeCallAnew();
    void notifyOfConsent(); ///< reminds the user, beside his work, to tell the others

    // Applications in which calls take place
    std::vector<CallAppChoice> callAppChoices() const; ///< changes with the settings
    std::string callAppName(std::string_view key) const;
    void hideDiscoveredApp(std::string_view key);

    // Transcripts
    void exportMarkdown();
    void copyTranscript();
    void revealTranscriptFile(std::int64_t id);
    void showTranscriptFolder();
    void showDataFolder(); ///< marked in the folder that holds it
    void chooseTranscriptFolder();

    // Questions about the meeting shown
    const ChatState* currentChat() const; ///< null before the first question
    bool canAsk(std::string_view text) const;
    bool ask(std::string_view question); ///< whether it went to an engine
    void cancelAsk();

    // Who answers
    void setEngine(ChatEngine engine);
    void setLocalProgramsAllowed(bool allowed);
    void refreshPrograms();
    void checkEngine();
    /// What registers the transcript server with AI programs, ready for a shell or a settings file.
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
    struct Jobs; ///< one file for each kind of work
    std::unique_ptr<Jobs> jobs_;
};

} // namespace lavena
