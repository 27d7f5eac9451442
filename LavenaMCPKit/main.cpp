#include "LavenaCore/Storage/LavenaPaths.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaMCPKit/MCPServer.h"
#include "Platform/System/Environment.h"
#include "Platform/System/StandardStreams.h"

#include <memory>
#include <string>

namespace {

using platform::streams::writeStandardError;

/// Opens the database read-only. Creates an empty one first if there is none.
std::unique_ptr<lavena::TranscriptStore> openStore(const platform::Path& path) {
    if (!lavena::TranscriptStore::exists(path)) lavena::TranscriptStore(path, /*readOnly=*/false);
    return std::make_unique<lavena::TranscriptStore>(path, /*readOnly=*/true);
}

/// Answers requests until the client disconnects.
void serve(lavena::MCPServer& server) {
    platform::streams::InputLines requests(lavena::MCPServer::longestLine);
    while (const auto line = requests.next())
        if (const auto response = server.handleLine(*line))
            if (!platform::streams::writeOutput(*response + "\n")) return;
}

} // namespace

int main() {
    platform::ignoreBrokenPipes();
    const platform::Path path = lavena::LavenaPaths::databasePath();
    std::unique_ptr<lavena::TranscriptStore> store;
    try {
        store = openStore(path);
    } catch (const platform::Error& error) {
        writeStandardError("lavena-mcp: cannot open " + path.string() + ": " + error.what() + "\n");
        return 1;
    }
    lavena::MCPServer server(*store);
    writeStandardError("lavena-mcp: ready, database " + path.string() + "\n");
    try {
        serve(server);
    } catch (const platform::Error& error) {
        writeStandardError(std::string("lavena-mcp: ") + error.what() + "\n");
        return 1;
    }
}
