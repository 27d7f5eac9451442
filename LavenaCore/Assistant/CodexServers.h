#pragma once

#include <string>
#include <string_view>

namespace lavena {

/// Returns a value for Codex's setting "mcp_servers" that turns off all of the user's MCP servers, such as
/// "{mail={enabled=false}}". Returns an empty text if there are none. `settings` is the text of the user's
/// config.toml. Codex refuses to start if the value names a server that isn't in there.
std::string valueDisablingAllServers(std::string_view settings);

} // namespace lavena
