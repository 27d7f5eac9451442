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

/// The user's settings, stored in "settings.json" under the same names. Any text or number is kept, even if
/// unknown; the functions below interpret it.
struct LavenaSettings {
    std::string speechModel{SpeechModelOption::defaultId};
    std::string language = "pl"; ///< "auto" or one of `whisperLanguages`
    std::string vocabulary;      ///< names and terms, separated by commas, semicolons or line feeds
    bool echoSuppression = true;
    bool identifySpeakers = true;
    std::string claudeEffort = "medium";
    bool showUsage = false;
    bool autoRecord = false;
    std::vector<std::string> autoApps = CallApp::defaultEnabledIds(); ///< apps whose calls are transcribed
    std::vector<DiscoveredApp> discoveredApps;
    bool autoNewApps = false;
    std::vector<std::string> hiddenApps;
    bool limitHours = false;
    std::int64_t activeFrom = 480, activeTo = 1080; ///< minutes after midnight
    std::string chatEngine = "api";
    std::map<std::string, std::string> cliModels; ///< model names by engine
    bool saveTranscriptFiles = true;
    std::optional<std::string> transcriptFolder;
    bool consentReminder = true;
    std::string recordingIndicator = "tint";
    std::string menuBarIcon = "wave";
    bool onboardingDone = false;
    bool allowLocalPrograms = false;
    bool checkUpdatesAutomatically = false;
    std::optional<platform::Date> lastUpdateCheck;

    bool operator==(const LavenaSettings&) const = default;

    /// Missing keys and nulls get their defaults. Throws platform::JsonError if any value has the wrong type.
    static LavenaSettings fromJson(const platform::Json& json);
    platform::Json toJson() const;

    std::optional<std::string> whisperLanguage() const; ///< empty: the recogniser detects it
    std::optional<std::string> vocabularyPrompt() const;
    ChatEngine engine() const; ///< the one in use
    std::vector<ChatEngine> availableEngines() const;
    std::string effectiveIndicator() const; ///< the one drawn
    void selectMenuBarIcon(std::string_view icon);
    platform::Path transcriptFolderURL() const;
    bool autoRecordAllowed(platform::Date at) const;
    bool updateCheckDue(platform::Date now) const;
    /// Returns the first of the user's languages that the recogniser knows, otherwise "auto".
    static std::string suggestedLanguage(const std::vector<std::string>& preferredLanguages);

    static const std::vector<std::string>& whisperLanguages();
    static const std::vector<std::string>& languages(); ///< "auto", then `whisperLanguages`
    static const std::vector<std::string>& efforts();
    static const std::vector<std::string>& menuBarIcons();
    static const std::set<std::string, std::less<>>& shapeIcons(); ///< change shape during a recording
    static const std::vector<std::string>& indicators();
    static const std::vector<std::string>& shapeIndicators();
};

} // namespace lavena
