#include "LavenaCore/Assistant/CodexServers.h"

#include <algorithm>
#include <map>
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
    const std::string three(3, quote), end = toml.substr(start).starts_with(three) ? three : three.substr(2);
    for (start += end.size(); start < toml.size() && !toml.substr(start).starts_with(end); ++start)
        if (quote == '"' && toml[start] == '\\') ++start;
    // The text may itself end with a quotation mark or two.
    return std::min(toml.find_first_not_of(quote, std::min(start, toml.size())), toml.size());
}

std::string_view unquoted(std::string_view name) {
    return name.front() == '"' || name.front() == '\'' ? name.substr(1, name.size() - 2) : name;
}

} // namespace

std::string disabledServers(std::string_view settings) {
    // The servers' names are in the keys of the settings, which are in TOML. The same server may be written
    // as "[mcp_servers.mail]", "mcp_servers.mail.url = …" or "mcp_servers = {mail = {url = …}}". So this
    // reads all keys, and notes the names that follow "mcp_servers".
    // A level is the file itself, or a table or array that is open within a value.
    struct Level {
        char opening = 0; ///< '{' for an inline table, '[' for an array, 0 for the file
        /// The names of the current table and of the current key. At the "=", the table's names are put in
        /// front of the key's.
        Names table, key;
        bool inValue = false;
    };
    std::vector<Level> levels(1);
    std::map<std::string_view, std::string_view> servers; // names as written, by names without quotes
    const auto note = [&servers](const Names& path) {
        if (path.size() > 1 && unquoted(path[0]) == "mcp_servers")
            servers.emplace(unquoted(path[1]), path[1]);
    };
    for (std::size_t start = 0, end = 0; start < settings.size(); start = end) {
        Level& level = levels.back();
        const char character = settings[start];
        end = start + 1;
        if (character == '#') {
            end = std::min(settings.find('\n', start), settings.size());
        } else if (const bool isText = character == '"' || character == '\'';
                   isText || endOfName(settings, start) > start) {
            end = isText ? endOfText(settings, start) : endOfName(settings, start);
            if (!level.inValue) level.key.push_back(settings.substr(start, end - start));
        } else if (level.inValue && (character == '{' || character == '[')) {
            // A table or an array begins inside the value.
            levels.push_back(
                {character, level.key, character == '[' ? level.key : Names(), character == '['});
        } else if (levels.size() > 1 && (character == '}' || character == ']')) {
            levels.pop_back();
        } else if (character == ']' && !level.key.empty()) {
            // A heading such as "[mcp_servers.mail]" ends.
            level.table = std::exchange(level.key, {});
            note(level.table);
        } else if (character == '[') {
            // A heading begins.
            level.table.clear();
        } else if (character == '=') {
            level.key.insert(level.key.begin(), level.table.begin(), level.table.end());
            level.inValue = true;
            note(level.key);
        } else if (character == (levels.size() == 1 ? '\n' : ',') && level.opening != '[') {
            // The value ends, and the next key begins.
            level.key.clear();
            level.inValue = false;
        }
    }
    std::string value;
    for (const auto& [name, written] : servers)
        value.append(value.empty() ? "{" : ",").append(written).append("={enabled=false}");
    return value.empty() ? value : value + "}";
}

} // namespace lavena
