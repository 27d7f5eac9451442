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

    /// Takes one line without its line feed, and ignores unknown ones. Gemini's lines form one document:
    /// throws LineTooLong if that gets too long.
    CLIEvent consume(std::string_view line);
    /// To be called once, after the last line.
    CLIEvent finish();

    /// Returns the answer or the error in the last JSON document that has one: an error before an answer was
    /// temporary, one after it means that the answer is incomplete. There may be other text around the
    /// documents. `place` is set to the document itself.
    static CLIEvent findLastResult(std::string_view output, std::string_view* place = nullptr);

    ChatEngine engine() const { return engine_; }
    const std::string& text() const { return text_; } ///< the answer so far
    /// The last error that the program reported, unless it recovered and completed its answer. It counts even
    /// if there is text.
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
    /// Where the message that Claude Code is still streaming begins in `text_`. If the connection is lost,
    /// the whole message is sent again, in pieces or with the result.
    std::optional<std::size_t> openMessageStart_;
    std::string raw_; ///< Gemini's output, which is one document
};

} // namespace lavena
