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

/// The user's settings. Each field is stored in "settings.json" under its own name. Unknown texts and numbers
/// are kept as they are. Some of the functions below turn them into valid choices.
struct LavenaSettings {
    std::string speechModel{SpeechModelOption::defaultId};
    std::string language = "pl";         ///< "auto" or one of `whisperLanguages`
    std::string vocabulary;              ///< names and terms, separated by commas, semicolons or line feeds
    bool echoSuppression = true;         ///< whether to remove the others' words from the microphone's side
    bool identifySpeakers = true;        ///< whether to tell the other people apart by their voices
    std::string claudeEffort = "medium"; ///< one of `efforts`
    bool showUsage = false;              ///< whether the chat shows how many tokens were used
    bool autoRecord = false;             ///< whether calls are transcribed automatically
    std::vector<std::string> autoApps = CallApp::defaultEnabledIds(); ///< apps whose calls are transcribed
    std::vector<DiscoveredApp> discoveredApps; ///< programs that were seen using the microphone
    bool autoNewApps = false;                  ///< whether new `discoveredApps` are added to `autoApps`
    std::vector<std::string> hiddenApps;       ///< app keys that the user has removed from `discoveredApps`
    bool limitHours = false; ///< whether `autoRecord` only applies between the next two times
    std::int64_t activeFrom = 480, activeTo = 1080; ///< in minutes after midnight: 8:00 and 18:00
    std::string chatEngine = "api";                 ///< name of a ChatEngine
    std::map<std::string, std::string> cliModels;   ///< models of the local AI programs, by engine
    bool saveTranscriptFiles = true;
    std::optional<std::string> transcriptFolder; ///< if empty, the default folder
    bool consentReminder = true;             ///< whether to ask about the others' consent at a manual start
    std::string recordingIndicator = "tint"; ///< how the icon shows that a transcription is running
    std::string menuBarIcon = "wave";        ///< one of `menuBarIcons`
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
    ChatEngine engine() const;                           ///< the engine in use
    std::vector<ChatEngine> availableEngines() const;
    std::string effectiveIndicator() const;        ///< the indicator that is drawn; suits the icon
    void selectMenuBarIcon(std::string_view icon); ///< a switch to or from `shapeIcons` resets the indicator
    platform::Path transcriptFolderURL() const;
    bool autoRecordAllowed(platform::Date at) const;
    bool updateCheckDue(platform::Date now) const;
    /// Returns the first of the user's languages that the recogniser knows, otherwise "auto".
    static std::string suggestedLanguage(const std::vector<std::string>& preferredLanguages);

    static const std::vector<std::string>& whisperLanguages();
    static const std::vector<std::string>& languages(); ///< "auto", then `whisperLanguages`
    static const std::vector<std::string>& efforts();
    static const std::vector<std::string>& menuBarIcons();
    static const std::set<std::string, std::less<>>& shapeIcons(); ///< these change shape while recording
    static const std::vector<std::string>& indicators();           ///< the indicators for other icons
    static const std::vector<std::string>& shapeIndicators();      ///< the indicators for `shapeIcons`
};

} // namespace lavena
