#include "Tests/lavena_cli/Program.h"
#include "lavena_cli/Arguments.h"
#include "lavena_cli/CommandLine.h"
#include "lavena_cli/Session.h"

#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {

TEST(CommandLineTests, ParsesOptionsAndRejectsTheRest) {
    using Words = std::vector<std::string>;
    // Takes the options "--model a" and "--watch", and returns the word that is left, or the error.
    const auto rest = [](Words words) -> std::string {
        lavena::cli::Arguments arguments(std::move(words));
        const auto model = arguments.option("--model");
        EXPECT_TRUE(!model || model == "a") << *model;
        EXPECT_EQ(arguments.option("--model"), std::nullopt) << "an option can be taken only once";
        arguments.flag("--watch");
        try {
            return arguments.remainingWord().value_or("none");
        } catch (const lavena::cli::CommandError& error) {
            return error.what();
        }
    };
    const std::string unknown = "nieznana opcja albo brak jej wartości: ", tooManyWords = "za dużo słów: ";
    const std::pair<Words, std::string> cases[] = {
        {{"--model", "a", "--watch", "x.wav", "--model", "b", "--watch"}, "x.wav"}, // repetitions are ignored
        {{"--watch"}, "none"},
        {{"--modl", "a", "x.wav"}, unknown + "--modl"},
        {{"x.wav", "--model=a"}, unknown + "--model=a"},
        {{"x.wav", "--model"}, unknown + "--model"},
        {{"x.wav", "–model", "a"}, unknown + "–model"},
        {{"x.wav", "y.wav", "z.wav"},
         tooManyWords + "y.wav (podaj jeden plik albo jedno pytanie, w cudzysłowie)"},
    };
    for (const auto& [words, expected] : cases) EXPECT_EQ(rest(words), expected);
}

TEST(CommandLineTests, PrintsUsageAndReportsMistakes) {
    const test::Program program;
    const std::string usage = lavena::cli::usage() + "\n";
    EXPECT_THAT(usage, StartsWith("Użycie:\n  lavena-cli download-model [--model <wariant>]\n"));
    EXPECT_THAT(usage, HasSubstr("\n\nModele: large-v3-v20240930_turbo_632MB, "));
    const std::string text = platform::files::read(test::resources() / "README.md");
    platform::files::write(program.home / "text.wav", text); // not a recording

    const std::string fileIsMissing = "lavena-cli: podaj plik audio\n",
                      cannotRead = "lavena-cli: nie mogę odczytać ",
                      tooManyWords = "lavena-cli: za dużo słów: ",
                      unknownOption = "lavena-cli: nieznana opcja albo brak jej wartości: ";
    const struct {
        std::vector<std::string> arguments;
        int exitCode;
        std::string output, errors; ///< `errors` may go on after this beginning
    } cases[] = {
        {{}, 0, usage, ""},
        {{"help"}, 0, usage, ""},
        {{"--help"}, 0, usage, ""},
        {{"Transcribe"}, 1, usage, ""},
        {{"transcribe", "--model", "small"}, 1, "", fileIsMissing + "\n" + usage},
        {{"meeting", "--no-speakers"}, 1, "", fileIsMissing + "\n" + usage},
        {{"compare-words"}, 1, "", fileIsMissing},
        {{"meeting", "~/none.wav"}, 1, "", cannotRead + "~/none.wav: "},
        {{"meeting", program.home.path()}, 1, "", cannotRead + program.home.path().string()},
        {{"download-model", "small"}, 1, "", tooManyWords + "small"},
        {{"audio-apps", "--wach"}, 1, "", unknownOption + "--wach\n"},
        {{"transcribe", "~/text.wav"}, 1, "", cannotRead + "~/text.wav: "},
    };
    for (const auto& each : cases) {
        const auto result = program.run(each.arguments);
        EXPECT_EQ(result.exit.code, each.exitCode) << each.errors;
        EXPECT_EQ(result.output, each.output);
        EXPECT_THAT(result.errors, StartsWith(each.errors));
        EXPECT_EQ(result.errors.empty(), each.errors.empty());
    }
    EXPECT_THAT(program.leftovers(), IsEmpty());
}

TEST(CommandLineTests, DownloadsOnlyAMissingModel) {
    test::Program program;
    program.environment["HF_ENDPOINT"] = "http://127.0.0.1:1"; // nothing can be downloaded from there
    const auto present = program.run({"download-model"});      // the one in the settings, "mini"
    EXPECT_THAT(present.output, MatchesRegex("OK w [0-9]+\\.[0-9] s\n"));
    EXPECT_EQ(present.errors,
              "\nwczytywanie modelu (pierwszy raz może potrwać kilka minut)…\nmodel gotowy: mini\n");

    const auto missing = program.run({"download-model", "--model", "none"});
    EXPECT_EQ(missing.exit.code, 1);
    EXPECT_EQ(missing.output, "");
    EXPECT_THAT(missing.errors, MatchesRegex("\rpobieranie modelu:   0%\nlavena-cli: .+\n"));
}

} // namespace
