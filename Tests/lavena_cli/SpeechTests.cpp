#include "LavenaAudio/AudioFileReader.h"
#include "Tests/Support/WaveFile.h"
#include "Tests/lavena_cli/Program.h"
#include "Tests/lavena_cli/ScriptedSession.h"
#include "lavena_cli/Commands.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::MatchesRegex;

namespace {

TEST(SpeechTests, TranscribePrintsWhatIsSaidAndHowLongItTook) {
    const test::Program program;
    const auto result = program.run({"transcribe", "--language", "auto", test::speech + "/en-report.wav"});
    EXPECT_EQ(result.exit.code, 0);
    EXPECT_EQ(result.output, "[00:00:00] Please finish the report next week.\n");
    EXPECT_THAT(
        result.errors,
        MatchesRegex("\nwczytywanie modelu .*\nmodel gotowy: mini\n"
                     "\nnagranie [0-9.]+ s · wypowiedzi 1 \\(zapisane 1\\) · wczytanie modelu [0-9.]+ s · "
                     "rozpoznawanie [0-9.]+ s · RTF [0-9.]+ · najdłuższa wypowiedź [0-9.]+ s\n"));

    const auto silence = program.run({"transcribe", test::speech + "/silence.wav"});
    EXPECT_EQ(silence.output, "");
    EXPECT_THAT(silence.errors, HasSubstr(" · wypowiedzi 0 (zapisane 0) · "));
    EXPECT_THAT(silence.errors, HasSubstr(" · RTF 0.00 · najdłuższa wypowiedź 0.0 s\n"));
}

TEST(SpeechTests, TranscribeAmplifiesQuietRecordings) {
    const platform::TemporaryFolder folder;
    auto samples = lavena::AudioFileReader::samples(test::speech + "/en-report.wav");
    float offset = 0.3f; // a cheap sound card's offset, which settles
    for (float& sample : samples) {
        sample = sample * 0.01f + offset;
        offset = 0.005f + 0.9995f * (offset - 0.005f);
    }
    test::writeWave(folder / "far.wav", samples, 16'000);
    const auto result = test::Program().run({"transcribe", "--language", "en", folder / "far.wav"});
    EXPECT_EQ(result.output, "[00:00:00] Please finish the report next week.\n");
}

TEST(SpeechTests, CompareWordsPrintsDifferencesAndFailures) {
    const auto ala = lavena::RecognisedSpeech{"Ala ma.", {{" Ala", 0, 1}, {" ma.", 1, 2}}};
    const struct {
        std::optional<lavena::RecognisedSpeech> plain, timed;
        std::string printed;
    } cases[] = {
        {{{"Ala  ma.\n"}}, ala, ""},
        {{{"Ala ma"}}, ala, "słów: 2]\n  bez:  Ala ma\n  ze:   Ala ma.\n  słowa: Ala ma.\n"},
        {{}, ala, "słów: 2]\n  bez:  <błąd>\n  ze:   Ala ma.\n  słowa: Ala ma.\n"},
        {{{"Ala"}}, {}, "słów: -1]\n  bez:  Ala\n  ze:   <błąd>\n  słowa:\n"},
        // Two failures don't count as agreement.
        {{}, {}, "słów: -1]\n  bez:  <błąd>\n  ze:   <błąd>\n  słowa:\n"},
    };
    for (const auto& each : cases) {
        const auto result = test::run(lavena::cli::compareWords, {test::speech + "/en-report.wav"},
                                      {each.plain}, {each.timed});
        EXPECT_EQ(result.output, each.printed.empty() ? "" : "[0.4 s, 2.8 s długości, " + each.printed);
    }
}

} // namespace
