#include "VantorAudio/Vocabulary/VocabularyRescorer.h"

#include <algorithm>
#include <cmath>

namespace vantor {

namespace {

/// One or more of the transcript's words, to be compared with terms. Several words are joined with spaces to
/// a phrase ("new york"), or without them to a single word that the recogniser may have split ("newyork").
struct Query {
    enum class Kind { word, phrase, rejoinedWord };

    std::string text;
    int spanLength; ///< words of the transcript
    Kind kind;
    std::u32string letters = VocabularyText::characterCodes(text); ///< the characters of `text`
};

/// Returns the texts to compare with terms: "new", "newyork" and "new york" for "new" before "york".
std::vector<Query> queriesFor(std::string_view word, std::span<const std::string> adjacent) {
    constexpr int maxRejoinedWords = 3, maxPhraseWords = 4;
    constexpr std::size_t minTripleLength = 6; // characters; three words that are shorter aren't rejoined
    const int available = 1 + int(adjacent.size());
    std::vector<Query> queries{{.text = std::string(word), .spanLength = 1, .kind = Query::Kind::word}};
    std::string rejoined(word), phrase(word);
    for (int count = 2; count <= std::min(maxRejoinedWords, available); ++count) {
        const std::string& next = adjacent[std::size_t(count - 2)];
        if (next.empty()) break;
        rejoined += next;
        queries.push_back({.text = rejoined, .spanLength = count, .kind = Query::Kind::rejoinedWord});
    }
    if (queries.back().spanLength == 3 && queries.back().letters.size() < minTripleLength) queries.pop_back();
    for (int count = 2; count <= std::min(maxPhraseWords, available); ++count) {
        phrase += " " + adjacent[std::size_t(count - 2)];
        queries.push_back({.text = phrase, .spanLength = count, .kind = Query::Kind::phrase});
    }
    return queries;
}

/// Returns the similarity of query and term, from 0 to 1. A rejoined word may contain more than the term, so
/// a difference in length lowers its similarity further.
float similarityOf(const Query& query, std::u32string_view term) {
    const float similarity = VocabularyText::similarity(query.letters, term);
    if (query.kind != Query::Kind::rejoinedWord) return similarity;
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
        // The tree must find the matches of all terms, also of those that require less than `minSimilarity`.
        const float maxDissimilarity = 1 - std::min(minSimilarity, searchFloor);
        for (const Query& query : queries) {
            const int extraForPhrase = query.kind == Query::Kind::phrase ? 1 : 0;
            const int maxDistance = ContextBiasingConstants::bkTreeMaxDistance + extraForPhrase;
            // Turn the similarity into a number of edits: 0.8 allows one edit in five characters. Queries of
            // one or two characters are allowed as many as those of three.
            const float edits = maxDissimilarity * float(std::max<std::size_t>(query.letters.size(), 3));
            const int searchDistance = int(std::clamp(edits, 0.f, float(maxDistance)));
            for (const auto& found : bkTree_->search(query.text, searchDistance))
                compare(query, found.term, VocabularyText::characterCodes(found.normalizedText));
        }
    } else {
        for (const CustomVocabularyTerm& term : vocabulary_.terms) {
            // This search ignores aliases. The first form is the term itself, unless nothing was left of the
            // term when it was normalised. Then an alias comes first.
            const Forms& forms = formsOf(term);
            if (forms.empty() || forms[0].matchedAlias) continue;
            // Compare phrases only with terms of several words, and single words only with terms of one word.
            const bool isPhraseTerm = forms[0].wordCount > 1;
            for (const Query& query : queries)
                if ((query.kind == Query::Kind::phrase) == isPhraseTerm)
                    compare(query, term, forms[0].letters);
        }
    }
    std::ranges::stable_sort(matches, [](const CandidateMatch& a, const CandidateMatch& b) {
        return std::pair(a.similarity, a.spanLength) > std::pair(b.similarity, b.spanLength);
    });
    return matches;
}

} // namespace vantor
