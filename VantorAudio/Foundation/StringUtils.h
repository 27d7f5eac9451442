#pragma once

#include <algorithm>
#include <cstddef>
#include <numeric>
#include <span>
#include <string_view>
#include <vector>

namespace vantor::StringUtils {

/// Returns how many elements must be inserted, removed or replaced to turn one list into the other.
template<class T, class Equal = std::equal_to<>>
int levenshteinDistance(std::span<const T> a, std::span<const T> b, const Equal& equal = {}) {
    /// After i passes of the outer loop, `row[j]` is the distance between the first i elements of `a` and the
    /// first j elements of `b`.
    std::vector<int> row(b.size() + 1);
    std::iota(row.begin(), row.end(), 0);
    for (std::size_t i = 0; i < a.size(); ++i) {
        int diagonal = row[0]; // `row[j]` of the previous pass
        ++row[0];
        for (std::size_t j = 0; j < b.size(); ++j) {
            const int removed = row[j + 1] + 1, inserted = row[j] + 1;
            const int replaced = diagonal + (equal(a[i], b[j]) ? 0 : 1);
            diagonal = row[j + 1];
            row[j + 1] = std::min({removed, inserted, replaced});
        }
    }
    return row.back();
}

/// Returns how many characters must be inserted, removed or replaced to turn one text into the other. For
/// "cat" and "cart", that is 1.
int levenshteinDistance(std::string_view a, std::string_view b);

} // namespace vantor::StringUtils
