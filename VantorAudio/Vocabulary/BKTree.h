#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"

#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// Finds the terms within a few edits of a word without comparing all of them. For this, a Burkhard-Keller
/// tree sorts the terms by their distances from each other. Ignores case. Immutable, so thread-safe.
class BKTree {
public:
    explicit BKTree(std::span<const CustomVocabularyTerm> terms);

    bool isEmpty() const { return nodes_.empty(); }
    int count() const { return int(nodes_.size()); }

    struct SearchResult {
        CustomVocabularyTerm term;
        std::string normalizedText; ///< the term in lower case
        int distance = 0;           ///< characters to insert, remove or replace
        bool operator==(const SearchResult&) const = default;
    };
    /// Returns the matches in no particular order.
    std::vector<SearchResult> search(std::string_view query, int maxDistance) const;

private:
    struct Node {
        CustomVocabularyTerm term;
        std::map<int, std::size_t> children; ///< by distance from this term, which is 0 for an equal text
    };
    std::vector<Node> nodes_; ///< the root first
};

} // namespace vantor
