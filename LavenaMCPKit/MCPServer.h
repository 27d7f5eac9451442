#pragma once

#include "LavenaCore/Json/JSONValue.h"
#include "LavenaCore/Transcripts/TranscriptFormatter.h"
#include "Platform/System/Error.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace lavena {

class TranscriptStore;

/// Answers the JSON-RPC requests of one AI client, one per line, from the transcript database. Keeps no state
/// between them. For one thread.
class MCPServer {
public:
    static constexpr std::array<std::string_view, 4> supportedProtocolVersions{"2025-11-25", "2025-06-18",
                                                                               "2025-03-26", "2024-11-05"};
    static constexpr std::string_view serverVersion = "0.1.0";

    /// The store must outlive the server.
    explicit MCPServer(TranscriptStore& store);

    /// The most characters that the utterances of one get_transcript answer may have.
    std::int64_t maxResultCharacters = 120000;

    /// In bytes. A request has a few hundred. Millions of values would take seconds and half a gigabyte.
    static constexpr std::size_t longestLine = 1 << 20;
    /// Returns the response, if the client expects one. A line beyond `longestLine` is a parse error.
    std::optional<std::string> handleLine(std::string_view line);
    std::optional<JSONValue> handleMessage(const JSONValue& message);

    static JSONValue result(const JSONValue& id, JSONValue result);
    static JSONValue error(const JSONValue& id, int code, std::string_view message);

    class ToolError : public platform::Error {
    public:
        enum class Case { meetingNotFound, missingArgument, unknownTool, noMeetings };
        /// `detail` is the meeting's id or the argument's name.
        explicit ToolError(Case kind, std::string_view detail = "");
        Case kind;
    };

    /// The tools as the client sees them.
    static const JSONValue& tools();
    /// Returns the tool's answer. Ignores arguments of the wrong type. Throws ToolError and StoreError.
    std::string callTool(std::string_view name, const JSONValue& arguments);

private:
    JSONValue toolResponse(const JSONValue& id, const JSONValue& parameters);
    std::string listMeetings(const JSONValue& arguments);
    std::string getTranscript(const JSONValue& arguments);
    std::string searchTranscripts(const JSONValue& arguments);

    TranscriptStore& store_;
    const TranscriptFormatter formatter_;
};

} // namespace lavena
