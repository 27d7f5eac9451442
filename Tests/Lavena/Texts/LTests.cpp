#include "Lavena/Texts/L.h"

#include "LavenaCore/Settings/LavenaSettings.h"
#include "Platform/Text/Languages.h"
#include "Tests/Support/Environment.h"
#include "Tests/Support/PolishLocale.h"

#include <gmock/gmock.h>

namespace lavena {

namespace {

using Pair = std::pair<std::string, std::string>; // Polish, English

template<class Function>
Pair inPolishAndEnglish(Function text) {
    Pair result;
    {
        const test::ScopedLanguage polish("pl_PL.UTF-8");
        result.first = text();
    }
    const test::ScopedLanguage english("en_GB.UTF-8");
    result.second = text();
    return result;
}

TEST(L, TheFirstOfTheUsersLanguagesDecides) {
    using Tags = std::vector<std::string>;
    for (const auto& [tags, isPolish] : {std::pair{Tags{}, true},
                                         {Tags{"pl"}, true},
                                         {Tags{"pl-Latn-PL", "en"}, true},
                                         {Tags{"en-PL", "pl"}, false},
                                         {Tags{"de-DE", "pl"}, false}}) {
        platform::languages::setPreferredForTesting(tags);
        EXPECT_EQ(L::stopping(), isPolish ? "Kończenie transkrypcji…" : "Finishing transcription…");
    }
    platform::languages::setPreferredForTesting({});
}

/// The texts are the same on a desktop that uses commas and spaces in numbers.
TEST(L, FillsValuesIntoTexts) {
    const test::PolishLocale commas;
    const test::ScopedTimeZone zone("Europe/Warsaw");
    const platform::Date date = platform::calendar::fromUtc({2025, 11, 25, 13, 3, 5});

    const auto duration = [](double seconds) {
        return inPolishAndEnglish([=] { return L::duration(seconds); });
    };
    EXPECT_EQ(duration(29), Pair("0 min", "0 min"));
    EXPECT_EQ(duration(30), Pair("1 min", "1 min"));
    EXPECT_EQ(duration(59 * 60 + 29), Pair("59 min", "59 min"));
    EXPECT_EQ(duration(59 * 60 + 30), Pair("1 godz. 0 min", "1 h 0 min"));
    EXPECT_EQ(duration(1234 * 3600 + 60), Pair("1234 godz. 1 min", "1234 h 1 min"));

    const auto count = [](std::int64_t n) { return inPolishAndEnglish([=] { return L::segmentsCount(n); }); };
    EXPECT_EQ(count(1), Pair("1 wypowiedź", "1 utterance"));
    EXPECT_EQ(count(0), Pair("0 wypowiedzi", "0 utterances"));
    EXPECT_EQ(count(12345), Pair("12345 wypowiedzi", "12345 utterances"));

    EXPECT_EQ(inPolishAndEnglish([] { return L::modelDownloading(0.999); }),
              Pair("Pobieranie: 99%", "Downloading: 99%"));
    EXPECT_EQ(inPolishAndEnglish([] { return L::modelDownloading(1); }),
              Pair("Pobieranie: 100%", "Downloading: 100%"));
    EXPECT_EQ(inPolishAndEnglish([&] { return L::callTitle("Zoom {}", date); }),
              Pair("Rozmowa Zoom {} 2025-11-25 14:03", "Call Zoom {} 2025-11-25 14:03"));
    EXPECT_EQ(inPolishAndEnglish([&] { return L::shortDate(date); }),
              Pair("25 lis 2025, 14:03", "Nov 25, 2025, 2:03\u202FPM"));
    EXPECT_EQ(inPolishAndEnglish([] { return L::usage(12345, 0, 67); }),
              Pair("Tokeny: wejście 12345 · z pamięci podręcznej 0 · wyjście 67",
                   "Tokens: input 12345 · cached 0 · output 67"));
    EXPECT_THAT(L::updatesAutoHelp(), testing::HasSubstr("lavena.example"));
}

TEST(L, NamesTheValuesOfSettings) {
    using Indicator = MenuBarIcon::Indicator;
    const test::ScopedLanguage english("en_GB.UTF-8");
    EXPECT_EQ(L::effortName("high"), "Thorough");
    EXPECT_EQ(L::effortName(""), "Standard");
    EXPECT_EQ(L::menuBarIconName("plus"), "Plus");
    EXPECT_EQ(L::menuBarIconName("?"), "Wave");
    EXPECT_EQ(L::modelName("small"), "Small · ~220 MB · fastest, less accurate");
    EXPECT_EQ(L::modelName("tiny"), "tiny") << "a model that Lavena doesn't offer";
    EXPECT_EQ(L::quickAction("suggestReply"), "Suggest a reply");
    EXPECT_EQ(L::indicatorName(Indicator::tint, "bubble"), "Colour");
    // Some icons always get another shape during a recording.
    EXPECT_EQ(L::indicatorName(Indicator::tint, "note"), "Shape and colour");
    EXPECT_THAT(MenuBarIcon::choices("moon"), testing::ElementsAre(Indicator::shape, Indicator::tint));
    EXPECT_THAT(MenuBarIcon::choices("wave"),
                testing::ElementsAre(Indicator::tint, Indicator::triangle, Indicator::dot));
}

TEST(L, SortsLanguagesByTheirNames) {
    const struct {
        const char *usersLanguage, *javanese;
        const char* last; ///< the code of the language whose name comes last: "włoski" or "Yoruba"
    } cases[] = {{"pl_PL.UTF-8", "jawajski", "it"}, {"en_GB.UTF-8", "Javanese", "yo"}};
    for (const auto& each : cases) {
        const test::ScopedLanguage language(each.usersLanguage);
        const auto codes = L::sortedLanguages();
        EXPECT_EQ(codes.size(), LavenaSettings::whisperLanguages().size() + 1);
        EXPECT_EQ(codes.front(), "auto");
        EXPECT_EQ(codes.back(), each.last);
        EXPECT_EQ(L::languageName("jw"), each.javanese) << "by the speech model's code, an outdated one";
        EXPECT_EQ(L::languageName("xx"), "xx");
    }
}

} // namespace

} // namespace lavena
