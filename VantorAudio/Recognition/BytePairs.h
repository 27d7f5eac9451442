#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace vantor {

/// The pairs that a byte-pair encoding merges, written "left right". The lowest rank comes first.
using PairRanks = std::unordered_map<std::string, int>;

/// Merges adjacent symbols until no pair has a rank. The symbols must be consecutive parts of one text.
std::vector<std::string_view> mergePairs(std::vector<std::string_view> symbols, const PairRanks& ranks);

} // namespace vantor
