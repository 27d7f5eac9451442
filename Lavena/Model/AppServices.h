#pragma once

#include "LavenaCore/Calls/AudioClientActivity.h"
#include "LavenaCore/Support/UpdateChecker.h"
#include "Platform/System/Path.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace platform {
class MainLoop;
}

namespace lavena {

class AudioSource;
class DiarizationEngine;
class WhisperTranscriber;

/// What AppModel reaches beyond its files: the real things unless a test puts others in their place.
struct AppServices {
    explicit AppServices(platform::MainLoop& loop);

    platform::MainLoop& loop;
    platform::Path databasePath; ///< settings and models lie beside it

    std::shared_ptr<WhisperTranscriber> transcriber; ///< null: one by the user's settings
    std::shared_ptr<DiarizationEngine> diarization;
    /// Who uses sound now. May take half a minute: called in a task.
    std::function<std::vector<AudioClientActivity>()> audioActivity;
    /// New sources for one recording: the microphone, then the other programs.
    std::function<std::vector<std::shared_ptr<AudioSource>>()> audioSources;
    HTTPTransport updateTransport; ///< empty: the program's own client

    /// What only a window can do. Each returns at once; the receiver is called on the main loop, and not at
    /// all when the user changes his mind.
    using PathReceiver = std::function<void(platform::Path)>;
    std::function<void(std::string proposedName, PathReceiver)> askForFile = [](auto&&...) {};
    std::function<void(platform::Path start, PathReceiver)> askForFolder = [](auto&&...) {};
    std::function<void(std::string)> copyText = [](auto&&) {};
    std::function<void()> quit = [] {}; ///< as if the user had asked for it
};

} // namespace lavena
