#include "LavenaCore/Storage/LavenaPaths.h"
#include "LavenaCore/Storage/TranscriptStore.h"
#include "LavenaMCPKit/MCPServer.h"
#include "Platform/System/Environment.h"
#include "Platform/System/Files.h"

#include <iostream>
#include <string>

namespace {

/// Read-only; an empty database is made first where there is none yet.
std::unique_ptr<lavena::TranscriptStore> openStore(const platform::Path& path) {
    if (!platform::files::exists(path)) lavena::TranscriptStore(path, false);
    return std::make_unique<lavena::TranscriptStore>(path, true);
}

} // namespace

int main() {
    platform::ignoreBrokenPipes();
    std::ios::sync_with_stdio(false);
    const platform::Path path = lavena::LavenaPaths::databasePath();
    std::unique_ptr<lavena::TranscriptStore> store;
    try {
        store = openStore(path);
    } catch (const platform::Error& error) {
        std::cerr << "lavena-mcp: cannot open " << path.string() << ": " << error.what() << "\n";
        return 1;
    }
    lavena::MCPServer server(*store);
    std::cerr << "lavena-mcp: ready, database " << path.string() << "\n";

    std::string line;
    while (std::cout && std::getline(std::cin, line))
        if (const auto response = server.handleLine(line)) std::cout << *response + "\n" << std::flush;
}
