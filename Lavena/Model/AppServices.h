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

/// How the desktop opens this program at login.
std::shared_ptr<platform::Autostart> ownAutostart();

/// What AppModel reaches beyond its own files: the real things unless a test puts others in their place.
/// Functions are called in tasks, and may block, but for those of the last group.
struct AppServices {
    explicit AppServices(platform::MainLoop& loop);

    platform::MainLoop& loop;
    platform::Path databasePath;     ///< settings and models lie beside it
    platform::Path resources;        ///< the folder of what came with the program: notices, perhaps models
    platform::Path transcriptServer; ///< lavena-mcp
    /// Whether no other copy of the application is at work. The meeting that one records looks like one that
    /// a crash left open.
    bool isOnlyCopy = true;

    // The desktop
    std::shared_ptr<platform::Keyring> keyring;
    std::shared_ptr<platform::Autostart> autostart;
    std::shared_ptr<platform::Notifications> notifications;
    std::shared_ptr<platform::Opener> opener;
    std::function<std::set<std::string>()> installedApplications; ///< identifiers of call applications
    /// As long as somebody holds the result, the computer doesn't fall asleep by itself.
    std::function<std::shared_ptr<void>()> stayAwake;

    // Sound
    std::shared_ptr<WhisperTranscriber> transcriber;                 ///< null: one by the user's settings
    std::shared_ptr<DiarizationEngine> diarization;                  ///< null: one of the model's own
    std::function<std::vector<AudioClientActivity>()> audioActivity; ///< who uses sound now
    /// New sources for one recording: the microphone, then the other programs.
    std::function<std::vector<std::shared_ptr<AudioSource>>()> audioSources;
    /// What the user allows at the start, and how he is asked. This desktop asks nobody: the microphone is
    /// denied when it refuses a recording, and granted again when a request gets through.
    PermissionState microphone = PermissionState::granted;
    PermissionState screenRecording = PermissionState::granted;
    std::function<PermissionState()> requestMicrophone;
    std::function<PermissionState()> requestScreenRecording = [] { return PermissionState::granted; };

    // Who answers
    ClaudeClient claude; ///< how the Messages API is asked, but for the user's settings
    std::function<std::optional<platform::Path>(ChatEngine)> findProgram; ///< of a local AI program
    HTTPTransport updateTransport;                                        ///< empty: the program's own client

    /// What only a window can do. Each returns at once; the receiver is called on the main loop, and not at
    /// all when the user changes his mind. The folders where the questions begin are there, and answer.
    using PathReceiver = std::function<void(platform::Path)>;
    std::function<void(platform::Path proposed, PathReceiver)> askForFile = [](auto&&...) {};
    std::function<void(platform::Path start, PathReceiver)> askForFolder = [](auto&&...) {};
    std::function<void(std::string)> copyText = [](auto&&) {};
    std::function<void()> relaunch = [] {}; ///< ends the program as the user does, and starts it again
};

} // namespace lavena
