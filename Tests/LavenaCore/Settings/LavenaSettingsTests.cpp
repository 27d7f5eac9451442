#include "LavenaCore/Settings/LavenaSettings.h"

#include "Platform/Json/Json.h"
#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

using namespace lavena;
using platform::Date;
using platform::Json;

namespace {

const test::ScopedTimeZone warsaw("Europe/Warsaw");

TEST(LavenaSettingsTests, UsesDefaultsForMissingValues) {
    LavenaSettings expected;
    EXPECT_EQ(LavenaSettings::fromJson(
                  Json::parse(R"({"unknown":1,"language":null,"cliModels":null,"activeFrom":480.0})")),
              expected);
    expected.language = "en";
    expected.discoveredApps = {{"a.b", "B"}};
    expected.cliModels = {{"codex", "x"}};
    expected.lastUpdateCheck = Date{978307200}; // the start of 2001, from which the file counts
    EXPECT_EQ(LavenaSettings::fromJson(
                  Json::parse(R"({"language":"en","discoveredApps":[{"bundleID":"a.b","name":"B"}],
                                                       "cliModels":{"codex":"x"},"lastUpdateCheck":0})")),
              expected);
    EXPECT_THAT(expected.autoApps, testing::Contains("zoom"));
    EXPECT_THAT(expected.autoApps, testing::Not(testing::Contains("browser")))
        << "any page that uses the microphone would count as a call";
}

TEST(LavenaSettingsTests, RejectsWrongTypes) {
    for (const char* text :
         {"[]", R"({"autoRecord":1})", R"({"activeFrom":"480"})", R"({"activeFrom":480.5})",
          R"({"autoApps":["a",null]})", R"({"discoveredApps":[{"bundleID":"a"}]})",
          R"({"discoveredApps":[{"bundleID":"a","name":null}]})", R"({"discoveredApps":{}})",
          R"({"cliModels":[]})", R"({"cliModels":{"codex":1}})", R"({"transcriptFolder":1})"})
        EXPECT_THROW(LavenaSettings::fromJson(Json::parse(text)), platform::JsonError) << text;
}

TEST(LavenaSettingsTests, BuildsThePromptFromTheVocabulary) {
    LavenaSettings settings;
    EXPECT_EQ(settings.vocabularyPrompt(), std::nullopt);
    settings.vocabulary = " Acme ,\tSmith;; \n Lee";
    EXPECT_EQ(settings.vocabularyPrompt(), "Acme, Smith, Lee");
    settings.vocabulary = " ,;\t;\n";
    EXPECT_EQ(settings.vocabularyPrompt(), std::nullopt);
}

TEST(LavenaSettingsTests, UsesLocalProgramsOnlyWhenAllowed) {
    LavenaSettings settings;
    settings.chatEngine = "codex";
    EXPECT_EQ(settings.engine(), ChatEngine::api);
    EXPECT_THAT(settings.availableEngines(), testing::ElementsAre(ChatEngine::api));
    settings.allowLocalPrograms = true;
    EXPECT_EQ(settings.engine(), ChatEngine::codex);
    EXPECT_EQ(settings.availableEngines().size(), 4u);
    settings.chatEngine = "Codex";
    EXPECT_EQ(settings.engine(), ChatEngine::api);
}

TEST(LavenaSettingsTests, ChoosesAnIndicatorThatFitsTheIcon) {
    for (const auto& [icon, indicator, drawn] :
         std::initializer_list<std::array<const char*, 3>>{{"wave", "shape", "tint"},
                                                           {"wave", "dot", "dot"},
                                                           {"ring", "dot", "shape"},
                                                           {"ring", "tint", "tint"}}) {
        LavenaSettings settings;
        settings.menuBarIcon = icon;
        settings.recordingIndicator = indicator;
        EXPECT_EQ(settings.effectiveIndicator(), drawn) << icon << " " << indicator;
    }
    // "ring" and "dots" can take another shape during a recording, but "bubble" can't.
    LavenaSettings settings;
    settings.recordingIndicator = "dot";
    settings.selectMenuBarIcon("ring");
    EXPECT_EQ(settings.recordingIndicator, "shape");
    settings.selectMenuBarIcon("bubble");
    EXPECT_EQ(settings.recordingIndicator, "tint");
    settings.selectMenuBarIcon("dots");
    settings.recordingIndicator = "tint";
    settings.selectMenuBarIcon("ring");
    EXPECT_EQ(settings.recordingIndicator, "tint") << "the user's choice also suits the new icon";
}

TEST(LavenaSettingsTests, FindsTheTranscriptFolder) {
    const test::ScopedEnvironment home("HOME", "/home/ania"), configuration("XDG_CONFIG_HOME", "/nowhere");
    LavenaSettings settings;
    EXPECT_EQ(settings.transcriptFolderURL(), "/home/ania/Documents/Lavena");
    settings.transcriptFolder = " \t";
    EXPECT_EQ(settings.transcriptFolderURL(), "/home/ania/Documents/Lavena");
    settings.transcriptFolder = " ~/Notes ";
    EXPECT_EQ(settings.transcriptFolderURL(), "/home/ania/Notes");
}

TEST(LavenaSettingsTests, AllowsRecordingOnlyDuringActiveHours) {
    struct Hours {
        int from, to;
    };
    const auto allowed = [](Hours active, int hour, int minute) {
        LavenaSettings settings;
        settings.autoRecord = settings.limitHours = true;
        settings.activeFrom = active.from * 60;
        settings.activeTo = active.to * 60;
        return settings.autoRecordAllowed(platform::calendar::fromLocal({2025, 7, 14, hour, minute, 59}));
    };
    const Hours day{8, 18}, night{22, 6}, always{10, 10};
    EXPECT_FALSE(allowed(day, 7, 59));
    EXPECT_TRUE(allowed(day, 8, 0));
    EXPECT_FALSE(allowed(day, 18, 0));
    EXPECT_TRUE(allowed(night, 23, 59));
    EXPECT_TRUE(allowed(night, 5, 59));
    EXPECT_FALSE(allowed(night, 6, 0));
    EXPECT_TRUE(allowed(always, 3, 0));
    EXPECT_FALSE(LavenaSettings().autoRecordAllowed({}));
}

TEST(LavenaSettingsTests, ChecksForUpdatesOnceAWeek) {
    LavenaSettings settings;
    EXPECT_FALSE(settings.updateCheckDue({0}));
    settings.checkUpdatesAutomatically = true;
    EXPECT_TRUE(settings.updateCheckDue({0}));
    settings.lastUpdateCheck = Date{1000};
    constexpr double week = 7 * 24 * 3600;
    EXPECT_FALSE(settings.updateCheckDue({1000 + week - 1}));
    EXPECT_TRUE(settings.updateCheckDue({1000 + week}));
    EXPECT_TRUE(settings.updateCheckDue({999})) << "the clock was set back";
}

TEST(LavenaSettingsTests, SuggestsALanguageTheRecogniserKnows) {
    const std::pair<std::vector<std::string>, std::string> cases[] = {{{"nb-NO"}, "no"},
                                                                      {{"zh-Hans-CN"}, "zh"},
                                                                      {{"fil-PH", "DE_de"}, "de"},
                                                                      {{"-", ""}, "auto"},
                                                                      {{}, "auto"}};
    for (const auto& [preferred, language] : cases)
        EXPECT_EQ(LavenaSettings::suggestedLanguage(preferred), language);
    EXPECT_EQ(LavenaSettings::languages().size(), 101u);
}

} // namespace
