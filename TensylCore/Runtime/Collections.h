#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace tensyl {

/// Returns whether the text matches a pattern such as "*.json". Unlike in a shell, "*" and "?" also match "/"
/// and a leading ".".
bool matchesGlob(std::string_view text, std::string_view glob);
/// Returns the texts that match the pattern, in their original order.
std::vector<std::string> matching(const std::vector<std::string>& texts, std::string_view glob);

/// Returns each value once, in the order in which they first occur.
template<class T>
std::vector<T> orderedSet(const std::vector<T>& values) {
    std::unordered_set<T> seen;
    std::vector<T> result;
    for (const T& value : values)
        if (seen.insert(value).second) result.push_back(value);
    return result;
}

/// Splits the values into batches of `size`, which must be at least 1. The last batch may be shorter.
template<class T>
std::vector<std::vector<T>> batched(const std::vector<T>& values, std::size_t size) {
    std::vector<std::vector<T>> result;
    for (std::size_t start = 0; start < values.size(); start += size)
        result.emplace_back(values.begin() + start, values.begin() + std::min(start + size, values.size()));
    return result;
}

} // namespace tensyl
