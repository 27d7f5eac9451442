#include "Platform/Text/Languages.h"

#include "Tests/Support/Environment.h"

#include <gmock/gmock.h>

using namespace platform;
using testing::ElementsAre;

namespace {

TEST(LanguagesTests, ReadsTheUsersLanguages) {
    struct Row {
        const char *language, *lcAll, *lcMessages, *lang; // the variables LANGUAGE, LC_ALL and so on
        std::vector<std::string> expected;
    };
    for (const Row& row :
         {Row{"", "", "", "", {"en"}}, Row{"", "", "", "pl_PL.UTF-8", {"pl-PL"}},
          Row{"", "", "de_DE@euro", "pl_PL.UTF-8", {"de-DE"}}, Row{"", "C.UTF-8", "de_DE", "pl_PL", {"en"}},
          Row{"pl:en_GB::pl", "", "", "pl_PL.UTF-8", {"pl", "en-GB", "pl-PL"}},
          Row{"pl", "C", "", "pl_PL.UTF-8", {"en"}}, Row{"pl", "", "", "", {"pl"}}}) {
        test::ScopedEnvironment language("LANGUAGE", row.language), lcAll("LC_ALL", row.lcAll),
            lcMessages("LC_MESSAGES", row.lcMessages), lang("LANG", row.lang);
        EXPECT_EQ(languages::preferred(), row.expected) << row.language << row.lcAll << row.lang;
    }
    languages::setPreferredForTesting({{"ja"}});
    EXPECT_THAT(languages::preferred(), ElementsAre("ja"));
    languages::setPreferredForTesting({});
    EXPECT_NE(languages::preferred(), std::vector<std::string>{"ja"});
}

TEST(LanguagesTests, NamesLanguages) {
    struct Row {
        const char *code, *displayLanguage, *name;
    };
    for (const Row& row : {Row{"de", "pl", "niemiecki"}, Row{"pl", "en", "Polish"},
                           Row{"pl-PL", "en-US", "Polish"}, Row{"yue", "en", "Cantonese"},
                           Row{"jw", "en", "Javanese"}, Row{"xx", "pl", "xx"}, Row{"", "en", ""}})
        EXPECT_EQ(languages::name(row.code, row.displayLanguage), row.name) << row.code;
}

TEST(LanguagesTests, FormatsDatesForEachLanguage) {
    const Date date = calendar::fromUtc({2025, 3, 14, 22, 5, 59.9});
    for (const auto& [zone, language, expected] : {std::tuple{"UTC", "pl-PL", "14 mar 2025, 22:05"},
                                                   {"Europe/Warsaw", "pl-PL", "14 mar 2025, 23:05"},
                                                   {"Europe/Warsaw", "en-US", "Mar 14, 2025, 11:05\u202FPM"},
                                                   {"Asia/Tokyo", "en-US", "Mar 15, 2025, 7:05\u202FAM"}}) {
        const test::ScopedTimeZone here(zone);
        EXPECT_EQ(languages::dateAndTime(date, language), expected) << zone;
    }
}

TEST(LanguagesTests, SortsInDictionaryOrder) {
    EXPECT_LT(languages::compare("łąka", "mak", "pl"), 0);
    EXPECT_GT(languages::compare("łąka", "luty", "pl"), 0);
    EXPECT_LT(languages::compare("Anna", "bob", "en"), 0);
    EXPECT_LT(languages::compare("plik 9", "plik 10", "pl", /*numeric=*/true), 0);
    EXPECT_GT(languages::compare("plik 9", "plik 10", "pl"), 0);
    EXPECT_EQ(languages::compare("caf\u00E9", "cafe\u0301", "en"), 0);
}

} // namespace
