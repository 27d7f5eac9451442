#include "VantorAudio/Vocabulary/RecognizedVocabularySpans.h"

#include "VantorAudio/Vocabulary/VocabularyText.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace vantor::Rescoring {

namespace {

constexpr double tolerance = 0.001; ///< seconds, against rounding errors

/// Returns whether a term may wrongly match a shorter one next to the words to replace. In "Acme clout", for
/// example, the term "Acme Cloud" might replace "clout", because its first word is heard just before. This
/// can happen if the term begins with the shorter one, but the words don't. With reverse iterators, compares
/// the ends.
template<class Iterator>
bool mayMatchNeighbour(Iterator term, Iterator shorterBegin, Iterator shorterEnd, Iterator wordsBegin,
                       Iterator wordsEnd) {
    const auto count = shorterEnd - shorterBegin;
    return std::equal(shorterBegin, shorterEnd, term) &&
           !std::equal(shorterBegin, shorterEnd, wordsBegin,
                       wordsBegin + std::min(count, wordsEnd - wordsBegin));
}

} // namespace

int wholeFrames(double frames) {
    constexpr double limit = 1e9;
    return std::isnan(frames) ? 0 : int(std::clamp(frames, -limit, limit));
}

RecognizedVocabularySpans recognizedVocabularySpans(std::span<const TimedWord> words,
                                                    std::span<const CustomVocabularyTerm> terms) {
    std::map<std::size_t, std::set<std::string>> keysByLength;
    for (const CustomVocabularyTerm& term : terms) {
        std::string key = VocabularyText::lexicalForm(term.text);
        const std::size_t length = VocabularyText::words(key).size();
        if (length > 0 && length <= words.size()) keysByLength[length].insert(std::move(key));
    }
    std::vector<std::string> wordKeys;
    for (const TimedWord& word : words) wordKeys.push_back(VocabularyText::lexicalForm(word.word));

    RecognizedVocabularySpans recognized;
    std::set<IndexRange> spans;
    for (const auto& [length, keys] : keysByLength)
        for (std::size_t start = 0; start + length <= words.size(); ++start) {
            const std::string phrase =
                VocabularyText::joinedWords(std::span(wordKeys).subspan(start, length));
            const IndexRange span{int(start), int(start + length)};
            const auto addIfTerm = [&](const std::string& key) {
                if (!keys.contains(key)) return;
                spans.insert(span);
                recognized.byTerm[key].push_back(span);
            };
            addIfTerm(phrase);
            // A possessive counts as its term: "Acme's" as "Acme", "bosses'" as "bosses".
            if (phrase.size() > 2 && phrase.ends_with("'s"))
                addIfTerm(phrase.substr(0, phrase.size() - 2));
            else if (phrase.size() > 2 && phrase.ends_with("s'"))
                addIfTerm(phrase.substr(0, phrase.size() - 1));
        }
    recognized.spans.assign(spans.begin(), spans.end());
    return recognized;
}

bool preservesRecognizedSpans(const CTCMatchCandidate& candidate, const RecognizedVocabularySpans& recognized,
                              std::span<const TimedWord> words) {
    if (candidate.spanIndices.empty()) return false;
    const IndexRange replaced{candidate.spanIndices.front(), candidate.spanIndices.back() + 1};
    const std::string replacement = VocabularyText::lettersAndNumbers(VocabularyText::lexicalForm(
        VocabularyText::preservingPossessive(candidate.vocabTerm, candidate.originalPhrase)));
    return std::ranges::all_of(recognized.spans, [&](const IndexRange& span) {
        if (!span.overlaps(replaced)) return true;
        if (!replaced.contains(span)) return false;
        std::string letters;
        for (int i = span.begin; i < span.end; ++i) letters += words[std::size_t(i)].word;
        letters = VocabularyText::lettersAndNumbers(VocabularyText::lexicalForm(letters));
        if (letters.empty()) return true;
        // The recognised term must reappear at the same edge of the replacement.
        for (std::size_t at = replacement.find(letters); at != replacement.npos;
             at = replacement.find(letters, at + 1))
            if ((at == 0) == (span.begin == replaced.begin) &&
                (at + letters.size() == replacement.size()) == (span.end == replaced.end))
                return true;
        return false;
    });
}

SearchWindow protectedSearchWindow(const CTCMatchCandidate& candidate, std::span<const TimedWord> words,
                                   const RecognizedVocabularySpans& recognized, double frameDuration,
                                   int frameCount, double marginSeconds) {
    const double start = candidate.spanStartTime, end = candidate.spanEndTime;
    const int margin = wholeFrames(marginSeconds / frameDuration);
    SearchWindow window{{std::max(wholeFrames(start / frameDuration) - margin, 0),
                         std::min(wholeFrames(end / frameDuration) + margin, frameCount)}};
    const auto clampEnd = [&] { window.frames.end = std::max(window.frames.begin, window.frames.end); };
    if (candidate.spanIndices.empty()) {
        clampEnd();
        return window;
    }

    const IndexRange replaced{candidate.spanIndices.front(), candidate.spanIndices.back() + 1};
    const std::string term = VocabularyText::lexicalForm(candidate.vocabTerm);
    const auto termWords = VocabularyText::words(term);
    std::string original;
    for (int i = replaced.begin; i < replaced.end; ++i)
        original += VocabularyText::lexicalForm(words[std::size_t(i)].word) + " ";
    const auto originalWords = VocabularyText::words(original);

    // The terms in the transcript whose sound must not count for this term. If the words already contain this
    // very term, the window is empty, and nothing is found.
    std::vector<IndexRange> protectedRanges;
    for (const auto& [key, ranges] : recognized.byTerm) {
        if (key == term) {
            for (const IndexRange& range : ranges)
                if (range.overlaps(replaced)) return {{window.frames.begin, window.frames.begin}, false};
            protectedRanges.insert(protectedRanges.end(), ranges.begin(), ranges.end());
            continue;
        }
        const auto shorter = VocabularyText::words(key);
        if (shorter.size() >= termWords.size()) continue;
        const bool mayMatchBefore = mayMatchNeighbour(termWords.begin(), shorter.begin(), shorter.end(),
                                                      originalWords.begin(), originalWords.end());
        const bool mayMatchAfter = mayMatchNeighbour(termWords.rbegin(), shorter.rbegin(), shorter.rend(),
                                                     originalWords.rbegin(), originalWords.rend());
        for (const IndexRange& range : ranges)
            if ((mayMatchBefore && range.end <= replaced.begin) ||
                (mayMatchAfter && range.begin >= replaced.end))
                protectedRanges.push_back(range);
    }

    for (const IndexRange& range : protectedRanges) {
        const double from = words[std::size_t(range.begin)].startTime,
                     to = words[std::size_t(range.end - 1)].endTime;
        if (std::min(end, to) - std::max(start, from) > tolerance) continue;
        if ((range.end == replaced.begin || range.begin == replaced.end) &&
            std::max(from - end, start - to) <= marginSeconds + tolerance)
            window.createsAdjacentDuplicate = true;
        // End the window where a later term begins, or begin it where an earlier term ends.
        if (range.end > replaced.begin)
            window.frames.end =
                std::min(window.frames.end, wholeFrames(std::floor((from + tolerance) / frameDuration)));
        else
            window.frames.begin =
                std::max(window.frames.begin, wholeFrames(std::ceil((to - tolerance) / frameDuration)));
    }
    clampEnd();
    return window;
}

} // namespace vantor::Rescoring
