#pragma once

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace tensyl {

/// Whether the text matches as with C's `fnmatch` without flags: "*" and "?" also match "/" and a leading
/// ".".
bool matchesGlob(std::string_view text, std::string_view glob);
/// The texts that match, in their order.
std::vector<std::string> matching(const std::vector<std::string>& texts, std::string_view glob);

/// The first of each value, in their order.
template<class T>
std::vector<T> orderedSet(const std::vector<T>& values) {
    std::unordered_set<T> seen;
    std::vector<T> result;
    for (const T& value : values)
        if (seen.insert(value).second) result.push_back(value);
    return result;
}

/// Pieces of `size` values, the last one maybe shorter. `size` must be at least 1.
template<class T>
std::vector<std::vector<T>> batched(const std::vector<T>& values, std::size_t size) {
    std::vector<std::vector<T>> result;
    for (std::size_t start = 0; start < values.size(); start += size)
        result.emplace_back(values.begin() + start, values.begin() + std::min(start + size, values.size()));
    return result;
}

} // namespace tensyl
