#include "VantorAudio/Vocabulary/RecognizedVocabularySpans.h"

#include "VantorAudio/Vocabulary/VocabularyText.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace vantor::Rescoring {

namespace {

constexpr double tolerance = 0.001; ///< seconds

/// Whether a longer term begins with a shorter one, but the transcript's words don't. The longer term could
/// then match the sound of the shorter one before them.
template<class Iterator>
bool borrows(Iterator term, Iterator shorterBegin, Iterator shorterEnd, Iterator heardBegin,
             Iterator heardEnd) {
    const auto count = shorterEnd - shorterBegin;
    return std::equal(shorterBegin, shorterEnd, term) &&
           !std::equal(shorterBegin, shorterEnd, heardBegin,
                       heardBegin + std::min(count, heardEnd - heardBegin));
}

} // namespace

int wholeFrames(double frames) {
    constexpr double most = 1e9;
    return std::isnan(frames) ? 0 : int(std::clamp(frames, -most, most));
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
            const auto look = [&](const std::string& key) {
                if (!keys.contains(key)) return;
                spans.insert(span);
                recognized.byTerm[key].push_back(span);
            };
            look(phrase);
            if (phrase.size() > 2 && phrase.ends_with("'s"))
                look(phrase.substr(0, phrase.size() - 2));
            else if (phrase.size() > 2 && phrase.ends_with("s'"))
                look(phrase.substr(0, phrase.size() - 1));
        }
    recognized.spans.assign(spans.begin(), spans.end());
    return recognized;
}

bool preservesRecognizedSpans(const CTCMatchCandidate& candidate, const RecognizedVocabularySpans& recognized,
                              std::span<const TimedWord> words) {
    if (candidate.spanIndices.empty()) return false;
    const IndexRange place{candidate.spanIndices.front(), candidate.spanIndices.back() + 1};
    const std::string replacement = VocabularyText::lettersAndNumbers(VocabularyText::lexicalForm(
        VocabularyText::preservingPossessive(candidate.vocabTerm, candidate.originalPhrase)));
    return std::ranges::all_of(recognized.spans, [&](const IndexRange& span) {
        if (!span.overlaps(place)) return true;
        if (!place.contains(span)) return false;
        std::string letters;
        for (int i = span.begin; i < span.end; ++i) letters += words[std::size_t(i)].word;
        letters = VocabularyText::lettersAndNumbers(VocabularyText::lexicalForm(letters));
        if (letters.empty()) return true;
        // The recognised term must reappear at the same edge of the replacement.
        for (std::size_t at = replacement.find(letters); at != replacement.npos;
             at = replacement.find(letters, at + 1))
            if ((at == 0) == (span.begin == place.begin) &&
                (at + letters.size() == replacement.size()) == (span.end == place.end))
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
    const auto closed = [&] { window.frames.end = std::max(window.frames.begin, window.frames.end); };
    if (candidate.spanIndices.empty()) {
        closed();
        return window;
    }

    const IndexRange place{candidate.spanIndices.front(), candidate.spanIndices.back() + 1};
    const std::string term = VocabularyText::lexicalForm(candidate.vocabTerm);
    const auto termWords = VocabularyText::words(term);
    std::string heard;
    for (int i = place.begin; i < place.end; ++i)
        heard += VocabularyText::lexicalForm(words[std::size_t(i)].word) + " ";
    const auto heardWords = VocabularyText::words(heard);

    std::vector<IndexRange> protectedRanges;
    for (const auto& [key, ranges] : recognized.byTerm) {
        if (key == term) {
            for (const IndexRange& range : ranges)
                if (range.overlaps(place)) return {{window.frames.begin, window.frames.begin}, false};
            protectedRanges.insert(protectedRanges.end(), ranges.begin(), ranges.end());
            continue;
        }
        const auto shorter = VocabularyText::words(key);
        if (shorter.size() >= termWords.size()) continue;
        const bool borrowsFront =
            borrows(termWords.begin(), shorter.begin(), shorter.end(), heardWords.begin(), heardWords.end());
        const bool borrowsBack = borrows(termWords.rbegin(), shorter.rbegin(), shorter.rend(),
                                         heardWords.rbegin(), heardWords.rend());
        for (const IndexRange& range : ranges)
            if ((borrowsFront && range.end <= place.begin) || (borrowsBack && range.begin >= place.end))
                protectedRanges.push_back(range);
    }

    for (const IndexRange& range : protectedRanges) {
        const double from = words[std::size_t(range.begin)].startTime,
                     to = words[std::size_t(range.end - 1)].endTime;
        if (std::min(end, to) - std::max(start, from) > tolerance) continue;
        if ((range.end == place.begin || range.begin == place.end) &&
            std::max(from - end, start - to) <= marginSeconds + tolerance)
            window.createsAdjacentDuplicate = true;
        if (range.end > place.begin)
            window.frames.end =
                std::min(window.frames.end, wholeFrames(std::floor((from + tolerance) / frameDuration)));
        else
            window.frames.begin =
                std::max(window.frames.begin, wholeFrames(std::ceil((to - tolerance) / frameDuration)));
    }
    closed();
    return window;
}

} // namespace vantor::Rescoring
