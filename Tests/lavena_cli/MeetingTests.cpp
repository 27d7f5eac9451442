#include "Tests/lavena_cli/Program.h"
#include "Tests/lavena_cli/ScriptedSession.h"
#include "lavena_cli/Commands.h"
#include "lavena_cli/FileSource.h"

#include <gmock/gmock.h>

using testing::ContainsRegex;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::Not;

namespace {

TEST(MeetingTests, PlaysFilesInPiecesAndAppendsSilence) {
    constexpr std::size_t second = 16'000; // samples
    std::vector<std::size_t> pieces;
    float lastSample = 1;
    const std::vector<float> quarterOfASecond(second / 4, 1.0f);
    lavena::cli::FileSource source(quarterOfASecond);
    source.onSamples = [&](const lavena::TimedSamples& sound) {
        pieces.push_back(sound.samples.size());
        lastSample = sound.samples.back();
    };
    source.start();
    EXPECT_THAT(pieces, ElementsAre(second / 10, second / 10, second / 20, second)) << "the last is silence";
    EXPECT_EQ(lastSample, 0);
}

TEST(MeetingTests, UsesOneLabelWithoutSpeakers) {
    const test::Program program;
    const auto result = program.run({"meeting", "--no-speakers", test::meetings + "/meeting4.flac"});
    EXPECT_EQ(result.exit.code, 0);
    EXPECT_THAT(result.output, HasSubstr("# Próba\n\n- Start: "));
    EXPECT_THAT(result.output, HasSubstr("\n- [00:00:00] Rozmówcy: Piotr zadzwoni dzisiaj. "));
    EXPECT_THAT(result.errors, HasSubstr("nagranie 34.0 s; transkrypcja "));
    // In English: without times of words. 3 utterances, 0 of them with words, 0 speakers. In 0 utterances,
    // the words differ from the text.
    EXPECT_THAT(result.errors, HasSubstr(", bez znaczników słów); rozpoznawanie rozmówców 0.0 s\n"
                                         "wypowiedzi: 3, ze słowami: 0, rozmówców: 0\n"
                                         "wypowiedzi, w których słowa nie składają się na tekst: 0\n"));
    EXPECT_THAT(program.leftovers(), IsEmpty());
}

TEST(MeetingTests, NumbersTheSpeakers) {
    const test::Program program;
    const auto result = program.run({"meeting", test::meetings + "/meeting2.flac", "--language", "en",
                                     "--reference", test::meetings + "/meeting2-reference.txt"});
    EXPECT_EQ(result.exit.code, 0);
    EXPECT_THAT(result.output, HasSubstr("\n- [00:00:00] Rozmówca 1: The training starts at nine. "));
    EXPECT_THAT(result.output, HasSubstr("\n- [00:00:15] Rozmówca 2: See you next week. "));
    EXPECT_THAT(result.output, HasSubstr("\n## Rozmówcy\n"));
    EXPECT_THAT(result.errors, HasSubstr("ze znacznikami słów")); // with times of words
    const std::string over90 = "(9[0-9]|100)\\.[0-9]%", below10 = "[0-9]\\.[0-9]%";
    // In English: 3 utterances, 3 of them with words, 3 speakers. Compared with the reference, the speaker is
    // right for over 90 % of the time, and for over 90 % of the words.
    EXPECT_THAT(result.errors, ContainsRegex("\nwypowiedzi: 3, ze słowami: 3, rozmówców: 3\n"
                                             "wypowiedzi, w których słowa nie składają się na tekst: 0\n"
                                             "plik vs wzorzec: właściwy rozmówca 9[0-9]\\."));
    EXPECT_THAT(result.errors,
                ContainsRegex("\nsłowa \\(w mowie ze wzorca\\): właściwy rozmówca " + over90 + ", pomylony " +
                              below10 + ", bez etykiety " + below10 + " \\([0-9]+ słów\\)\n$"));
    EXPECT_THAT(program.leftovers(), IsEmpty());
}

TEST(MeetingTests, ReportsMissingSpeakerModelsBeforeTranscribing) {
    test::Program program;
    program.environment["REGISTRY_URL"] = "http://127.0.0.1:1";
    platform::files::remove(program.home / "data/Lavena/models/diarization");
    const auto result = program.run({"meeting", test::meetings + "/meeting4.flac"});
    EXPECT_EQ(result.exit.code, 1);
    EXPECT_EQ(result.output, "");
    EXPECT_THAT(result.errors, HasSubstr("lavena-cli: modele rozpoznawania rozmówców: "));
    EXPECT_THAT(program.leftovers(), IsEmpty());
}

TEST(MeetingTests, ReportsUnrecognisedUtterances) {
    const lavena::RecognisedSpeech goodMorning{"Good morning.", {}};
    const auto printed = test::run(
        lavena::cli::meeting, {"--no-speakers", "--reference", "none.txt", test::meetings + "/meeting4.flac"},
        {test::failure, goodMorning, test::failure});
    EXPECT_THAT(printed.output, HasSubstr("Rozmówcy: Good morning.\n"));
    EXPECT_THAT(printed.errors,
                MatchesRegex("nie mogę odczytać none.txt[^\n]*\nwypowiedzi nierozpoznane: 2 \\(no text\\)\n"
                             "nagranie .*"));
    const std::string referenceInPolish = "wzorzec"; // as in the line with the result of the comparison
    EXPECT_THAT(printed.errors, Not(HasSubstr(referenceInPolish))) << "there is nothing to compare with";
}

} // namespace
