#include "Lavena/Model/AppServices.h"

#include "Lavena/Model/DesktopEntry.h"
#include "Lavena/Model/LoginItem.h"
#include "Lavena/Texts/L.h"
#include "LavenaAudio/AudioActivityMonitor.h"
#include "LavenaAudio/AudioCaptureError.h"
#include "LavenaAudio/MicrophoneCapture.h"
#include "LavenaAudio/SystemAudioCapture.h"
#include "LavenaCore/Assistant/CLILocator.h"
#include "LavenaCore/Storage/LavenaPaths.h"
#include "Platform/Desktop/Autostart.h"
#include "Platform/Desktop/Keyring.h"
#include "Platform/Desktop/Notifications.h"
#include "Platform/Desktop/Opener.h"
#include "Platform/Desktop/StayingAwake.h"
#include "Platform/System/Folders.h"

namespace lavena {

namespace {

/// Finds out whether the microphone can be used. Linux has no function for that, so this tries to record.
PermissionState tryMicrophone() {
    MicrophoneCapture microphone;
    try {
        microphone.start();
    } catch (const AudioCaptureError& error) {
        if (error.kind == AudioCaptureError::Case::microphoneDenied) return PermissionState::denied;
    } catch (const platform::Error&) {
        // Any other problem is reported when a recording starts.
    }
    return PermissionState::granted;
}

} // namespace

std::shared_ptr<platform::Autostart> makeAutostart() {
    return std::make_shared<platform::AutostartEntry>(platform::folders::executable(),
                                                      std::string(desktopEntry),
                                                      std::vector{std::string(LoginItem::argument)});
}

AppServices::AppServices(platform::MainLoop& mainLoop)
    : loop(mainLoop),
      databasePath(std::filesystem::absolute(LavenaPaths::databasePath())),
      resources(platform::folders::executable().parent_path().parent_path() / "share/lavena"),
      transcriptServer(platform::folders::executable().parent_path() / "lavena-mcp"),
      keyring(std::make_shared<platform::SessionKeyring>()),
      autostart(makeAutostart()),
      notifications(std::make_shared<platform::SessionNotifications>("Lavena", std::string(desktopEntry))),
      opener(std::make_shared<platform::SessionOpener>()),
      installedCallApps(AudioActivityMonitor::installedApplications),
      stayAwake([] { return platform::stayAwake(std::string(desktopEntry), L::recording()); }),
      audioActivity(AudioActivityMonitor::snapshot),
      audioSources([]() -> std::vector<std::shared_ptr<AudioSource>> {
          return {std::make_shared<MicrophoneCapture>(), std::make_shared<SystemAudioCapture>()};
      }),
      requestMicrophone(tryMicrophone),
      findProgram([](ChatEngine engine) {
          const std::string_view fileName = *executable(engine);
          return CLILocator::find(fileName, CLILocator::shellPath());
      }) {}

} // namespace lavena
