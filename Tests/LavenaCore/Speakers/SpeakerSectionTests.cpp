#include "LavenaCore/Speakers/SpeakerSection.h"

#include <gmock/gmock.h>

using namespace lavena;
using testing::ElementsAre;
using testing::Pair;

namespace {

TEST(SpeakerSectionTests, WritesALineForEachSpeakersName) {
    // At most 80 characters of what a speaker says first are shown.
    const std::string first79 = "Ś" + std::string(78, 'x'), eighty = first79 + "x";
    EXPECT_EQ(
        SpeakerSection::markdown({{.speaker = 1, .pieces = 1, .seconds = 0.3, .first = eighty},
                                  {.speaker = 2, .pieces = 12, .seconds = 185, .first = "Dzień dobry"},
                                  {.speaker = 3, .pieces = 2, .seconds = 59.6, .first = eighty + "x"}},
                                 {{2, "Anna"}}, Language::polish),
        "## Rozmówcy\n\n"
        "Wpisz imię po znaku =, zapisz plik. To samo imię przy dwóch numerach łączy ich w jedną osobę.\n\n"
        "- Rozmówca 1 =\n"
        "  wypowiedzi: 1 · ok. 1 s · pierwsza: „" +
            eighty +
            "”\n\n"
            "- Rozmówca 2 = Anna\n"
            "  wypowiedzi: 12 · ok. 3 min · pierwsza: „Dzień dobry”\n\n"
            "- Rozmówca 3 =\n"
            "  wypowiedzi: 2 · ok. 60 s · pierwsza: „" +
            first79 + "…”\n");
    EXPECT_EQ(SpeakerSection::markdown({{1, 1, 90, "Hi"}}, {}, Language::english),
              "## Speakers\n\n"
              "Type a name after =, then save the file. The same name on two numbers merges them into one "
              "person.\n\n"
              "- Speaker 1 =\n"
              "  utterances: 1 · about 2 min · first: \"Hi\"\n");
}

TEST(SpeakerSectionTests, ReadsNamesHoweverTheyAreTyped) {
    const std::string sixty(60, 'n');                                 // the longest name
    EXPECT_THAT(SpeakerSection::names("# T\n- Rozmówca 9 = above\r\n" // not in the section
                                      " \t##  ROZMOWCY\r\n"           // its heading, without accents
                                      "hint = 1\n"
                                      "- **Speaker 12** = „Anna”\n"
                                      "- ROZMÓWCA 2 =\n"
                                      "Rozmówca 4 = A = B\n"
                                      "Rozmówca 1234 = X\n"  // no such number
                                      "see Rozmówca 5 = X\n" // a sentence
                                      "* speaker 6=`" +
                                      sixty +
                                      "too long`\u2028" // followed by a line separator
                                      "+\tRozmówca  7 = old\n"
                                      "+\tRozmówca  7 = _O'Neil_\n" // the last entry counts
                                      "### x\n"                     // ends the section
                                      "- Rozmówca 3 = below\n"
                                      "## Speakers\n"
                                      "- Speaker 8 = * \n"
                                      // Invisible characters are removed, except within words and emojis.
                                      "\u200F- Speaker 13 ＝ \u2067דני\u2069 כ\u00ADהן\n"
                                      "- Speaker 14 = \u200Cنی\u200Cلوفر 👩\u200D💻\uFEFF\n"
                                      "- Speaker 15 = \u200C\n"),
                ElementsAre(Pair(2, std::nullopt), Pair(4, "A = B"), Pair(6, sixty), Pair(7, "O'Neil"),
                            Pair(8, std::nullopt), Pair(12, "Anna"), Pair(13, "דני כהן"),
                            Pair(14, "نی\u200Cلوفر 👩\u200D💻"), Pair(15, std::nullopt)));
}

TEST(SpeakerSectionTests, VeryLongLinesDoNotHideNames) {
    EXPECT_THAT(SpeakerSection::names("## Speakers\n" + std::string(3'000'000, '*') + "\nSpeaker 1 = Ann"),
                ElementsAre(Pair(1, "Ann")));
}

TEST(SpeakerSectionTests, ReadsBackWhatItWrote) {
    // What the speakers say looks like names, but doesn't count.
    const std::vector<MeetingSpeakers::Summary> summaries{
        {.speaker = 1, .pieces = 1, .seconds = 1, .first = "Rozmówca 2 = Jan"},
        {.speaker = 2, .pieces = 1, .seconds = 1, .first = "x\nSpeaker 1 = Ann"}};
    for (const Language language : allLanguages) {
        const std::string text = SpeakerSection::markdown(summaries, {{1, "Łucja"}}, language);
        EXPECT_THAT(SpeakerSection::names(text), ElementsAre(Pair(1, "Łucja"), Pair(2, std::nullopt)));
        EXPECT_FALSE(SpeakerSection::hasNotes("# T\nx\n\n" + text));
        EXPECT_TRUE(SpeakerSection::hasNotes(text + "\n## Notes\n"));
    }
}

TEST(SpeakerSectionTests, ReturnsTheTranscriptBeforeTheSection) {
    EXPECT_EQ(SpeakerSection::transcriptPart("\n# T\r\n- a\n\n## Rozmówcy\nx\n## Transkrypcja\ny"),
              "# T\n- a");
    EXPECT_EQ(SpeakerSection::transcriptPart(" # T\n### Speakers\n"), "# T\n### Speakers");
}

} // namespace
