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

/// Every setting of the user, as "settings.json" holds them under the same names. Any text and number is
/// kept; the functions below say what one outside the tables means.
struct LavenaSettings {
    std::string speechModel{SpeechModelOption::defaultId};
    std::string language = "pl"; ///< "auto" or one of `whisperLanguages`
    std::string vocabulary;      ///< names and terms, separated by commas, semicolons or line feeds
    bool echoSuppression = true;
    bool identifySpeakers = true;
    std::string claudeEffort = "medium";
    bool showUsage = false;
    bool autoRecord = false;
    std::vector<std::string> autoApps = CallApp::defaultEnabledIds(); ///< app keys whose calls are recorded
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

    /// Missing keys and nulls take their defaults. Throws platform::JsonError when any value has the wrong
    /// type.
    static LavenaSettings fromJson(const platform::Json& json);
    platform::Json toJson() const;

    std::optional<std::string> whisperLanguage() const; ///< nothing: the recogniser finds out
    std::optional<std::string> vocabularyPrompt() const;
    ChatEngine engine() const; ///< the one in use
    std::vector<ChatEngine> availableEngines() const;
    std::string effectiveIndicator() const; ///< the one drawn
    void selectMenuBarIcon(std::string_view icon);
    platform::Path transcriptFolderURL() const;
    bool autoRecordAllowed(platform::Date at) const;
    bool updateCheckDue(platform::Date now) const;
    /// The first of the user's languages that the recogniser knows, else "auto".
    static std::string suggestedLanguage(const std::vector<std::string>& preferredLanguages);

    static const std::vector<std::string>& whisperLanguages();
    static const std::vector<std::string>& languages(); ///< "auto" and these
    static const std::vector<std::string>& efforts();
    static const std::vector<std::string>& menuBarIcons();
    static const std::set<std::string, std::less<>>& shapeIcons(); ///< show a recording by their shape
    static const std::vector<std::string>& indicators();
    static const std::vector<std::string>& shapeIndicators();
};

} // namespace lavena
