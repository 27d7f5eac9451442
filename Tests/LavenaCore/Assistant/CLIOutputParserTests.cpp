#include "LavenaCore/Assistant/CLIOutputParser.h"

#include <gmock/gmock.h>

using namespace lavena;

namespace {

/// Returns what the parser makes of the lines: an event for each line and one for the end, then the text and
/// the error. "-" stands for an ignored line, "+a" for the piece "a" of the answer, "=a" for the whole answer
/// "a", and "!a" for the error "a".
std::string read(ChatEngine engine, std::initializer_list<const char*> lines) {
    CLIOutputParser parser(engine);
    std::string events;
    const auto add = [&](const CLIEvent& event) {
        constexpr const char* marks[] = {"-", "+", "=", "!"}; // in the order of CLIEvent::Case
        events += marks[static_cast<int>(event.kind)] + event.text + " ";
    };
    for (const char* line : lines) add(parser.consume(line));
    add(parser.finish());
    return events + "text:" + parser.text() + " error:" + parser.errorMessage().value_or("none");
}

#define DELTA(type, text)                                                                                    \
    R"({"type":"stream_event","event":{"type":")" type R"(","delta":{"type":"text_delta","text":")" text     \
    R"("}}})"

TEST(CLIOutputParserTests, ReadsClaudeCode) {
    const auto claude = ChatEngine::claudeCode;
    // For each line, and for the end: "-" nothing, "+a" a piece, "=a" the whole answer, "!a" an error.
    EXPECT_EQ(read(claude, {"{oops", "7", R"({"type":"system"})", DELTA("content_block_delta", "a"),
                            DELTA("content_block_stop", "x"), DELTA("content_block_delta", "b") "\r",
                            R"({"type":"result","result":"other"})"}),
              "- - - +a - +b - - text:ab error:none");
    EXPECT_EQ(read(claude, {R"({"type":"result","is_error":"no","result":"all"})"}),
              "=all - text:all error:none");
    EXPECT_EQ(read(claude, {DELTA("content_block_delta", "a"), R"({"type":"result","is_error":true})"}),
              "+a !error - text:a error:error");
    EXPECT_EQ(read(claude, {R"({"type":"result","is_error":true,"subtype":"s"})"}), "!s - text: error:s");
    EXPECT_EQ(read(claude, {R"({"type":"result","is_error":true,"subtype":"s","errors":["e"]})"}),
              "!e - text: error:e");
}

TEST(CLIOutputParserTests, ReplacesAnAnswerThatClaudeCodeStartsAgain) {
    const auto claude = ChatEngine::claudeCode;
    const char* const start = R"({"type":"stream_event","event":{"type":"message_start"}})";
    const char* const end = R"({"type":"stream_event","event":{"type":"message_delta"}})";
    const char* const half = DELTA("content_block_delta", "a");
    const char* const whole = DELTA("content_block_delta", "ab");
    const char* const result = R"({"type":"result","result":"ab"})";
    // For each line, and for the end: "-" nothing, "+a" a piece, "=a" the whole answer, "!a" an error.
    EXPECT_EQ(read(claude, {start, half, start, whole, end, result}), "- +a - +ab - - - text:ab error:none");
    EXPECT_EQ(read(claude, {start, half, result}), "- +a =ab - text:ab error:none");
    EXPECT_EQ(read(claude, {start, half, R"({"type":"result","subtype":"s"})"}), "- +a !s - text:a error:s");
    // An answer that has reached its end isn't replaced, but continued.
    EXPECT_EQ(read(claude, {start, half, end, start, whole, end, result}),
              "- +a - - +ab - - - text:aab error:none");
}

TEST(CLIOutputParserTests, ReadsCodex) {
    // For each line, and for the end: "-" nothing, "+a" a piece, "=a" the whole answer, "!a" an error.
    EXPECT_EQ(
        read(ChatEngine::codex, {R"({"type":"item.completed","item":{"type":"agent_message","text":"a"}})",
                                 R"({"type":"item.completed","item":{"type":"reasoning","text":"x"}})",
                                 R"({"type":"item.completed","item":{"type":"agent_message","text":"b"}})"}),
        "=a - =a\n\nb - text:a\n\nb error:none");
    EXPECT_EQ(
        read(
            ChatEngine::codex,
            {R"({"type":"item.completed","item":{"type":"agent_message","phase":"commentary","text":"a"}})",
             R"({"type":"item.completed","item":{"type":"agent_message","phase":"final_answer","text":"b"}})"}),
        "=a =b - text:b error:none");
    EXPECT_EQ(read(ChatEngine::codex, {R"({"type":"error"})", R"({"type":"error","message":"m"})",
                                       R"({"type":"turn.failed","error":{"message":"e"},"message":"m"})"}),
              "!error !m !e - text: error:e");
    const char* const answer = R"({"type":"item.completed","item":{"type":"agent_message","text":"a"}})";
    const char* const trouble = R"({"type":"error","message":"Reconnecting... 1/5"})";
    const char* const completed = R"({"type":"turn.completed"})";
    EXPECT_EQ(read(ChatEngine::codex, {trouble, answer, completed}),
              "!Reconnecting... 1/5 =a - - text:a error:none");
    EXPECT_EQ(read(ChatEngine::codex, {trouble, completed}),
              "!Reconnecting... 1/5 - - text: error:Reconnecting... 1/5");
}

TEST(CLIOutputParserTests, ReadsGemini) {
    const auto gemini = ChatEngine::gemini;
    EXPECT_EQ(read(gemini, {"Note", "{oops", R"({"response":"Hi"})"}), "- - - =Hi text:Hi error:none");
    EXPECT_EQ(read(gemini, {"{", R"("response":"x",)", R"("error":{"message":"e"}})"}),
              "- - - !e text: error:e");
    EXPECT_EQ(read(gemini, {R"({"level":"info"})", R"(Note {"response":"Hi"} and)", "more"}),
              "- - - =Hi text:Hi error:none");
    EXPECT_EQ(read(gemini, {R"(Retrying: [{"error":{"message":"quota"}}])", R"({"response":"Hi"})"}),
              "- - =Hi text:Hi error:none");
    EXPECT_EQ(read(gemini, {R"({"response":"Hi"})", R"({"error":{"message":"lost"}})"}),
              "- - !lost text: error:lost");
    EXPECT_EQ(read(gemini, {"", R"({"a":1})", " "}), R"(- - - ={"a":1} text:{"a":1} error:none)");
    EXPECT_EQ(read(gemini, {" "}), "- - text: error:none");
    EXPECT_EQ(read(ChatEngine::api, {R"({"type":"result","result":"x"})"}), "- - text: error:none");
}

} // namespace
