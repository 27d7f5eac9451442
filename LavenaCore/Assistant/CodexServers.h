#pragma once

#include <string>
#include <string_view>

namespace lavena {

/// Returns the value of "mcp_servers" that turns off each MCP server in the text of Codex's config.toml;
/// empty if there is none. It must not name any other server: Codex would refuse to start.
std::string disabledServers(std::string_view settings);

} // namespace lavena
