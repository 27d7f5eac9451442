#include "VantorAudio/Vocabulary/BKTree.h"

#include "Platform/Text/Forms.h"
#include "VantorAudio/Foundation/StringUtils.h"

#include <algorithm>

namespace vantor {

using StringUtils::levenshteinDistance;

BKTree::BKTree(std::span<const CustomVocabularyTerm> terms) {
    nodes_.reserve(terms.size());
    for (const CustomVocabularyTerm& term : terms) {
        const std::size_t newNode = nodes_.size();
        std::size_t node = 0;
        while (node != newNode) {
            const int distance = levenshteinDistance(term.textLowercased, nodes_[node].term.textLowercased);
            // Go on to the child at this distance. If there is none, the new node becomes this child.
            node = nodes_[node].children.try_emplace(distance, newNode).first->second;
        }
        nodes_.push_back({term, {}});
    }
}

std::vector<BKTree::SearchResult> BKTree::search(std::string_view query, int maxDistance) const {
    std::vector<SearchResult> results;
    if (isEmpty()) return results;
    const std::string wanted = platform::text::lowercased(query);
    std::vector<std::size_t> toVisit{0};
    while (!toVisit.empty()) {
        const Node& node = nodes_[toVisit.back()];
        toVisit.pop_back();
        const int distance = levenshteinDistance(wanted, node.term.textLowercased);
        if (distance <= maxDistance) results.push_back({node.term, node.term.textLowercased, distance});
        // A child and all terms below it have the same distance from this node's term. By the triangle
        // inequality, they can only match if this distance and `distance` differ by at most `maxDistance`.
        for (auto child = node.children.lower_bound(std::max(0, distance - maxDistance));
             child != node.children.end() && child->first - distance <= maxDistance; ++child)
            toVisit.push_back(child->second);
    }
    return results;
}

} // namespace vantor
