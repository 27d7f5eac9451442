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

/// The entry by which the desktop starts this program at login.
std::shared_ptr<platform::Autostart> makeAutostart();

/// What AppModel uses beyond its own files: the real services unless a test replaces them. The functions are
/// called in tasks and may block, except those of the last group.
struct AppServices {
    explicit AppServices(platform::MainLoop& loop);

    platform::MainLoop& loop;
    platform::Path databasePath;     ///< settings and models are beside it
    platform::Path resources;        ///< files shipped with the program: notices, perhaps models
    platform::Path transcriptServer; ///< lavena-mcp
    /// Whether no other instance is running. A meeting that another one records looks like one left open by a
    /// crash.
    bool isOnlyInstance = true;

    // The desktop
    std::shared_ptr<platform::Keyring> keyring;
    std::shared_ptr<platform::Autostart> autostart;
    std::shared_ptr<platform::Notifications> notifications;
    std::shared_ptr<platform::Opener> opener;
    std::function<std::set<std::string>()> installedApplications; ///< identifiers of call applications
    /// Keeps the computer from falling asleep on its own for as long as the result is held.
    std::function<std::shared_ptr<void>()> stayAwake;

    // Sound
    std::shared_ptr<WhisperTranscriber> transcriber;                 ///< null: one with the user's settings
    std::shared_ptr<DiarizationEngine> diarization;                  ///< null: AppModel creates its own
    std::function<std::vector<AudioClientActivity>()> audioActivity; ///< who uses sound now
    /// New sources for one recording: the microphone, then the other programs.
    std::function<std::vector<std::shared_ptr<AudioSource>>()> audioSources;
    /// The permissions at the start, and how to request them. This desktop never asks the user: the
    /// microphone counts as denied once it refuses a recording, and as granted once a request succeeds.
    PermissionState microphone = PermissionState::granted;
    PermissionState screenRecording = PermissionState::granted;
    std::function<PermissionState()> requestMicrophone;
    std::function<PermissionState()> requestScreenRecording = [] { return PermissionState::granted; };

    // The assistant
    ClaudeClient claude; ///< client of the Messages API, without the user's settings
    std::function<std::optional<platform::Path>(ChatEngine)> findProgram; ///< finds a local AI program
    HTTPTransport updateTransport;                                        ///< empty: the program's own client

    /// What only a window can do. Each returns at once; the receiver is called on the main loop, or never if
    /// the user cancels. The folders in which the dialogs start exist and respond.
    using PathReceiver = std::function<void(platform::Path)>;
    std::function<void(platform::Path proposed, PathReceiver)> askForFile = [](auto&&...) {};
    std::function<void(platform::Path start, PathReceiver)> askForFolder = [](auto&&...) {};
    std::function<void(std::string)> copyText = [](auto&&) {};
    std::function<void()> relaunch = [] {}; ///< quits the program as if the user did, and restarts it
};

} // namespace lavena
