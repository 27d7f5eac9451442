#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// The parts of a URL, exactly as written: percent-encoded, and in the original case.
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

    /// Returns whether scheme, host and port (443 or 80 by default) are the same, ignoring case.
    bool sameOrigin(const Url& other) const;
    bool operator==(const Url&) const = default;

    /// Percent-encodes everything except letters, digits, "-._~" and the characters in `keep`.
    static std::string encoded(std::string_view text, std::string_view keep = "");
    static std::string decoded(std::string_view text);
    /// Percent-encodes a path: keeps "/" and all other characters that are allowed in one.
    static std::string encodedPath(std::string_view path) { return encoded(path, "/!$&'()*+,;=:@"); }
    /// Returns the URL of a file: "file:///a%20b" for "/a b".
    static std::string ofFile(std::string_view path) { return "file://" + encodedPath(path); }
};

} // namespace platform
