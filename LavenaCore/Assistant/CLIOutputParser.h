#pragma once

#include "LavenaCore/Assistant/ChatEngine.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace lavena {

class JSONValue;

/// What one line of a local AI program's output means.
struct CLIEvent {
    enum class Case {
        ignored,
        delta,  ///< the next piece of the answer
        answer, ///< the whole answer so far
        error,  ///< the program's own error message
    };
    Case kind = Case::ignored;
    std::string text;

    bool operator==(const CLIEvent&) const = default;
};

/// Extracts the answer from the output of one run of a local AI program. Not thread-safe.
class CLIOutputParser {
public:
    explicit CLIOutputParser(ChatEngine engine) : engine_(engine) {}

    /// Interprets one line of output, without its line feed. Unknown lines are ignored. Gemini's lines are
    /// only collected, because they form a single document. Throws LineTooLong if that document gets too
    /// long.
    CLIEvent consume(std::string_view line);
    /// Must be called after the last line. Returns Gemini's answer or error; `ignored` for other programs.
    CLIEvent finish();

    /// Finds JSON documents in the output and skips the text around them. Returns the answer or the error
    /// from the last document that has one, or an `ignored` event if there is none. The last one counts,
    /// because an error before an answer was temporary, and an error after it means that the answer is
    /// incomplete. If `documentText` is given, it is set to the text of that document.
    static CLIEvent findLastResult(std::string_view output, std::string_view* documentText = nullptr);

    ChatEngine engine() const { return engine_; }
    const std::string& text() const { return text_; } ///< the answer so far
    /// The last error that the program reported, unless it recovered and completed its answer. If there is
    /// one, `text()` isn't a complete answer.
    const std::optional<std::string>& errorMessage() const { return errorMessage_; }

private:
    CLIEvent consumeClaudeCode(const JSONValue& event, std::string_view type);
    CLIEvent consumeCodex(const JSONValue& event, std::string_view type);
    CLIEvent setAnswer(std::string text);
    CLIEvent setError(std::string message);

    ChatEngine engine_;
    std::string text_;
    std::optional<std::string> errorMessage_;
    bool hasArrivedInPieces_ = false; ///< whether Claude Code has sent any piece before the whole answer
    /// Where the message that Claude Code is sending begins in `text_`. Empty between messages. After a lost
    /// connection, Claude Code sends the whole message again, either in pieces or at once in its last event.
    /// The repeated message replaces the part that had arrived.
    std::optional<std::size_t> openMessageStart_;
    std::string geminiOutput_; ///< all of Gemini's lines so far; together they form one JSON document
};

} // namespace lavena
