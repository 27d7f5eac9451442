#include "VantorAudio/Recognition/BytePairs.h"

#include <limits>
#include <utility>

namespace vantor {

std::vector<std::string_view> mergePairs(std::vector<std::string_view> symbols, const PairRanks& ranks) {
    while (symbols.size() > 1) {
        int lowest = std::numeric_limits<int>::max();
        std::string_view left, right;
        for (std::size_t i = 0; i + 1 < symbols.size(); ++i) {
            const auto rank = ranks.find(std::string(symbols[i]) + " " + std::string(symbols[i + 1]));
            if (rank == ranks.end() || rank->second >= lowest) continue;
            lowest = rank->second;
            left = symbols[i];
            right = symbols[i + 1];
        }
        if (left.empty()) break;
        std::vector<std::string_view> merged;
        for (std::size_t i = 0; i < symbols.size(); ++i) {
            if (i + 1 < symbols.size() && symbols[i] == left && symbols[i + 1] == right) {
                // The symbols are neighbours in the original text, so a single view can cover both.
                merged.emplace_back(symbols[i].data(), left.size() + right.size());
                ++i;
            } else {
                merged.push_back(symbols[i]);
            }
        }
        symbols = std::move(merged);
    }
    return symbols;
}

} // namespace vantor
