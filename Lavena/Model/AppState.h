#pragma once

#include "LavenaCore/Assistant/ChatSession.h"
#include "LavenaCore/Records/Meeting.h"
#include "LavenaCore/Records/Segment.h"
#include "LavenaCore/Settings/LavenaSettings.h"
#include "LavenaCore/Speakers/MeetingSpeakers.h"
#include "LavenaCore/Support/UpdateChecker.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

/// What the application's windows, menu and icon show. Plain values that only AppModel changes.
namespace lavena {

/// The panes of the setup page, in the order in which it shows them. `count` isn't a pane but the number of
/// panes, so it stays last.
enum class SetupPane { general, recording, assistant, files, count };

/// The selected row of the sidebar: a meeting or the setup page.
struct SidebarItem {
    std::optional<std::int64_t> meeting; ///< id of the meeting; empty for the setup page

    static SidebarItem setup() { return {}; }
    bool isSetup() const { return !meeting; }
    bool operator==(const SidebarItem&) const = default;
};

/// The state of the chosen speech model.
struct ModelStatus {
    enum class Case { missing, downloading, downloaded, loading, ready, failed };
    Case kind = Case::missing;
    double fraction = 0; ///< how much has been downloaded, from 0 to 1
    std::string message; ///< why downloading or loading failed

    bool operator==(const ModelStatus&) const = default;
};

/// Which meetings are being recorded and transcribed. Only one is recorded at a time, but if recognition is
/// slower than speech, earlier ones may still be transcribed.
struct RecordingState {
    enum class Case { idle, starting, recording };
    Case kind = Case::idle;
    std::int64_t meeting = 0;         ///< id of the meeting being recorded
    std::set<std::int64_t> finishing; ///< ids of meetings that are over but still being transcribed
    bool isAppQuitting = false;       ///< true while the application quits; no recording can start then

    bool isRecording() const { return kind == Case::recording; }
    bool mayStart() const { return kind == Case::idle && !isAppQuitting; }
    /// Returns whether no meeting is being recorded or transcribed.
    bool isIdle() const { return kind == Case::idle && finishing.empty(); }
    /// Returns whether this meeting is being recorded or transcribed.
    bool isProcessing(std::int64_t id) const {
        return (isRecording() && meeting == id) || finishing.contains(id);
    }
    bool operator==(const RecordingState&) const = default;
};

/// A message shown in the main window.
struct Banner {
    enum class Kind { error, info };
    std::string id; ///< different for every message, even if the text is repeated
    Kind kind = Kind::error;
    std::string message;

    bool operator==(const Banner&) const = default;
};

/// Whether Lavena may record the sound of a source. `notDetermined` means that nobody has asked yet.
enum class PermissionState { granted, denied, notDetermined };

/// Why a recording can't start now, in the order in which the reasons are checked.
enum class StartBlocker {
    permissions,
    modelMissing,
    modelNotPrepared, ///< the model is downloaded, but nothing is loading it
    modelPreparing,
    modelFailed,
};

/// The result of looking for a new version. `needsNewerMacOS` never occurs on Linux.
struct UpdateState {
    enum class Case { idle, checking, upToDate, available, needsNewerMacOS, failed };
    Case kind = Case::idle;
    UpdateInfo info; ///< the new version, if there is one

    bool operator==(const UpdateState&) const = default;
};

/// The result of testing the chosen local AI program.
struct EngineCheck {
    enum class Case { idle, running, ok, failed };
    Case kind = Case::idle;
    std::string text; ///< the start of the program's answer, or what went wrong

    bool operator==(const EngineCheck&) const = default;
};

/// Whether Lavena starts at login. `needsApproval` never occurs, because Linux desktops need no approval.
enum class LoginItemState { enabled, disabled, needsApproval };

/// An application whose calls can be recorded automatically.
struct CallAppChoice {
    std::string key; ///< as in `LavenaSettings::autoApps`
    std::string name;
    bool isBrowser = false;
    bool isDiscovered = false; ///< an unknown program that used the microphone; only these can be hidden

    bool operator==(const CallAppChoice&) const = default;
};

/// A question, an answer, or the reason why there is no answer.
struct ChatItem {
    enum class Role { user, assistant, notice };
    std::string id; ///< stays the same while the text grows
    Role role = Role::user;
    std::string text;
    bool isFinal = true; ///< false while the answer is still arriving

    bool operator==(const ChatItem&) const = default;
};

/// The questions about one meeting and their answers. Kept only in memory.
struct ChatState {
    explicit ChatState(std::int64_t meetingId) : session(meetingId) {}

    ChatSession session;
    std::vector<ChatItem> items;      ///< oldest first
    std::optional<std::string> usage; ///< tokens used by the last answer, if it came from the API
    bool isAsking = false;
    std::int64_t version = 0; ///< grows with every change
};

struct AppState {
    std::optional<SidebarItem> selection = SidebarItem::setup();
    SetupPane setupPane = SetupPane::general;

    std::vector<Meeting> meetings; ///< newest first, 500 at most
    /// How many utterances each meeting has, by meeting id. A meeting is absent until they are counted.
    std::unordered_map<std::int64_t, std::int64_t> segmentCounts;

    std::optional<Meeting> meeting; ///< the meeting shown
    std::vector<Segment> segments;  ///< its utterances, sorted by start, then by id
    MeetingSpeakers speakers;       ///< speakers of the meeting shown
    /// Ids of the meetings that have ended, but whose speakers are still being identified.
    std::set<std::int64_t> identifyingSpeakers;

    RecordingState recording;
    /// Number of utterances that aren't recognised yet, by meeting. Includes the one being recognised now.
    std::map<std::int64_t, std::int64_t> backlog;
    std::int64_t echoSuppressed = 0;             ///< utterances of the recording dropped as echoes
    std::optional<std::string> activeCallApp;    ///< key of the application now in a call
    std::optional<std::string> autoRecordingApp; ///< key of the application whose call started the recording
    std::string unsavedReason; ///< why utterances can't be saved yet; empty if none are waiting

    std::optional<Banner> banner;
    LavenaSettings settings;
    ModelStatus modelStatus;
    PermissionState microphone = PermissionState::notDetermined;
    PermissionState screenRecording = PermissionState::notDetermined; ///< for the sound of other programs
    bool hasAPIKey = false;
    LoginItemState loginItem = LoginItemState::disabled;
    UpdateState updateState;
    bool showOnboarding = false; ///< whether the window asks the questions of the first run

    std::map<std::int64_t, ChatState> chats; ///< by meeting
    /// Paths of the AI programs on this computer, by the name of their ChatEngine. Unset until the first
    /// search has ended.
    std::optional<std::map<std::string, std::string>> cliPaths;
    EngineCheck engineCheck;

    /// Returns whether everything that was said is stored, so that quitting needs no question.
    bool isAllSaved() const { return recording.isIdle() && unsavedReason.empty(); }
};

} // namespace lavena
