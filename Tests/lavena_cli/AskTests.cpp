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
    /// Installs a local AI program that saves what it is asked, and answers with these lines of JSON.
    void install(const std::string& name, const std::string& answer) const {
        test::program(program.home / ".local/bin" / name, "echo \"$@\" >" + asked.string() + "\ncat >>" +
                                                              asked.string() + "\ncat <<'END'\n" + answer +
                                                              "END");
    }
    /// Returns the line with which Claude Code sends a piece of its answer.
    static std::string piece(const std::string& text) {
        return R"({"type":"stream_event","event":{"type":"content_block_delta","delta":{"type":"text_delta","text":")" +
               text + "\"}}}\n";
    }

    /// After a lost connection, Claude Code begins its answer again.
    static std::string interruptedAnswer(const std::string& beginning, const std::string& whole) {
        const std::string start = R"({"type":"stream_event","event":{"type":"message_start"}})"
                                  "\n";
        return start + piece(beginning) + start + piece(whole);
    }
    /// Stores a meeting with the title "First", and then one with the title "Second".
    void storeTwoMeetings() const {
        lavena::TranscriptStore store(database);
        for (const std::string title : {"First", "Second"}) {
            const auto meeting = store.createMeeting(title, platform::Date{1e9});
            store.append({meeting.id, 1, 2, lavena::Speaker::others, "This is the " + title + ".", {}});
            store.endMeeting(meeting.id, platform::Date{1e9 + 60});
        }
    }

    test::Program program;
    const platform::Path database = program.home / "data/Lavena/lavena.sqlite";
    const platform::Path asked = program.home / "asked"; ///< what the AI program was asked
};

TEST_F(AskTests, SendsTheLatestMeetingAndPrintsTheAnswer) {
    storeTwoMeetings();
    install("claude", piece("The budget ") + piece("is fine."));
    const auto latest = program.run({"ask", "Any news?", "--model", "opus"});
    EXPECT_EQ(latest.exit.code, 0);
    EXPECT_EQ(latest.output, "The budget is fine.\n");
    // The meeting, its number of utterances, the AI program, and how long the answer took.
    EXPECT_THAT(latest.errors,
                MatchesRegex("spotkanie 2 „Second”, wypowiedzi: 1, program: /.*/\\.local/bin/claude\n"
                             "czas odpowiedzi: [0-9]+\\.[0-9] s\n"));
    EXPECT_THAT(
        platform::files::read(asked),
        AllOf(HasSubstr("--model opus"), HasSubstr("Rozmówcy: This is the Second."), HasSubstr("Any news?")));
}

TEST_F(AskTests, PrintsTheWholeAnswerBelowItsPiecesAfterALostConnection) {
    storeTwoMeetings();
    install("claude", interruptedAnswer("Łó", "Łódź")); // the output has both pieces, then the answer
    EXPECT_EQ(program.run({"ask", "Where?"}).output, "Łó"
                                                     "Łódź\n"
                                                     "\nŁódź\n");
}

/// Somebody in the meeting may have made the AI program add a command that clears the terminal. Without its
/// first character, the command does nothing.
TEST_F(AskTests, PrintsNoCommandsForTheTerminal) {
    storeTwoMeetings();
    // The output has both pieces, and then the whole answer.
    install("claude", interruptedAnswer("Yes", "Yes.\\u001b[2J"));
    EXPECT_EQ(program.run({"ask", "Really?"}).output, "Yes"
                                                      "Yes.[2J\n"
                                                      "\nYes.[2J\n");
}

TEST_F(AskTests, IgnoresOptionsInTheQuestionAndAllButTheFirstOfRepeatedOnes) {
    storeTwoMeetings();
    install("codex", R"({"type":"item.completed","item":{"type":"agent_message","text":"Nothing."}})"
                     "\n");
    const std::string one = "+1"; // a sign is allowed
    const auto first = program.run(
        {"ask", "What about --meeting 2?", "--meeting", one, "--engine", "codex", "--meeting", "2"});
    EXPECT_EQ(first.output, "Nothing.\n");
    EXPECT_THAT(platform::files::read(asked), HasSubstr("This is the First."));
}

/// A misspelt option must not send the wrong meeting.
TEST_F(AskTests, RefusesMisspeltOptions) {
    storeTwoMeetings();
    install("claude", piece("Yes."));
    const std::vector<std::string> mistakes[] = {
        {"--meting", "1"}, {"--meeting"}, {"-meeting", "1"}, {"–meeting", "1"}, {"1"}};
    for (const auto& options : mistakes) {
        std::vector<std::string> arguments{"ask", "Any news?"};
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
    expect({"--engine", "codex", "q"}, noQuestion); // the question must come first
    const std::string unknownEngine = "nieznany silnik ", programNotFound = "nie znaleziono programu ",
                      noMeetingsIn = "brak spotkań w bazie ", noSuchMeeting = "nie ma spotkania ";
    expect({"q", "--engine", "api"}, unknownEngine + "api (claude-code, codex, gemini)");
    if (!lavena::CLILocator::find("gemini", "")) // this computer may have it
        expect({"q", "--engine", "gemini"}, programNotFound + "gemini");
    install("claude", "");
    expect({"q"}, noMeetingsIn + database.string());
    expect({"q", "--meeting", "5x"}, noSuchMeeting + "5x");
    expect({"q", "--meeting", "7"}, noSuchMeeting + "7");
}

} // namespace
