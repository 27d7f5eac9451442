#include "Tests/lavena_cli/Program.h"
#include "lavena_cli/Arguments.h"
#include "lavena_cli/CommandLine.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::StartsWith;

namespace {

TEST(CommandLineTests, TakesOptionsOutAndLeavesTheRest) {
    lavena::cli::Arguments arguments({"--model", "a", "x.wav", "--model", "b", "--watch", "--model"});
    EXPECT_EQ(arguments.option("--model"), "a");
    EXPECT_EQ(arguments.first(), "x.wav");
    EXPECT_EQ(arguments.option("--model"), "b");
    EXPECT_EQ(arguments.option("--model"), std::nullopt);
    EXPECT_THAT(arguments.words(), ElementsAre("x.wav", "--watch", "--model"));
}

TEST(CommandLineTests, EndsWithTheRightStatusAndText) {
    const test::Program program;
    const std::string usage = lavena::cli::usage() + "\n";
    EXPECT_THAT(usage, StartsWith("Użycie:\n  lavena-cli download-model [--model <wariant>]\n"));
    EXPECT_THAT(usage,
                EndsWith("\n\nModele: large-v3-v20240930_turbo_632MB, large-v3-v20240930_626MB, small\n"));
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
        {{"compare-words", "--x"}, 1, "", "lavena-cli: podaj plik audio\n"},
        // Only "transcribe" takes a file that begins so.
        {{"transcribe", "--x"}, 1, "", "lavena-cli: nie mogę odczytać --x: "},
        {{"meeting", "~/none.wav"}, 1, "", "lavena-cli: nie mogę odczytać ~/none.wav: "},
        {{"meeting", program.home.path()},
         1,
         "",
         "lavena-cli: nie mogę odczytać " + program.home.path().string()},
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
    EXPECT_THAT(unknown.errors, MatchesRegex("\rpobieranie modelu:   0%lavena-cli: .+\n"));
}

} // namespace
