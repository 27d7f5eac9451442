#include "LavenaCore/Assistant/CodexServers.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>
#include <vector>

namespace lavena {

namespace {

using Names = std::vector<std::string_view>;

/// Returns where a name or number without quotation marks ends.
std::size_t endOfName(std::string_view toml, std::size_t start) {
    return std::min(toml.find_first_of(" \t\r\n.=,[]{}#\"'", start), toml.size());
}

/// Returns where a quoted text ends. It begins and ends with one quotation mark, or with three.
std::size_t endOfText(std::string_view toml, std::size_t start) {
    const char quote = toml[start];
    const std::string one(1, quote), three(3, quote);
    const std::string end = toml.substr(start).starts_with(three) ? three : one;
    for (start += end.size(); start < toml.size() && !toml.substr(start).starts_with(end); ++start)
        if (quote == '"' && toml[start] == '\\') ++start;
    // Skip all quotation marks from here on. In """She said "no"""", the first one belongs to the text.
    return std::min(toml.find_first_not_of(quote, std::min(start, toml.size())), toml.size());
}

std::string_view unquoted(std::string_view name) {
    return name.front() == '"' || name.front() == '\'' ? name.substr(1, name.size() - 2) : name;
}

} // namespace

std::string valueDisablingAllServers(std::string_view settings) {
    // The servers' names are in the keys of the settings, which are in TOML. The same server may be written
    // as "[mcp_servers.mail]", "mcp_servers.mail.url = …" or "mcp_servers = {mail = {url = …}}". So this
    // reads all keys, and notes the names that follow "mcp_servers".

    /// The file itself, or a table or array that is open within a value.
    struct Level {
        char opening = 0;                    ///< '{' for an inline table, '[' for an array, 0 for the file
        Names tablePath = {};                ///< path of the current table, such as mcp_servers, mail
        Names key = {};                      ///< the names read so far in a key or heading
        std::optional<Names> valuePath = {}; ///< path of the value that is being read, if any
    };
    std::vector<Level> levels(1);
    std::map<std::string_view, std::string_view> servers; // names as written, by name without quotes
    const auto addServerIn = [&servers](const Names& path) {
        if (path.size() > 1 && unquoted(path[0]) == "mcp_servers")
            servers.emplace(unquoted(path[1]), path[1]);
    };
    for (std::size_t start = 0, end = 0; start < settings.size(); start = end) {
        Level& level = levels.back();
        const char character = settings[start];
        const bool isText = character == '"' || character == '\'';
        const std::size_t wordEnd = isText ? endOfText(settings, start) : endOfName(settings, start);
        end = start + 1;
        if (character == '#') {
            end = std::min(settings.find('\n', start), settings.size());
        } else if (wordEnd > start) {
            end = wordEnd;
            if (!level.valuePath) level.key.push_back(settings.substr(start, end - start));
        } else if (level.valuePath && character == '{') {
            levels.push_back({.opening = '{', .tablePath = *level.valuePath});
        } else if (level.valuePath && character == '[') {
            // The elements of an array are values with the same path.
            levels.push_back({.opening = '[', .valuePath = level.valuePath});
        } else if (levels.size() > 1 && (character == '}' || character == ']')) {
            levels.pop_back();
        } else if (character == ']' && !level.key.empty()) {
            // A heading such as "[mcp_servers.mail]" ends.
            level.tablePath = std::exchange(level.key, {});
            addServerIn(level.tablePath);
        } else if (character == '[') {
            // A heading begins.
            level.tablePath.clear();
        } else if (character == '=') {
            level.valuePath = level.tablePath;
            level.valuePath->insert(level.valuePath->end(), level.key.begin(), level.key.end());
            addServerIn(*level.valuePath);
        } else if ((level.opening == 0 && character == '\n') || (level.opening == '{' && character == ',')) {
            // The value ends, and the next key begins.
            level.key.clear();
            level.valuePath.reset();
        }
    }
    std::string disabled;
    for (const auto& [_, nameAsWritten] : servers)
        disabled.append(disabled.empty() ? "{" : ",").append(nameAsWritten).append("={enabled=false}");
    return disabled.empty() ? disabled : disabled + "}";
}

} // namespace lavena
