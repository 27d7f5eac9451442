#pragma once

#include "LavenaCore/Assistant/ChatEngine.h"
#include "LavenaCore/Calls/CallApp.h"
#include "LavenaCore/Calls/DiscoveredApp.h"
#include "LavenaCore/Settings/SpeechModelOption.h"
#include "Platform/System/Date.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace platform {
class Json;
}

namespace lavena {

/// The user's settings. Each field is stored in "settings.json" under its own name. A field keeps any value
/// of the right type that the file has, even if it's no valid choice. Functions such as engine() return a
/// valid one.
struct LavenaSettings {
    std::string speechModel{SpeechModelOption::defaultId};
    std::string language = "pl";         ///< "auto" or one of `whisperLanguages`
    std::string vocabulary;              ///< names and terms, separated by commas, semicolons or line feeds
    bool echoSuppression = true;         ///< whether to remove what the microphone hears of the other people
    bool identifySpeakers = true;        ///< whether to tell the other people apart by their voices
    std::string claudeEffort = "medium"; ///< how thoroughly Claude works on an answer; one of `efforts`
    bool showUsage = false;              ///< whether the chat shows how many tokens were used
    bool autoRecord = false;             ///< whether calls are transcribed automatically
    std::vector<std::string> autoApps = CallApp::defaultEnabledIds(); ///< apps whose calls are transcribed
    std::vector<DiscoveredApp> discoveredApps; ///< programs that were seen using the microphone
    bool autoNewApps = false;                  ///< whether new `discoveredApps` are added to `autoApps`
    std::vector<std::string> hiddenApps;       ///< ids that the user has removed from `discoveredApps`
    bool limitHours = false; ///< whether `autoRecord` only applies from `activeFrom` to `activeTo`
    std::int64_t activeFrom = 480, activeTo = 1080; ///< in minutes after midnight: 8:00 and 18:00
    std::string chatEngine = "api";                 ///< name of a ChatEngine
    std::map<std::string, std::string> cliModels;   ///< models of the local AI programs, by engine
    bool saveTranscriptFiles = true;
    std::optional<std::string> transcriptFolder; ///< if empty, the default folder
    bool consentReminder = true;             ///< whether a manual start reminds the user to ask for consent
    std::string recordingIndicator = "tint"; ///< how the tray icon shows that a transcription is running
    std::string menuBarIcon = "wave";        ///< the tray icon; one of `menuBarIcons`
    bool onboardingDone = false;             ///< whether the user has been through the first steps
    bool allowLocalPrograms = false;         ///< whether `chatEngine` may be a program on this computer
    bool checkUpdatesAutomatically = false;
    std::optional<platform::Date> lastUpdateCheck;

    bool operator==(const LavenaSettings&) const = default;

    /// Returns the settings in a JSON object. Missing keys and nulls get their defaults. Throws
    /// platform::JsonError if any value has the wrong type.
    static LavenaSettings fromJson(const platform::Json& json);
    platform::Json toJson() const;

    std::optional<std::string> whisperLanguage() const;  ///< empty if the recogniser detects the language
    std::optional<std::string> vocabularyPrompt() const; ///< the terms of `vocabulary`, separated by commas
    ChatEngine engine() const; ///< the service or program that answers questions about a meeting
    std::vector<ChatEngine> availableEngines() const;
    /// Returns how the tray icon shows a recording: `recordingIndicator` if the icon has this choice,
    /// otherwise "shape" or "tint".
    std::string effectiveIndicator() const;
    /// Changes the icon, and also `recordingIndicator` if the new icon shows recordings in another way.
    void selectMenuBarIcon(std::string_view icon);
    /// Returns the folder for transcript files. Despite the name, this is a path, not a URL.
    platform::Path transcriptFolderURL() const;
    bool autoRecordAllowed(platform::Date at) const; ///< whether a call may start a recording at that time
    bool updateCheckDue(platform::Date now) const;   ///< whether it is time for an automatic update check
    /// Returns the first of the user's languages that the recogniser knows, otherwise "auto".
    static std::string suggestedLanguage(const std::vector<std::string>& preferredLanguages);

    static const std::vector<std::string>& whisperLanguages();
    static const std::vector<std::string>& languages();    ///< "auto", then `whisperLanguages`
    static const std::vector<std::string>& efforts();      ///< the values of `claudeEffort`
    static const std::vector<std::string>& menuBarIcons(); ///< the values of `menuBarIcon`
    /// Returns the icons that can take another shape during a recording.
    static const std::set<std::string, std::less<>>& shapeIcons();
    /// Returns the possible values of `recordingIndicator` for an icon of shapeIcons().
    static const std::vector<std::string>& shapeIndicators();
    /// Returns the possible values of `recordingIndicator` for any other icon.
    static const std::vector<std::string>& indicators();
};

} // namespace lavena
