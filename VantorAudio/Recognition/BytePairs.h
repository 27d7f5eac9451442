#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace vantor {

/// The pairs that a byte-pair encoding joins, written "left right"; the lowest rank comes first.
using PairRanks = std::unordered_map<std::string, int>;

/// Joins neighbours until none of them are a pair that has a rank. The symbols are parts of one text, one
/// behind the other.
std::vector<std::string_view> mergePairs(std::vector<std::string_view> symbols, const PairRanks& ranks);

} // namespace vantor
