#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace platform {

/// An address in its parts, all as they stand in the text (percent-encoded). Scheme and host keep their
/// letters.
struct Url {
    std::string scheme, userInfo, host;
    std::optional<int> port;
    std::string path;
    std::optional<std::string> query, fragment;

    /// Nothing for text that is no absolute address with a host, or holds blanks or control characters.
    static std::optional<Url> parse(std::string_view text);
    /// A reference such as "/a?b", "b/c" or "//host/x", seen from this address.
    std::optional<Url> resolving(std::string_view reference) const;
    std::string text() const;

    /// Scheme, host and port (443 and 80 filled in) agree, letter case aside.
    bool sameOrigin(const Url& other) const;
    bool operator==(const Url&) const = default;

    /// Encodes all but letters, digits, "-._~" and the characters of `keep`.
    static std::string encoded(std::string_view text, std::string_view keep = "");
    static std::string decoded(std::string_view text);
    /// Keeps "/" and what else a path may hold.
    static std::string encodedPath(std::string_view path) { return encoded(path, "/!$&'()*+,;=:@"); }
    /// "file:///a%20b" for "/a b".
    static std::string ofFile(std::string_view path) { return "file://" + encodedPath(path); }
};

} // namespace platform
