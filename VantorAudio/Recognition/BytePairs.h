#pragma once

#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace vantor {

/// The rules of a byte-pair encoding, which builds tokens by merging pairs of symbols. A pair is written
/// "left right". The pair with the lowest rank is merged first.
using PairRanks = std::unordered_map<std::string, int>;

/// Merges adjacent symbols until no pair has a rank. With only the pair "l o", the symbols "l", "o" and "w"
/// become "lo" and "w". The symbols must be consecutive parts of one text, because the results are views into
/// it.
std::vector<std::string_view> mergePairs(std::vector<std::string_view> symbols, const PairRanks& ranks);

} // namespace vantor
