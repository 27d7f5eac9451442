#include "LavenaCore/Assistant/CLIChat.h"
#include "LavenaCore/Assistant/CLILocator.h"
#include "LavenaCore/Assistant/ChatEngine.h"
#include "LavenaCore/Assistant/ChatSession.h"
#include "LavenaCore/Assistant/LavenaPrompt.h"
#include "LavenaCore/Storage/LavenaPaths.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "Platform/System/StandardStreams.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "lavena_cli/CommandLine.h"
#include "lavena_cli/Commands.h"
#include "lavena_cli/Session.h"
#include "lavena_cli/Stopwatch.h"

#include <fmt/format.h>

#include <memory>

namespace lavena::cli {

namespace {

struct Program {
    ChatEngine engine;
    platform::Path file;
};

/// Finds the engine with this name, and its program in the PATH of the user's shell.
Program findProgram(const std::string& name) {
    const auto engine = chatEngineWithRawValue(name);
    const auto program = engine ? executable(*engine) : std::nullopt;
    if (!program) throw CommandError("nieznany silnik " + name + " (claude-code, codex, gemini)");
    const auto file = CLILocator::find(*program, CLILocator::shellPath());
    if (!file) throw CommandError("nie znaleziono programu " + std::string(*program));
    return {*engine, *file};
}

std::unique_ptr<TranscriptStore> openDatabase(const platform::Path& path) {
    try {
        return std::make_unique<TranscriptStore>(path);
    } catch (const platform::Error& error) {
        throw CommandError(std::string("baza: ") + error.what());
    }
}

/// Returns the meeting with the id that the user has typed, or the latest one if they have typed none.
Meeting findMeeting(TranscriptStore& store, const std::optional<std::string>& id) {
    std::optional<Meeting> meeting;
    try {
        if (!id) {
            const auto latest = store.meetings(1);
            if (!latest.empty()) meeting = latest.front();
        } else if (const auto number = platform::numbers::parseInteger(*id, /*allowPlus=*/true)) {
            meeting = store.meeting(*number);
        }
    } catch (const StoreError&) {
        // The user is told the same as for a meeting that doesn't exist.
    }
    if (!meeting)
        throw CommandError(id ? "nie ma spotkania " + *id : "brak spotkań w bazie " + store.path().string());
    return *meeting;
}

/// Removes control characters, which may be commands to the terminal. Somebody in the meeting may have made
/// the AI program write them.
std::string withoutControlCharacters(std::string_view text) {
    std::string result;
    for (const char32_t letter : platform::utf8::codePoints(text))
        if (letter == '\n' || letter == '\t' ||
            platform::codepoints::category(letter) != platform::codepoints::Category::control)
            platform::utf8::append(result, letter);
    return result;
}

} // namespace

void ask(Session& session) {
    Arguments& arguments = session.arguments;
    const auto question = arguments.first();
    const auto isBlank = [](std::string_view text) {
        return platform::text::trimmed(text, platform::text::Space::blanksAndBreaks).empty();
    };
    if (!question || isBlank(*question) || question->starts_with("--"))
        throw CommandError("podaj pytanie\n\n" + usage());
    const auto engine = arguments.option("--engine").value_or("claude-code");
    const auto meetingId = arguments.option("--meeting");
    // This returns the question, which is known already. But it also refuses unknown words. Otherwise, a
    // misspelt "--meeting" would be ignored and the latest meeting sent.
    arguments.remainingWord();
    const Program program = findProgram(engine);
    const auto store = openDatabase(LavenaPaths::databasePath());
    const Meeting meeting = findMeeting(*store, meetingId);
    const auto segments = store->segments(meeting.id);
    ChatSession chat(meeting.id);
    const double elapsed = meeting.endedAt.value_or(platform::Date::now()) - meeting.startedAt;
    const auto messages = chat.beginTurn(*question, segments, elapsed);
    platform::streams::writeStandardError(fmt::format("spotkanie {} „{}”, wypowiedzi: {}, program: {}\n",
                                                      meeting.id, meeting.title, segments.size(),
                                                      program.file.string()));

    const Stopwatch stopwatch;
    std::string streamed;
    const std::string answer =
        CLIChat::answer(program.engine, program.file, session.askModel, LavenaPrompt::systemPL, messages,
                        [&](std::string_view piece) {
                            streamed += piece;
                            platform::streams::writeOutput(withoutControlCharacters(piece));
                        });
    // After a lost connection, the AI program sends its answer again from the start. Print it whole then.
    if (streamed != answer)
        platform::streams::writeOutput((streamed.empty() ? "" : "\n\n") + withoutControlCharacters(answer));
    platform::streams::writeOutput("\n");
    platform::streams::writeStandardError(fmt::format("czas odpowiedzi: {:.1f} s\n", stopwatch.seconds()));
}

} // namespace lavena::cli
