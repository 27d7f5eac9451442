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
    const auto outcome = [](Words words) -> std::string {
        lavena::cli::Arguments arguments(std::move(words));
        EXPECT_EQ(arguments.option("--model").value_or("a"), "a");
        EXPECT_EQ(arguments.option("--model"), std::nullopt);
        arguments.flag("--watch");
        try {
            return arguments.subject().value_or("none");
        } catch (const lavena::cli::CommandError& error) {
            return error.what();
        }
    };
    const std::string unknown = "nieznana opcja albo brak jej wartości: ";
    const std::pair<Words, std::string> cases[] = {
        {{"--model", "a", "--watch", "x.wav", "--model", "b", "--watch"}, "x.wav"},
        {{"--watch"}, "none"},
        {{"--modl", "a", "x.wav"}, unknown + "--modl"},
        {{"x.wav", "--model=a"}, unknown + "--model=a"},
        {{"x.wav", "--model"}, unknown + "--model"},
        {{"x.wav", "–model", "a"}, unknown + "–model"},
        {{"x.wav", "y.wav", "z.wav"},
         "za dużo słów: y.wav (podaj jeden plik albo jedno pytanie, w cudzysłowie)"},
    };
    for (const auto& [words, expected] : cases) EXPECT_EQ(outcome(words), expected);
}

TEST(CommandLineTests, PrintsUsageAndReportsMistakes) {
    const test::Program program;
    const std::string usage = lavena::cli::usage() + "\n";
    EXPECT_THAT(usage, StartsWith("Użycie:\n  lavena-cli download-model [--model <wariant>]\n"));
    EXPECT_THAT(usage, HasSubstr("\n\nModele: large-v3-v20240930_turbo_632MB, "));
    const std::string text = platform::files::read(test::resources() / "README.md");
    platform::files::write(program.home / "text.wav", text);

    const struct {
        std::vector<std::string> arguments;
        int status;
        std::string output, errors;
    } cases[] = {
        {{}, 0, usage, ""},
        {{"help"}, 0, usage, ""},
        {{"--help"}, 0, usage, ""},
        {{"Transcribe"}, 1, usage, ""},
        {{"transcribe", "--model", "small"}, 1, "", "lavena-cli: podaj plik audio\n\n" + usage},
        {{"meeting", "--no-speakers"}, 1, "", "lavena-cli: podaj plik audio\n\n" + usage},
        {{"compare-words"}, 1, "", "lavena-cli: podaj plik audio\n"},
        {{"meeting", "~/none.wav"}, 1, "", "lavena-cli: nie mogę odczytać ~/none.wav: "},
        {{"meeting", program.home.path()},
         1,
         "",
         "lavena-cli: nie mogę odczytać " + program.home.path().string()},
        {{"download-model", "small"}, 1, "", "lavena-cli: za dużo słów: small"},
        {{"audio-apps", "--wach"}, 1, "", "lavena-cli: nieznana opcja albo brak jej wartości: --wach\n"},
        {{"transcribe", "~/text.wav"}, 1, "", "lavena-cli: nie mogę odczytać ~/text.wav: "},
    };
    for (const auto& each : cases) {
        const auto result = program.run(each.arguments);
        EXPECT_EQ(result.exit.code, each.status) << each.errors;
        EXPECT_EQ(result.output, each.output);
        EXPECT_THAT(result.errors, StartsWith(each.errors));
        EXPECT_EQ(result.errors.empty(), each.errors.empty());
    }
    EXPECT_THAT(program.leftovers(), IsEmpty());
}

TEST(CommandLineTests, TheModelComesFromTheSettingsTheOptionOrTheHub) {
    test::Program program;
    program.environment["HF_ENDPOINT"] = "http://127.0.0.1:1";
    const auto ready = program.run({"download-model"});
    EXPECT_THAT(ready.output, MatchesRegex("OK w [0-9]+\\.[0-9] s\n"));
    EXPECT_EQ(ready.errors,
              "\nwczytywanie modelu (pierwszy raz może potrwać kilka minut)…\nmodel gotowy: mini\n");

    const auto unknown = program.run({"download-model", "--model", "none"});
    EXPECT_EQ(unknown.exit.code, 1);
    EXPECT_EQ(unknown.output, "");
    EXPECT_THAT(unknown.errors, MatchesRegex("\rpobieranie modelu:   0%\nlavena-cli: .+\n"));
}

} // namespace
