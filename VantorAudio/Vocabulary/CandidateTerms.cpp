#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include <algorithm>
#include <cmath>

namespace vantor {

namespace {

/// One or more words, joined for the search.
struct Query {
    std::string text;
    int spanLength;
    bool isCompound; ///< joined without spaces, as pieces of one word
    std::u32string letters = VocabularyText::comparable(text);
};

/// Returns the texts to compare with terms: the word alone, and joined with the following ones, both without
/// and with spaces. For "new" before "york", these are "new", "newyork" and "new york".
std::vector<Query> queriesFor(std::string_view word, std::span<const std::string> adjacent) {
    constexpr std::size_t minTripleLength = 6; // characters; shorter compounds of three words are ignored
    std::vector<Query> queries{{std::string(word), 1, false}};
    std::string compound(word), phrase(word);
    for (int i = 0; i < std::min(2, int(adjacent.size())) && !adjacent[std::size_t(i)].empty(); ++i) {
        compound += adjacent[std::size_t(i)];
        queries.push_back({compound, i + 2, true});
    }
    if (queries.back().spanLength == 3 && queries.back().letters.size() < minTripleLength) queries.pop_back();
    for (int i = 0; i < std::min(3, int(adjacent.size())); ++i) {
        phrase += " " + adjacent[std::size_t(i)];
        queries.push_back({phrase, i + 2, false});
    }
    return queries;
}

/// Returns the similarity of query and term, from 0 to 1. For a compound, it is lower the more their lengths
/// differ.
float similarityOf(const Query& query, std::u32string_view term) {
    const float similarity = VocabularyText::similarity(query.letters, term);
    if (!query.isCompound) return similarity;
    const std::size_t length = query.letters.size();
    return similarity *
           std::sqrt(float(std::min(length, term.size())) / float(std::max(length, term.size())));
}

} // namespace

std::vector<VocabularyRescorer::CandidateMatch>
VocabularyRescorer::findCandidateTermsForWord(std::string_view normalizedWord,
                                              std::span<const std::string> adjacentNormalized,
                                              float minSimilarity, float searchFloor) const {
    std::vector<CandidateMatch> matches;
    if (normalizedWord.empty()) return matches;
    const std::vector<Query> queries = queriesFor(normalizedWord, adjacentNormalized);
    const auto compare = [&](const Query& query, const CustomVocabularyTerm& term,
                             std::u32string_view letters) {
        const float similarity = similarityOf(query, letters);
        if (similarity >= term.minSimilarity.value_or(minSimilarity))
            matches.push_back({term, similarity, query.spanLength});
    };

    if (bkTree_) {
        const float maxDissimilarity = 1 - std::min(minSimilarity, searchFloor);
        for (const Query& query : queries) {
            const bool isPhrase = query.spanLength > 1 && !query.isCompound;
            const int maxDistance = ContextBiasingConstants::bkTreeMaxDistance + (isPhrase ? 1 : 0);
            // Turn the similarity into a number of edits: 0.8 allows one edit in five characters.
            const float allowed = maxDissimilarity * float(std::max<std::size_t>(query.letters.size(), 3));
            for (const auto& found :
                 bkTree_->search(query.text, int(std::clamp(allowed, 0.f, float(maxDistance)))))
                compare(query, found.term, VocabularyText::comparable(found.normalizedText));
        }
    } else {
        for (const CustomVocabularyTerm& term : vocabulary_.terms) {
            const Forms& forms = formsOf(term);
            if (forms.empty() || forms[0].matchedAlias) continue; // the term itself is empty once normalised
            const bool isOneWord = forms[0].wordCount == 1;
            for (const Query& query : queries)
                if (isOneWord == (query.spanLength == 1 || query.isCompound))
                    compare(query, term, forms[0].letters);
        }
    }
    std::ranges::stable_sort(matches, [](const CandidateMatch& a, const CandidateMatch& b) {
        return std::pair(a.similarity, a.spanLength) > std::pair(b.similarity, b.spanLength);
    });
    return matches;
}

} // namespace vantor
