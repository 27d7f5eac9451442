#include "VantorAudio/Vocabulary/BKTree.h"

#include "Platform/Text/Forms.h"
#include "VantorAudio/Foundation/StringUtils.h"

#include <algorithm>

namespace vantor {

using StringUtils::levenshteinDistance;

BKTree::BKTree(std::span<const CustomVocabularyTerm> terms) {
    nodes_.reserve(terms.size());
    for (const CustomVocabularyTerm& term : terms) {
        const std::size_t added = nodes_.size();
        for (std::size_t at = 0; at < added;) {
            const int distance = levenshteinDistance(term.textLowercased, nodes_[at].term.textLowercased);
            at = nodes_[at].children.try_emplace(distance, added).first->second;
        }
        nodes_.push_back({term, {}});
    }
}

std::vector<BKTree::SearchResult> BKTree::search(std::string_view query, int maxDistance) const {
    std::vector<SearchResult> results;
    if (isEmpty()) return results;
    const std::string wanted = platform::text::lowercased(query);
    std::vector<std::size_t> open{0};
    while (!open.empty()) {
        const Node& node = nodes_[open.back()];
        open.pop_back();
        const int distance = levenshteinDistance(wanted, node.term.textLowercased);
        if (distance <= maxDistance) results.push_back({node.term, node.term.textLowercased, distance});
        // All terms below a child have the same distance from this one. By the triangle inequality, they are
        // too far from the query if their distance is outside this range.
        for (auto child = node.children.lower_bound(std::max(0, distance - maxDistance));
             child != node.children.end() && child->first - distance <= maxDistance; ++child)
            open.push_back(child->second);
    }
    return results;
}

} // namespace vantor
