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

/// Lets an AI program read the transcripts, through the Model Context Protocol. Answers JSON-RPC requests,
/// one per line, from the database. Keeps no state between requests. Use it from one thread.
class MCPServer {
public:
    /// The protocol's versions, newest first. Clients that ask for an unknown version are offered the first.
    static constexpr std::array<std::string_view, 4> supportedProtocolVersions{"2025-11-25", "2025-06-18",
                                                                               "2025-03-26", "2024-11-05"};
    static constexpr std::string_view serverVersion = "0.1.0";

    /// The store must outlive the server.
    explicit MCPServer(TranscriptStore& store);

    /// The most characters of a transcript in one answer. The client can request the rest.
    std::int64_t maxResultCharacters = 120000;

    /// The longest accepted request, in bytes: 1 MB. Requests usually have a few hundred bytes. Parsing one
    /// with millions of values would take seconds and half a gigabyte of memory.
    static constexpr std::size_t longestLine = 1 << 20;
    /// Returns the response to a request, or nothing if the client expects none. A line longer than
    /// `longestLine` is answered with a parse error.
    std::optional<std::string> handleLine(std::string_view line);
    /// Returns the response to a request that is already parsed, or nothing if the client expects none.
    std::optional<JSONValue> handleMessage(const JSONValue& message);

    /// Builds the response to the request with this id, if it succeeded.
    static JSONValue result(const JSONValue& id, JSONValue result);
    /// Builds the response to the request with this id, if it failed. `code` is an error code of JSON-RPC.
    static JSONValue error(const JSONValue& id, int code, std::string_view message);

    /// Thrown if a tool can't do what the client asked for.
    class ToolError : public platform::Error {
    public:
        enum class Case { meetingNotFound, missingArgument, unknownTool, noMeetings };
        /// `detail` is the id of the missing meeting or the name of the missing argument.
        explicit ToolError(Case kind, std::string_view detail = "");
        Case kind;
    };

    /// Returns the descriptions of the tools, as the client gets them.
    static const JSONValue& tools();
    /// Runs a tool and returns its answer. Ignores arguments of the wrong type. Throws ToolError and
    /// StoreError.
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
