#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// The parts of a URL, all as in the text: percent-encoded, and in the original case.
struct Url {
    std::string scheme, userInfo, host;
    std::optional<int> port;
    std::string path;
    std::optional<std::string> query, fragment;

    /// Returns nullopt unless the text is an absolute URL with a host, without spaces or control characters.
    static std::optional<Url> parse(std::string_view text);
    /// Resolves a reference such as "/a?b", "b/c" or "//host/x" relative to this URL.
    std::optional<Url> resolving(std::string_view reference) const;
    std::string text() const;

    /// Compares scheme, host and port (443 or 80 by default), ignoring case.
    bool sameOrigin(const Url& other) const;
    bool operator==(const Url&) const = default;

    /// Percent-encodes everything except letters, digits, "-._~" and the characters in `keep`.
    static std::string encoded(std::string_view text, std::string_view keep = "");
    static std::string decoded(std::string_view text);
    /// Keeps "/" and all other characters that are allowed in a path.
    static std::string encodedPath(std::string_view path) { return encoded(path, "/!$&'()*+,;=:@"); }
    /// "file:///a%20b" for "/a b".
    static std::string ofFile(std::string_view path) { return "file://" + encodedPath(path); }
};

} // namespace platform
