#pragma once

#include <string>
#include <string_view>

namespace lavena {

/// The value of "mcp_servers" that turns off each MCP server in the text of Codex's config.toml; empty where
/// there is none. One that isn't there must not be named: Codex would refuse to start.
std::string withoutServers(std::string_view settings);

} // namespace lavena
