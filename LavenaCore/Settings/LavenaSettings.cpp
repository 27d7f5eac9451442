#include "LavenaCore/Settings/LavenaSettings.h"

#include "LavenaCore/Calls/ActiveHours.h"
#include "LavenaCore/Records/JsonConversion.h"
#include "LavenaCore/Transcripts/TranscriptFiles.h"
#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>

namespace lavena {

namespace {

using platform::text::Space;

constexpr double weekSeconds = 7 * 24 * 3600;

bool contains(const std::vector<std::string>& values, std::string_view value) {
    return std::find(values.begin(), values.end(), value) != values.end();
}

/// Reads the fields of the settings from a JSON object. Those whose key is missing keep their default.
class Reader {
public:
    explicit Reader(const platform::Json& json) : record_(json) {}

    template<class T>
    void operator()(const char* key, T& field) const {
        field = record_.valueOr(key, std::move(field));
    }
    void operator()(const char* key, std::optional<std::string>& field) const {
        field = record_.optional<std::string>(key);
    }
    void operator()(const char* key, std::optional<platform::Date>& field) const {
        if (auto seconds = record_.optional<double>(key)) field = dateFromJsonSeconds(*seconds);
    }
    void operator()(const char* key, std::vector<DiscoveredApp>& field) const {
        if (!isPresent(key)) return;
        for (const platform::JsonRecord& app : record_.records(key))
            field.push_back({app.required<std::string>("bundleID"), app.required<std::string>("name")});
    }
    void operator()(const char* key, std::map<std::string, std::string>& field) const {
        if (!isPresent(key)) return;
        const auto json = record_.required<platform::Json>(key);
        const platform::JsonRecord texts(json, key);
        for (const auto& [name, _] : *json.object()) field[name] = texts.required<std::string>(name);
    }

private:
    bool isPresent(const char* key) const { return record_.optional<platform::Json>(key).has_value(); }

    platform::JsonRecord record_;
};

/// Writes each field as a member of a JSON object. Fields without a value are left out.
class Writer {
public:
    platform::Json json = platform::Json::object({});

    template<class T>
    void operator()(const char* key, const T& field) {
        json.set(key, field);
    }
    void operator()(const char* key, const std::optional<std::string>& field) {
        if (field) json.set(key, *field);
    }
    void operator()(const char* key, const std::optional<platform::Date>& field) {
        if (field) json.set(key, jsonSeconds(*field));
    }
    void operator()(const char* key, const std::vector<DiscoveredApp>& field) {
        platform::Json::Array apps;
        for (const DiscoveredApp& app : field)
            apps.push_back(platform::Json::object({{"bundleID", app.bundleID}, {"name", app.name}}));
        json.set(key, std::move(apps));
    }
    void operator()(const char* key, const std::map<std::string, std::string>& field) {
        json.set(key, platform::Json::Object(field.begin(), field.end()));
    }
};

/// Calls `visit` for every field, with the field's key in the file.
template<class Settings, class Visitor>
void forEachField(Settings& settings, Visitor& visit) {
    visit("speechModel", settings.speechModel);
    visit("language", settings.language);
    visit("vocabulary", settings.vocabulary);
    visit("echoSuppression", settings.echoSuppression);
    visit("identifySpeakers", settings.identifySpeakers);
    visit("claudeEffort", settings.claudeEffort);
    visit("showUsage", settings.showUsage);
    visit("autoRecord", settings.autoRecord);
    visit("autoApps", settings.autoApps);
    visit("discoveredApps", settings.discoveredApps);
    visit("autoNewApps", settings.autoNewApps);
    visit("hiddenApps", settings.hiddenApps);
    visit("limitHours", settings.limitHours);
    visit("activeFrom", settings.activeFrom);
    visit("activeTo", settings.activeTo);
    visit("chatEngine", settings.chatEngine);
    visit("cliModels", settings.cliModels);
    visit("saveTranscriptFiles", settings.saveTranscriptFiles);
    visit("transcriptFolder", settings.transcriptFolder);
    visit("consentReminder", settings.consentReminder);
    visit("recordingIndicator", settings.recordingIndicator);
    visit("menuBarIcon", settings.menuBarIcon);
    visit("onboardingDone", settings.onboardingDone);
    visit("allowLocalPrograms", settings.allowLocalPrograms);
    visit("checkUpdatesAutomatically", settings.checkUpdatesAutomatically);
    visit("lastUpdateCheck", settings.lastUpdateCheck);
}

} // namespace

LavenaSettings LavenaSettings::fromJson(const platform::Json& json) {
    LavenaSettings settings;
    const Reader reader(json);
    forEachField(settings, reader);
    return settings;
}

platform::Json LavenaSettings::toJson() const {
    Writer writer;
    forEachField(*this, writer);
    return std::move(writer.json);
}

std::optional<std::string> LavenaSettings::whisperLanguage() const {
    if (!contains(whisperLanguages(), language)) return std::nullopt;
    return language;
}

std::optional<std::string> LavenaSettings::vocabularyPrompt() const {
    using platform::text::replacing;
    const std::string list = replacing(replacing(vocabulary, ";", ","), "\n", ",");
    std::vector<std::string_view> terms;
    for (const std::string_view piece : platform::text::split(list, ","))
        if (const auto term = platform::text::trimmed(piece, Space::blanks); !term.empty())
            terms.push_back(term);
    if (terms.empty()) return std::nullopt;
    return platform::text::joined(terms, ", ");
}

ChatEngine LavenaSettings::engine() const {
    return allowLocalPrograms ? chatEngineWithRawValue(chatEngine).value_or(ChatEngine::api)
                              : ChatEngine::api;
}

std::vector<ChatEngine> LavenaSettings::availableEngines() const {
    if (!allowLocalPrograms) return {ChatEngine::api};
    return {allChatEngines.begin(), allChatEngines.end()};
}

std::string LavenaSettings::effectiveIndicator() const {
    // An icon that can take another shape during a recording needs no extra mark, such as a dot.
    if (shapeIcons().contains(menuBarIcon)) return recordingIndicator == "tint" ? "tint" : "shape";
    return contains(indicators(), recordingIndicator) ? recordingIndicator : "tint";
}

void LavenaSettings::selectMenuBarIcon(std::string_view icon) {
    const bool hadShapeIcon = shapeIcons().contains(menuBarIcon);
    menuBarIcon = icon;
    if (shapeIcons().contains(icon)) {
        if (!hadShapeIcon) recordingIndicator = "shape";
    } else if (recordingIndicator == "shape") {
        recordingIndicator = "tint";
    }
}

platform::Path LavenaSettings::transcriptFolderURL() const {
    const auto folder =
        platform::text::trimmed(transcriptFolder ? std::string_view(*transcriptFolder) : "", Space::blanks);
    if (folder.empty()) return TranscriptFiles::defaultFolder();
    return platform::files::expandingTilde(folder);
}

bool LavenaSettings::autoRecordAllowed(platform::Date at) const {
    return autoRecord && (!limitHours || ActiveHours{activeFrom, activeTo}.contains(at));
}

bool LavenaSettings::updateCheckDue(platform::Date now) const {
    if (!checkUpdatesAutomatically) return false;
    // If the last check is in the future, the clock was wrong at that time.
    return !lastUpdateCheck || now - *lastUpdateCheck >= weekSeconds || *lastUpdateCheck > now;
}

std::string LavenaSettings::suggestedLanguage(const std::vector<std::string>& preferredLanguages) {
    for (const std::string& identifier : preferredLanguages) {
        // Take the first part of an identifier such as "pt-BR", even of a malformed one such as "-pt".
        const std::size_t begin = std::min(identifier.find_first_not_of("-_"), identifier.size());
        std::string code = platform::text::lowercased(
            identifier.substr(begin, identifier.find_first_of("-_", begin) - begin));
        if (code == "nb") code = "no"; // both mean Norwegian, but the recogniser only knows "no"
        if (contains(whisperLanguages(), code)) return code;
    }
    return "auto";
}

const std::vector<std::string>& LavenaSettings::whisperLanguages() {
    static const std::vector<std::string> codes{
        "af", "am", "ar", "as", "az", "ba", "be", "bg", "bn",  "bo", "br", "bs", "ca", "cs", "cy",
        "da", "de", "el", "en", "es", "et", "eu", "fa", "fi",  "fo", "fr", "gl", "gu", "ha", "haw",
        "he", "hi", "hr", "ht", "hu", "hy", "id", "is", "it",  "ja", "jw", "ka", "kk", "km", "kn",
        "ko", "la", "lb", "ln", "lo", "lt", "lv", "mg", "mi",  "mk", "ml", "mn", "mr", "ms", "mt",
        "my", "ne", "nl", "nn", "no", "oc", "pa", "pl", "ps",  "pt", "ro", "ru", "sa", "sd", "si",
        "sk", "sl", "sn", "so", "sq", "sr", "su", "sv", "sw",  "ta", "te", "tg", "th", "tk", "tl",
        "tr", "tt", "uk", "ur", "uz", "vi", "yi", "yo", "yue", "zh"};
    return codes;
}

const std::vector<std::string>& LavenaSettings::languages() {
    static const std::vector<std::string> codes = [] {
        std::vector<std::string> all{"auto"};
        all.insert(all.end(), whisperLanguages().begin(), whisperLanguages().end());
        return all;
    }();
    return codes;
}

const std::vector<std::string>& LavenaSettings::efforts() {
    static const std::vector<std::string> claudeEfforts{"low", "medium", "high"};
    return claudeEfforts;
}

const std::vector<std::string>& LavenaSettings::menuBarIcons() {
    static const std::vector<std::string> icons{"wave", "note", "bubble", "noteGrey", "line",
                                                "dots", "ring", "moon",   "diamond",  "plus"};
    return icons;
}

// These icons can change their shape during a recording. All others change their colour, or get a mark.
const std::set<std::string, std::less<>>& LavenaSettings::shapeIcons() {
    static const std::set<std::string, std::less<>> icons{"note", "noteGrey", "line",    "dots",
                                                          "ring", "moon",     "diamond", "plus"};
    return icons;
}

// How a recording shows in an icon of `shapeIcons`: by its shape or its colour
const std::vector<std::string>& LavenaSettings::shapeIndicators() {
    static const std::vector<std::string> indicators{"shape", "tint"};
    return indicators;
}

// How a recording shows in an icon that isn't in `shapeIcons`
const std::vector<std::string>& LavenaSettings::indicators() {
    static const std::vector<std::string> indicators{"tint", "triangle", "dot"};
    return indicators;
}

} // namespace lavena
