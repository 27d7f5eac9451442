#include "LavenaCore/Assistant/StreamAccumulator.h"

#include "LavenaCore/Assistant/ClaudeError.h"
#include "LavenaCore/Assistant/ClaudeRequest.h"

#include <gmock/gmock.h>

#include <map>

using namespace lavena;

namespace {

/// Applies the events and returns the pieces of text that they added, with "|" after each.
std::string apply(StreamAccumulator& answer, std::initializer_list<const char*> events) {
    std::string pieces;
    for (const char* event : events)
        if (const auto piece = answer.apply(JSONValue::parse(event))) pieces += *piece + "|";
    return pieces;
}

TEST(StreamAccumulatorTests, AssemblesAnAnswer) {
    StreamAccumulator answer;
    EXPECT_EQ(
        apply(
            answer,
            {R"({"type":"message_start","message":{"id":"i","model":"m","usage":{"input_tokens":30,"output_tokens":1}}})",
             R"({"type":"content_block_start","index":1,"content_block":{"type":"text","text":""}})",
             R"({"type":"content_block_start","index":0,"content_block":{"type":"thinking"}})",
             R"({"type":"content_block_delta","index":0,"delta":{"type":"thinking_delta","thinking":"Hm"}})",
             R"({"type":"content_block_delta","index":0,"delta":{"type":"signature_delta","signature":"s"}})",
             R"({"type":"ping"})",
             R"({"type":"content_block_delta","index":1,"delta":{"type":"text_delta","text":"Hel"}})",
             R"({"type":"content_block_delta","index":1,"delta":{"type":"text_delta","text":"lo"}})",
             R"({"type":"content_block_delta","index":1,"delta":{"type":"citations_delta","citation":7}})",
             R"({"type":"content_block_delta","index":1,"delta":{"type":"text_delta"}})",
             R"({"type":"content_block_delta","index":3,"delta":{"type":"text_delta","text":"lost"}})",
             R"({"type":"content_block_stop","index":1})",
             R"({"type":"message_delta","delta":{"stop_reason":"end_turn"},"usage":{"output_tokens":12}})",
             R"({"type":"message_delta","delta":{"stop_reason":null},"usage":{"output_tokens":null}})",
             R"({"type":"message_stop"})"}),
        "Hel|lo||"); // the third piece has no text
    EXPECT_EQ(answer.text(), "Hello");
    EXPECT_EQ(JSONValue(answer.content()).serializedString(),
              R"([{"signature":"s","thinking":"Hm","type":"thinking"},)"
              R"({"citations":[7],"text":"Hello","type":"text"}])");
    EXPECT_EQ(answer.model(), "m");
    EXPECT_EQ(answer.stopReason(), "end_turn");
    EXPECT_TRUE(answer.finished());
    EXPECT_EQ(answer.inputTokens(), 30);
    EXPECT_EQ(answer.outputTokens(), 12);
    EXPECT_EQ(answer.cacheReadTokens(), 0);
}

TEST(StreamAccumulatorTests, IgnoresBrokenEvents) {
    StreamAccumulator answer;
    EXPECT_EQ(
        apply(answer, {"7", "{}", R"({"type":5})", R"({"type":"content_block_start","index":0})",
                       R"({"type":"content_block_start","index":1e300,"content_block":{"type":"text"}})",
                       R"({"type":"content_block_start","index":"0","content_block":{"type":"text"}})",
                       R"({"type":"content_block_delta","delta":{"type":"text_delta","text":"x"}})",
                       R"({"type":"message_start","message":[]})", R"({"type":"message_delta","usage":3})"}),
        "");
    EXPECT_TRUE(answer.content().empty());
    EXPECT_EQ(answer.outputTokens(), 0);
}

TEST(StreamAccumulatorTests, ThrowsErrorEvents) {
    StreamAccumulator answer;
    const auto failure = [&](const char* event) -> std::optional<ClaudeError> {
        try {
            answer.apply(JSONValue::parse(event));
        } catch (const ClaudeError& error) {
            return error;
        }
        return std::nullopt;
    };
    EXPECT_EQ(failure(R"({"type":"error","error":{"type":"overloaded_error","message":"busy"}})"),
              ClaudeError::stream("overloaded_error", "busy"));
    EXPECT_EQ(failure(R"({"type":"error"})"), ClaudeError::stream("error", ""));
}

TEST(StreamAccumulatorTests, FromBeforeAModelChangeOnlyTextIsSentBack) {
    // t: text, k: thinking, f: fallback (the mark of a model change), x: a block without a type
    const std::map<char, const char*> types{{'t', "text"}, {'k', "thinking"}, {'f', "fallback"}};
    const auto blocks = [&types](std::string_view kinds) {
        JSONValue::Array list;
        for (const char kind : kinds)
            if (kind == 'x')
                list.emplace_back(1);
            else
                list.push_back(JSONValue::object({{"type", types.at(kind)}, {"text", std::string(1, kind)}}));
        return list;
    };
    for (const auto& [given, kept] :
         {std::pair{"ktfkt", "tfkt"}, {"tfkfk", "tffk"}, {"kxt", "kxt"}, {"xkf", "f"}})
        EXPECT_EQ(StreamAccumulator::sanitizeForEcho(blocks(given)), blocks(kept)) << given;
}

TEST(ClaudeRequestTests, WritesTheBodyAsTheServiceExpectsIt) {
    ClaudeConfig config;
    const auto body = [&] { return ClaudeRequest::body(config, "S", {"message"}, true).serializedString(); };
    EXPECT_EQ(body(),
              R"({"cache_control":{"type":"ephemeral"},"fallbacks":"default","max_tokens":16000,)"
              R"("messages":["message"],"model":"claude-opus-5-5","output_config":{"effort":"medium"},)"
              R"("stream":true,"system":[{"cache_control":{"type":"ephemeral"},"text":"S","type":"text"}]})");
    config.serverFallbacks = false;
    EXPECT_THAT(body(), testing::Not(testing::HasSubstr("fallbacks")));
    EXPECT_EQ(ClaudeRequest::headers(config, "k").size(), 3u) << "without the one that allows fallbacks";
}

} // namespace
