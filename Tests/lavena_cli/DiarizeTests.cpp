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
    const auto result = program.run({"diarize", recording, "--speakers", "trzech"});
    EXPECT_EQ(result.exit.code, 0);
    EXPECT_THAT(result.errors,
                ContainsRegex("\nnagranie 45\\.0 s · rozmówców 3 · wczytanie modeli [0-9.]+ s · "
                              "rozpoznawanie rozmówców [0-9.]+ s · RTF 0\\.[0-9]{3}\n"));

    std::istringstream expected(platform::files::read(test::meetings + "/meeting2-found.txt")),
        found(result.output);
    std::map<std::string, std::string> numbers;
    double start = 0, end = 0;
    for (std::string label, line; expected >> start >> end >> label;) {
        ASSERT_TRUE(std::getline(found, line));
        EXPECT_THAT(line, testing::MatchesRegex(" *[0-9]+\\.[0-9]{2} – +[0-9]+\\.[0-9]{2}  Rozmówca [0-9]"));
        EXPECT_NEAR(std::stod(line), start, 0.04);
        EXPECT_NEAR(std::stod(line.substr(line.find("–") + 3)), end, 0.04);
        const std::string number = line.substr(line.rfind(' ') + 1);
        EXPECT_EQ(numbers.emplace(label, number).first->second, number);
    }
    EXPECT_EQ(found.peek(), EOF);

    EXPECT_THAT(program.run({"diarize", recording, "--speakers", "2"}).errors,
                HasSubstr(" · rozmówców 2 · "));
}

TEST_F(DiarizeTests, AcceptsSilentRecordings) {
    const auto silence = program.run({"diarize", test::speech + "/silence.wav"});
    EXPECT_EQ(silence.exit.code, 0);
    EXPECT_EQ(silence.output, "");
    EXPECT_THAT(silence.errors, HasSubstr("\nnagranie 4.0 s · rozmówców 0 · "));

    const auto meeting = program.run({"meeting", test::speech + "/silence.wav", "--reference", reference});
    EXPECT_EQ(meeting.exit.code, 0);
    EXPECT_THAT(meeting.output, HasSubstr("## Transkrypcja\n"));
    EXPECT_THAT(meeting.errors, HasSubstr("bez etykiety 0.0% (0 słów)\n"));
}

TEST_F(DiarizeTests, ScoresSpeakersAgainstAReference) {
    const auto result = program.run(
        {"diarize", recording, "--transcribe", "--language", "en", "--reference", reference, "--words"});
    EXPECT_EQ(result.exit.code, 0);
    EXPECT_THAT(result.output, AllOf(StartsWith("**Rozmówca 1** (00:00:00): The training starts at nine. "),
                                     HasSubstr("\n**Rozmówca 2** (00:00:15): See you next week. ")));
    EXPECT_THAT(result.errors,
                ContainsRegex(
                    "\ntrafnie 9[0-9]\\.[0-9]% · pomylony rozmówca [0-9]\\.[0-9]% · bez rozmówcy "
                    "[0-9]\\.[0-9]% · rozmówców: wzorzec 3, wynik 3\nprzypisanie: A→[123], B→[123], C→[123]\n"
                    "jedna etykieta na wypowiedź \\(3 wypowiedzi\\): trafnie [0-9.]+% · pomylony [0-9.]+% · "
                    "bez rozmówcy [0-9.]+%\n"));
    EXPECT_THAT(
        result.errors,
        ContainsRegex("\nsłowa \\([0-9]+\\): jedna etykieta na wypowiedź [0-9.]+% · etykieta na słowo "
                      "9[0-9.]+% · Whisper ze znacznikami słów RTF [0-9]\\.[0-9]{2}\n$"));

    const auto unreadable = program.run({"diarize", recording, "--reference", "none.txt"});
    EXPECT_EQ(unreadable.exit.code, 1);
    EXPECT_THAT(unreadable.errors, testing::EndsWith("lavena-cli: nie mogę odczytać none.txt\n"));
}

} // namespace
