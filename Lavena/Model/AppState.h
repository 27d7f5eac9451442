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

/// Everything that the application's windows, menu and icon show. Plain values that only AppModel changes.
namespace lavena {

/// In the order in which the setup offers them; `count` stays last.
enum class SetupPane { general, recording, assistant, files, count };

/// The selected row of the sidebar: a meeting or the setup.
struct SidebarItem {
    std::optional<std::int64_t> meeting;

    static SidebarItem setup() { return {}; }
    bool isSetup() const { return !meeting; }
    bool operator==(const SidebarItem&) const = default;
};

/// The chosen speech model.
struct ModelStatus {
    enum class Case { missing, downloading, downloaded, loading, ready, failed };
    Case kind = Case::missing;
    double fraction = 0; ///< of the download, 0 to 1
    std::string message; ///< why it failed

    bool operator==(const ModelStatus&) const = default;
};

/// Only one meeting is recorded at a time. If recognition is slower than speech, the transcription of earlier
/// ones may still be running.
struct RecordingState {
    enum class Case { idle, starting, recording };
    Case kind = Case::idle;
    std::int64_t meeting = 0;         ///< while recording
    std::set<std::int64_t> finishing; ///< meetings that are over and still being transcribed
    bool isAppQuitting = false;       ///< the application is about to quit: no recording can start

    bool isRecording() const { return kind == Case::recording; }
    bool mayStart() const { return kind == Case::idle && !isAppQuitting; }
    /// No meeting is being recorded or transcribed.
    bool isIdle() const { return kind == Case::idle && finishing.empty(); }
    /// Whether this meeting is being recorded or transcribed.
    bool isProcessing(std::int64_t id) const {
        return (isRecording() && meeting == id) || finishing.contains(id);
    }
    bool operator==(const RecordingState&) const = default;
};

/// The message strip of the main window.
struct Banner {
    enum class Kind { error, info };
    std::string id; ///< new for every message, even a repeated one
    Kind kind = Kind::error;
    std::string message;

    bool operator==(const Banner&) const = default;
};

enum class PermissionState { granted, denied, notDetermined };

/// Why a recording can't start now, in the order in which the reasons are checked.
enum class StartBlocker {
    permissions,
    modelMissing,
    modelNotPrepared, ///< it is downloaded, but nothing is loading it
    modelPreparing,
    modelFailed,
};

struct UpdateState {
    enum class Case { idle, checking, upToDate, available, needsNewerMacOS, failed };
    Case kind = Case::idle;
    UpdateInfo info; ///< of `available` and `needsNewerMacOS`

    bool operator==(const UpdateState&) const = default;
};

/// The test of the chosen local AI program.
struct EngineCheck {
    enum class Case { idle, running, ok, failed };
    Case kind = Case::idle;
    std::string text; ///< the start of its answer, or what went wrong

    bool operator==(const EngineCheck&) const = default;
};

enum class LoginItemState { enabled, disabled, needsApproval };

/// An application whose calls can be recorded automatically.
struct CallAppChoice {
    std::string key; ///< as in `LavenaSettings::autoApps`
    std::string name;
    bool isBrowser = false;
    bool isDiscovered = false; ///< seen using the microphone; only such a row can be hidden

    bool operator==(const CallAppChoice&) const = default;
};

struct ChatItem {
    enum class Role { user, assistant, notice };
    std::string id; ///< stays the same while the text grows
    Role role = Role::user;
    std::string text;
    bool isFinal = true; ///< false while the answer is still arriving

    bool operator==(const ChatItem&) const = default;
};

/// The questions about one meeting and their answers. Kept until the program ends.
struct ChatState {
    explicit ChatState(std::int64_t meetingId) : session(meetingId) {}

    ChatSession session;
    std::vector<ChatItem> items;      ///< oldest first
    std::optional<std::string> usage; ///< tokens used by the API's last answer
    bool isAsking = false;
    std::int64_t version = 0; ///< grows with every change
};

struct AppState {
    std::optional<SidebarItem> selection = SidebarItem::setup();
    SetupPane setupPane = SetupPane::general;

    std::vector<Meeting> meetings;                                ///< newest first, 500 at most
    std::unordered_map<std::int64_t, std::int64_t> segmentCounts; ///< by meeting; absent until counted

    std::optional<Meeting> meeting;             ///< the one shown
    std::vector<Segment> segments;              ///< its utterances by start, then by id
    MeetingSpeakers speakers;                   ///< of the meeting shown
    std::set<std::int64_t> identifyingSpeakers; ///< meetings whose last speaker pass still runs

    RecordingState recording;
    std::map<std::int64_t, std::int64_t> backlog; ///< utterances that wait for recognition, by meeting
    std::int64_t echoSuppressed = 0;              ///< microphone utterances of the recording dropped as echo
    std::optional<std::string> activeCallApp;     ///< key of the application now in a call
    std::optional<std::string> autoRecordingApp;  ///< key of the one whose call started the recording
    std::string unsavedReason; ///< why utterances can't be saved yet; empty if none are waiting

    std::optional<Banner> banner;
    LavenaSettings settings;
    ModelStatus modelStatus;
    PermissionState microphone = PermissionState::notDetermined;
    PermissionState screenRecording = PermissionState::notDetermined; ///< the other programs' sound
    bool hasAPIKey = false;
    LoginItemState loginItem = LoginItemState::disabled;
    UpdateState updateState;
    bool showOnboarding = false;

    std::map<std::int64_t, ChatState> chats; ///< by meeting
    /// Paths of the local AI programs found, by engine; nothing until the first search has ended.
    std::optional<std::map<std::string, std::string>> cliPaths;
    EngineCheck engineCheck;

    /// Whether the application can quit without losing a word.
    bool isAllSaved() const { return recording.isIdle() && unsavedReason.empty(); }
};

} // namespace lavena
