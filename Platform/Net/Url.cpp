#include "Platform/Net/Url.h"

#include <curl/curl.h>

#include <algorithm>
#include <charconv>

namespace platform {

namespace {

bool isLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool isDigit(char c) { return c >= '0' && c <= '9'; }

bool isScheme(std::string_view text) {
    return !text.empty() && isLetter(text[0]) && std::all_of(text.begin(), text.end(), [](char c) {
        return isLetter(c) || isDigit(c) || c == '+' || c == '-' || c == '.';
    });
}

/// Returns what follows the first `separator`, and removes it from the text, together with the separator.
/// With '?', returns "b" for "a?b", and the text becomes "a".
std::optional<std::string> takePartAfter(std::string_view& text, char separator) {
    const auto position = text.find(separator);
    if (position == std::string_view::npos) return std::nullopt;
    std::string rest(text.substr(position + 1));
    text = text.substr(0, position);
    return rest;
}

/// Resolves "." and ".." in a path: "/a/./b/../c" becomes "/a/c".
std::string withoutDotSegments(std::string_view path) {
    std::string result;
    while (!path.empty()) {
        const auto end = std::min(path.find('/', 1), path.size());
        const std::string_view segment = path.substr(0, end);
        path.remove_prefix(end);
        if (segment == "/." || segment == "/..") {
            const std::size_t previousSegment = std::min(result.rfind('/'), result.size());
            if (segment == "/..") result.erase(previousSegment);
            if (path.empty()) result += '/';
        } else {
            result += segment;
        }
    }
    return result;
}

bool equalsIgnoringCase(std::string_view a, std::string_view b) {
    return a.size() == b.size() && curl_strnequal(a.data(), b.data(), a.size());
}

int portOf(const Url& url) { return url.port.value_or(equalsIgnoringCase(url.scheme, "https") ? 443 : 80); }

} // namespace

std::optional<Url> Url::parse(std::string_view text) {
    if (std::any_of(text.begin(), text.end(), [](unsigned char c) { return c <= ' ' || c == 0x7f; }))
        return std::nullopt;
    Url url;
    const auto schemeEnd = text.find("://");
    if (schemeEnd == std::string_view::npos || !isScheme(text.substr(0, schemeEnd))) return std::nullopt;
    url.scheme = text.substr(0, schemeEnd);
    text.remove_prefix(schemeEnd + 3);
    url.fragment = takePartAfter(text, '#');
    url.query = takePartAfter(text, '?');

    std::string_view authority = text.substr(0, text.find('/'));
    url.path = text.substr(authority.size());
    if (const auto at = authority.rfind('@'); at != std::string_view::npos) {
        url.userInfo = authority.substr(0, at);
        authority.remove_prefix(at + 1);
    }
    // The colons in "[::1]" don't start a port.
    const auto colon = authority.find(':', authority.starts_with('[') ? authority.find(']') : 0);
    if (colon != std::string_view::npos) {
        const std::string_view digits = authority.substr(colon + 1);
        if (!digits.empty()) {
            int port = 0;
            const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), port);
            if (error != std::errc() || end != digits.data() + digits.size() || port < 0 || port > 65535)
                return std::nullopt;
            url.port = port;
        }
    }
    url.host = authority.substr(0, colon);
    if (url.host.empty() || (url.host[0] == '[' && url.host.back() != ']')) return std::nullopt;
    return url;
}

std::optional<Url> Url::resolving(std::string_view reference) const {
    // A reference with a scheme, such as "https:", is a complete URL.
    const auto delimiter = reference.find_first_of(":/?#");
    if (delimiter != std::string_view::npos && reference[delimiter] == ':' &&
        isScheme(reference.substr(0, delimiter)))
        return parse(reference);
    if (reference.starts_with("//")) return parse(scheme + ":" + std::string(reference));

    Url url = *this;
    url.fragment = takePartAfter(reference, '#');
    const auto newQuery = takePartAfter(reference, '?');
    const bool isOnlyFragment = !newQuery && reference.empty(); // such as "#b"
    if (!isOnlyFragment) url.query = newQuery;
    if (reference.starts_with('/'))
        url.path = withoutDotSegments(reference);
    else if (!reference.empty())
        url.path = withoutDotSegments((path.empty() ? "/" : path.substr(0, path.rfind('/') + 1)) +
                                      std::string(reference));
    return parse(url.text());
}

std::string Url::text() const {
    std::string text = scheme + "://";
    if (!userInfo.empty()) text += userInfo + "@";
    text += host;
    if (port) text += ":" + std::to_string(*port);
    text += path;
    if (query) text += "?" + *query;
    if (fragment) text += "#" + *fragment;
    return text;
}

bool Url::sameOrigin(const Url& other) const {
    return equalsIgnoringCase(scheme, other.scheme) && equalsIgnoringCase(host, other.host) &&
           portOf(*this) == portOf(other);
}

std::string Url::encoded(std::string_view text, std::string_view keep) {
    constexpr char digits[] = "0123456789ABCDEF";
    std::string result;
    for (const char c : text) {
        if (isLetter(c) || isDigit(c) || std::string_view("-._~").find(c) != std::string_view::npos ||
            keep.find(c) != std::string_view::npos) {
            result += c;
        } else {
            const auto byte = static_cast<unsigned char>(c);
            result += {'%', digits[byte >> 4], digits[byte & 15]};
        }
    }
    return result;
}

std::string Url::decoded(std::string_view text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        unsigned char byte = 0;
        const char* digits = text.data() + i + 1;
        if (text[i] == '%' && i + 2 < text.size() &&
            std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
            result += char(byte);
            i += 2;
        } else {
            result += text[i];
        }
    }
    return result;
}

} // namespace platform
