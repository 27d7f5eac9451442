#pragma once

#include "LavenaCore/Assistant/ChatEngine.h"

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace lavena {

class JSONValue;

/// What a line of a local AI program's output says.
struct CLIEvent {
    enum class Case {
        ignored,
        delta,  ///< a further piece of the answer
        answer, ///< the whole answer so far
        error,  ///< the program's own message
    };
    Case kind = Case::ignored;
    std::string text;

    bool operator==(const CLIEvent&) const = default;
};

/// Reads the output of one run of a local AI program. One thread at a time.
class CLIOutputParser {
public:
    explicit CLIOutputParser(ChatEngine engine) : engine_(engine) {}

    /// One line without its line feed. What it does not know it ignores. Gemini's lines are one document: it
    /// throws LineTooLong when that has no end.
    CLIEvent consume(std::string_view line);
    /// Once, after the last line.
    CLIEvent finish();

    /// What the last JSON document with an answer or an error says: an error before an answer was a passing
    /// trouble, after it the answer isn't whole. Notices may stand around them. `place` is where it stands.
    static CLIEvent documentIn(std::string_view output, std::string_view* place = nullptr);

    ChatEngine engine() const { return engine_; }
    const std::string& text() const { return text_; } ///< the answer so far
    /// The last error that the program reported, unless it came to an answer all the same. It counts even if
    /// there is text.
    const std::optional<std::string>& errorMessage() const { return errorMessage_; }

private:
    CLIEvent consumeClaudeCode(const JSONValue& event, std::string_view type);
    CLIEvent consumeCodex(const JSONValue& event, std::string_view type);
    CLIEvent answer(std::string text);
    CLIEvent error(std::string message);

    ChatEngine engine_;
    std::string text_;
    std::optional<std::string> errorMessage_;
    bool sawDelta_ = false;
    /// Where the message begins that Claude Code is still streaming. When the connection is lost in it, the
    /// whole message comes anew, in pieces or with the result.
    std::optional<std::size_t> unfinished_;
    std::string raw_; ///< Gemini's output, which is one document
};

} // namespace lavena
