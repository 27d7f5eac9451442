#pragma once

#include "Lavena/Model/AppState.h"
#include "LavenaCore/Assistant/ClaudeClient.h"
#include "LavenaCore/Calls/AudioClientActivity.h"
#include "LavenaCore/Support/UpdateChecker.h"
#include "Platform/System/Path.h"

#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace platform {
class Autostart;
class Keyring;
class MainLoop;
class Notifications;
class Opener;
} // namespace platform

namespace lavena {

class AudioSource;
class DiarizationEngine;
class WhisperTranscriber;

/// Returns the entry by which the desktop starts this program at login.
std::shared_ptr<platform::Autostart> makeAutostart();

/// Everything that AppModel needs from outside: the desktop, sound, AI programs and dialogs. The constructor
/// fills in the real services, except for the last group, and tests replace them.
///
/// Tasks call these functions, so they may block. Only those of the last group are called on the main loop.
struct AppServices {
    explicit AppServices(platform::MainLoop& loop);

    platform::MainLoop& loop;
    platform::Path databasePath;     ///< settings and models are in the same folder
    platform::Path resources;        ///< files shipped with the program: notices, perhaps models
    platform::Path transcriptServer; ///< path of the program lavena-mcp
    /// Whether no other instance is running. Only then may AppModel end meetings that seem left open by a
    /// crash: another instance might be recording them.
    bool isOnlyInstance = true;

    // The desktop
    std::shared_ptr<platform::Keyring> keyring;
    std::shared_ptr<platform::Autostart> autostart;
    std::shared_ptr<platform::Notifications> notifications;
    std::shared_ptr<platform::Opener> opener;
    std::function<std::set<std::string>()> installedCallApps; ///< returns their identifiers
    /// Keeps the computer from falling asleep on its own until the returned pointer is released.
    std::function<std::shared_ptr<void>()> stayAwake;

    // Sound
    std::shared_ptr<WhisperTranscriber> transcriber;                 ///< if null, AppModel creates one
    std::shared_ptr<DiarizationEngine> diarization;                  ///< if null, AppModel creates one
    std::function<std::vector<AudioClientActivity>()> audioActivity; ///< the programs that use sound now
    /// Returns new sources for one recording: first the microphone, then the sound of the other programs.
    std::function<std::vector<std::shared_ptr<AudioSource>>()> audioSources;
    /// The permissions when the application starts. Despite its name, `screenRecording` is the one to record
    /// the sound of other programs. Linux has no dialog in which the user grants permissions. So the
    /// microphone counts as granted until the system refuses a recording. `requestMicrophone` then tries
    /// again.
    PermissionState microphone = PermissionState::granted;
    PermissionState screenRecording = PermissionState::granted;
    std::function<PermissionState()> requestMicrophone;
    std::function<PermissionState()> requestScreenRecording = [] { return PermissionState::granted; };

    // The assistant
    ClaudeClient claude; ///< client of the Messages API; each question copies it and adds the user's settings
    std::function<std::optional<platform::Path>(ChatEngine)> findProgram; ///< finds a local AI program
    HTTPTransport updateTransport; ///< for update checks; if empty, Lavena's usual HTTP client is used

    /// These functions need a window. They return at once. When the user has chosen a file or folder, the
    /// receiver gets it on the main loop; if they cancel, it is never called. AppModel passes only folders
    /// that exist, on disks that respond.
    using PathReceiver = std::function<void(platform::Path)>;
    std::function<void(platform::Path proposed, PathReceiver)> askForFile = [](auto&&...) {};
    std::function<void(platform::Path start, PathReceiver)> askForFolder = [](auto&&...) {};
    std::function<void(std::string)> copyText = [](auto&&) {};
    std::function<void()> relaunch = [] {}; ///< quits the program as if the user did, and restarts it
};

} // namespace lavena
