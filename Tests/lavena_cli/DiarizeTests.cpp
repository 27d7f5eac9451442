#include "Tests/lavena_cli/Program.h"

#include <gmock/gmock.h>

#include <sstream>

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

class DiarizeTests : public testing::Test {
protected:
    const test::Program program;
    const std::string recording = test::meetings + "/meeting2.flac";
    const std::string reference = test::meetings + "/meeting2-reference.txt";
};

TEST_F(DiarizeTests, PrintsWhoSpokeWhen) {
    // "three" isn't a number, so it is ignored. The recording happens to have three speakers.
    const auto result = program.run({"diarize", recording, "--speakers", "three"});
    EXPECT_EQ(result.exit.code, 0);
    EXPECT_THAT(result.errors,
                ContainsRegex("\nnagranie 45\\.0 s · rozmówców 3 · wczytanie modeli [0-9.]+ s · "
                              "rozpoznawanie rozmówców [0-9.]+ s · RTF 0\\.[0-9]{3}\n"));

    // Compares lines such as "  0.50 –   9.80  Rozmówca 1" with expected ones such as "0.5 9.8 A".
    std::istringstream expected(platform::files::read(test::meetings + "/meeting2-found.txt"));
    std::istringstream printed(result.output);
    std::map<std::string, std::string> numbers; // of the speakers, by label
    double start = 0, end = 0;
    for (std::string label, line; expected >> start >> end >> label;) {
        ASSERT_TRUE(std::getline(printed, line));
        EXPECT_THAT(line, testing::MatchesRegex(" *[0-9]+\\.[0-9]{2} – +[0-9]+\\.[0-9]{2}  Rozmówca [0-9]"));
        const std::string dash = "–", number = line.substr(line.rfind(' ') + 1);
        EXPECT_NEAR(std::stod(line), start, 0.04);
        EXPECT_NEAR(std::stod(line.substr(line.find(dash) + dash.size())), end, 0.04);
        numbers.try_emplace(label, number);
        EXPECT_EQ(numbers.at(label), number) << "each speaker must keep their number";
    }
    EXPECT_EQ(printed.peek(), EOF);

    EXPECT_THAT(program.run({"diarize", recording, "--speakers", "2"}).errors,
                HasSubstr(" · rozmówców 2 · ")); // 2 speakers
}

TEST_F(DiarizeTests, AcceptsSilentRecordings) {
    const auto silence = program.run({"diarize", test::speech + "/silence.wav"});
    EXPECT_EQ(silence.exit.code, 0);
    EXPECT_EQ(silence.output, "");
    EXPECT_THAT(silence.errors, HasSubstr("\nnagranie 4.0 s · rozmówców 0 · ")); // no speakers

    const auto meeting = program.run({"meeting", test::speech + "/silence.wav", "--reference", reference});
    EXPECT_EQ(meeting.exit.code, 0);
    EXPECT_THAT(meeting.output, HasSubstr("## Transkrypcja\n"));
    EXPECT_THAT(meeting.errors, HasSubstr("bez etykiety 0.0% (0 słów)\n")); // 0 % of 0 words have no speaker
}

TEST_F(DiarizeTests, ScoresSpeakersAgainstAReference) {
    const auto result = program.run(
        {"diarize", recording, "--transcribe", "--language", "en", "--reference", reference, "--words"});
    EXPECT_EQ(result.exit.code, 0);
    EXPECT_THAT(result.output, AllOf(StartsWith("**Rozmówca 1** (00:00:00): The training starts at nine. "),
                                     HasSubstr("\n**Rozmówca 2** (00:00:15): See you next week. ")));
    const std::string over90 = "9[0-9]\\.[0-9]%", below10 = "[0-9]\\.[0-9]%", any = "[0-9.]+%";
    // In English: over 90 % of the time has the right speaker, under 10 % a wrong one, and under 10 % none.
    // There are 3 speakers in the reference, and 3 in the result.
    EXPECT_THAT(result.errors,
                ContainsRegex("\ntrafnie " + over90 + " · pomylony rozmówca " + below10 + " · bez rozmówcy " +
                              below10 + " · rozmówców: wzorzec 3, wynik 3\n" +
                              "przypisanie: A→[123], B→[123], C→[123]\n" +
                              // The same if each utterance had only one speaker.
                              "jedna etykieta na wypowiedź \\(3 wypowiedzi\\): trafnie " + any +
                              " · pomylony " + any + " · bez rozmówcy " + any + "\n"));
    // Words with the right speaker, if each utterance has only one speaker, and if each word has its own.
    EXPECT_THAT(result.errors, ContainsRegex("\nsłowa \\([0-9]+\\): jedna etykieta na wypowiedź " + any +
                                             " · etykieta na słowo " + over90 +
                                             " · Whisper ze znacznikami słów RTF [0-9]\\.[0-9]{2}\n$"));
}

TEST_F(DiarizeTests, ReportsAnUnreadableReference) {
    const auto unreadable = program.run({"diarize", recording, "--reference", "none.txt"});
    EXPECT_EQ(unreadable.exit.code, 1);
    EXPECT_THAT(unreadable.errors, testing::EndsWith("lavena-cli: nie mogę odczytać none.txt\n"));
}

} // namespace
