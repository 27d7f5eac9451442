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
    // The length of the recording, the utterances (and how many are stored), and how long everything took.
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
    // A cheap sound card adds an offset to all samples, which is large at first and gets smaller.
    constexpr float finalOffset = 0.005f;
    float offset = 0.3f;
    for (float& sample : samples) {
        sample = sample * 0.01f + offset;
        offset = finalOffset + 0.9995f * (offset - finalOffset);
    }
    test::writeWave(folder / "quiet.wav", samples, 16'000);
    const auto result = test::Program().run({"transcribe", "--language", "en", folder / "quiet.wav"});
    EXPECT_EQ(result.output, "[00:00:00] Please finish the report next week.\n");
}

TEST(SpeechTests, CompareWordsPrintsDifferencesAndFailures) {
    using test::failure;
    const auto plain = [](const char* text) { return lavena::RecognisedSpeech{text, {}}; };
    const auto timed = lavena::RecognisedSpeech{"Good day.", {{" Good", 0, 1}, {" day.", 1, 2}}};
    // Returns what is printed about an utterance, which begins after 0.4 s and takes 2.8 s: the text
    // recognised without ("bez") and with ("ze") times of words, and the words. If they weren't recognised,
    // their number is -1.
    const auto difference = [](int wordCount, const std::string& plainText, const std::string& timedText,
                               const std::string& timedWords) {
        std::string lines = "[0.4 s, 2.8 s długości, słów: " + std::to_string(wordCount) + "]\n";
        lines += "  bez:  " + plainText + "\n";
        lines += "  ze:   " + timedText + "\n";
        return lines + "  słowa:" + timedWords + "\n";
    };
    const std::string error = "<błąd>";
    const struct {
        std::optional<lavena::RecognisedSpeech> plain, timed; ///< the same utterance, recognised in two ways
        std::string printed;
    } cases[] = {
        {plain("Good  day.\n"), timed, ""}, // the same words
        {plain("Good day"), timed, difference(2, "Good day", "Good day.", " Good day.")},
        {failure, timed, difference(2, error, "Good day.", " Good day.")},
        {plain("Good"), failure, difference(-1, "Good", error, "")},
        {failure, failure, difference(-1, error, error, "")}, // two failures don't count as agreement
    };
    for (const auto& each : cases) {
        const auto result = test::run(lavena::cli::compareWords, {test::speech + "/en-report.wav"},
                                      {each.plain}, {each.timed});
        EXPECT_EQ(result.output, each.printed);
    }
}

} // namespace
