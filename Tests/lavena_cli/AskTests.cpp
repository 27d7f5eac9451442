#include "LavenaCore/Assistant/CLILocator.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "Tests/Support/Script.h"
#include "Tests/lavena_cli/Program.h"
#include "lavena_cli/CommandLine.h"

#include <gmock/gmock.h>

using testing::AllOf;
using testing::HasSubstr;
using testing::MatchesRegex;

namespace {

class AskTests : public testing::Test {
protected:
    /// Installs a local AI program that saves what it is asked, and answers with these lines.
    void install(const std::string& name, const std::string& answer) const {
        test::program(program.home / ".local/bin" / name, "echo \"$@\" >" + asked.string() + "\ncat >>" +
                                                              asked.string() + "\ncat <<'END'\n" + answer +
                                                              "END");
    }
    static std::string piece(const std::string& text) {
        return R"({"type":"stream_event","event":{"type":"content_block_delta","delta":{"type":"text_delta","text":")" +
               text + "\"}}}\n";
    }

    test::Program program;
    const platform::Path database = program.home / "data/Lavena/lavena.sqlite";
    const platform::Path asked = program.home / "asked";
};

TEST_F(AskTests, SendsTheChosenMeetingAndPrintsTheAnswer) {
    {
        lavena::TranscriptStore store(database);
        for (const std::string title : {"Pierwsze", "Drugie"}) {
            const auto meeting = store.createMeeting(title, platform::Date{1e9});
            store.append({meeting.id, 1, 2, lavena::Speaker::others, "To jest " + title + ".", {}});
            store.endMeeting(meeting.id, platform::Date{1e9 + 60});
        }
    }
    install("claude", piece("Ala ") + piece("ma kota."));
    const auto latest = program.run({"ask", "Co nowego?", "--model", "opus"});
    EXPECT_EQ(latest.exit.code, 0);
    EXPECT_EQ(latest.output, "Ala ma kota.\n");
    EXPECT_THAT(latest.errors,
                MatchesRegex("spotkanie 2 „Drugie”, wypowiedzi: 1, program: /.*/\\.local/bin/claude\n"
                             "czas odpowiedzi: [0-9]+\\.[0-9] s\n"));
    EXPECT_THAT(
        platform::files::read(asked),
        AllOf(HasSubstr("--model opus"), HasSubstr("Rozmówcy: To jest Drugie."), HasSubstr("Co nowego?")));

    // The answer begins again after a lost connection, and contains a terminal command that somebody in the
    // meeting has slipped in.
    const std::string start = R"({"type":"stream_event","event":{"type":"message_start"}})"
                              "\n";
    install("claude", start + piece("Ża") + start + piece("Żaba\\u001b[2J"));
    EXPECT_EQ(program.run({"ask", "Co?"}).output, "ŻaŻaba[2J\n\nŻaba[2J\n");

    install("codex", R"({"type":"item.completed","item":{"type":"agent_message","text":"Nic."}})"
                     "\n");
    const auto first =
        program.run({"ask", "Co z --meeting 2?", "--meeting", "+1", "--engine", "codex", "--meeting", "2"});
    EXPECT_EQ(first.output, "Nic.\n");
    EXPECT_THAT(platform::files::read(asked), HasSubstr("To jest Pierwsze."));

    // A misspelt option must not send the wrong meeting.
    platform::files::remove(asked);
    const std::vector<std::string> mistakes[] = {
        {"--meting", "1"}, {"--meeting"}, {"-meeting", "1"}, {"–meeting", "1"}, {"1"}};
    for (const auto& options : mistakes) {
        std::vector<std::string> arguments{"ask", "Co nowego?"};
        arguments.insert(arguments.end(), options.begin(), options.end());
        const auto refused = program.run(arguments);
        EXPECT_EQ(refused.exit.code, 1);
        EXPECT_THAT(refused.errors, HasSubstr(options[0]));
        EXPECT_FALSE(platform::files::exists(asked));
    }
}

TEST_F(AskTests, ReportsMissingArgumentsProgramsAndMeetings) {
    const std::string noQuestion = "podaj pytanie\n\n" + lavena::cli::usage();
    const auto expect = [&](std::vector<std::string> arguments, const std::string& message) {
        arguments.insert(arguments.begin(), "ask");
        const auto result = program.run(arguments);
        EXPECT_EQ(result.exit.code, 1);
        EXPECT_EQ(result.output, "");
        EXPECT_EQ(result.errors, "lavena-cli: " + message + "\n");
    };
    expect({}, noQuestion);
    expect({"--engine", "codex", "q"}, noQuestion);
    expect({"q", "--engine", "api"}, "nieznany silnik api (claude-code, codex, gemini)");
    if (!lavena::CLILocator::find("gemini", "")) // this computer may have it
        expect({"q", "--engine", "gemini"}, "nie znaleziono programu gemini");
    install("claude", "");
    expect({"q"}, "brak spotkań w bazie " + database.string());
    expect({"q", "--meeting", "5x"}, "nie ma spotkania 5x");
    expect({"q", "--meeting", "7"}, "nie ma spotkania 7");
}

} // namespace
