#pragma once

#include <string>
#include <vector>

namespace test {

/// Returns an answer of the Messages API, streamed in these pieces. It has used 5 tokens of input, 7 from the
/// cache and 3 of output.
inline std::string answerEvents(const std::vector<std::string>& pieces,
                                const std::string& stopReason = "end_turn") {
    std::string events =
        R"(data: {"type":"message_start","message":{"usage":{"input_tokens":5,"cache_read_input_tokens":7}}})"
        "\n\n"
        R"(data: {"type":"content_block_start","index":0,"content_block":{"type":"text","text":""}})"
        "\n\n";
    for (const std::string& piece : pieces)
        events += R"(data: {"type":"content_block_delta","index":0,"delta":{"type":"text_delta","text":")" +
                  piece + "\"}}\n\n";
    return events + R"(data: {"type":"message_delta","delta":{"stop_reason":")" + stopReason +
           R"("},"usage":{"output_tokens":3}})"
           "\n\n"
           "data: {\"type\":\"message_stop\"}\n\n";
}

} // namespace test
