#pragma once

#include <algorithm>
#include <cstddef>
#include <set>
#include <vector>

/// Helpers for lists of speaker turns and of labelled segments.
namespace lavena::Spans {

/// Sorts the spans by start. Those with equal starts keep their order.
template<class List>
void sortByStart(List& spans) {
    std::stable_sort(spans.begin(), spans.end(),
                     [](const auto& a, const auto& b) { return a.start < b.start; });
}

/// Returns the distinct values of a member, sorted.
template<class List, class Value>
std::vector<Value> distinct(const List& spans, Value List::value_type::*member) {
    std::set<Value> values;
    for (const auto& span : spans) values.insert(span.*member);
    return {values.begin(), values.end()};
}

/// Returns the index of a value in the result of `distinct`.
template<class Value>
std::size_t indexOf(const Value& value, const std::vector<Value>& sorted) {
    return static_cast<std::size_t>(std::lower_bound(sorted.begin(), sorted.end(), value) - sorted.begin());
}

} // namespace lavena::Spans
