#include "VantorAudio/Vocabulary/RecognizedVocabularySpans.h"

#include "VantorAudio/Vocabulary/VocabularyText.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace vantor::Rescoring {

namespace {

constexpr double tolerance = 0.001; ///< seconds, against rounding errors

using Words = std::vector<std::string_view>;

bool beginsWith(const Words& words, const Words& part) {
    return words.size() >= part.size() && std::equal(part.begin(), part.end(), words.begin());
}
bool endsWith(const Words& words, const Words& part) {
    return words.size() >= part.size() && std::equal(part.rbegin(), part.rend(), words.rbegin());
}

/// Returns the words to leave out when the audio is searched for `term`. These already are `term`, or they
/// are a shorter term with which it begins (before the replaced words) or ends (after them). For example, if
/// "Acme" is a term, "Acme Cloud" must not replace "clout" in "Acme clout" only because "Acme" is heard.
std::vector<IndexRange> protectedRanges(const std::string& term, IndexRange replaced,
                                        std::span<const TimedWord> words,
                                        const RecognizedVocabularySpans& recognized) {
    std::string original;
    for (int i = replaced.begin; i < replaced.end; ++i)
        original += VocabularyText::matchKey(words[std::size_t(i)].word) + " ";
    const Words originalWords = VocabularyText::words(original), termWords = VocabularyText::words(term);
    std::vector<IndexRange> result;
    for (const auto& [key, ranges] : recognized.byTerm) {
        const Words part = VocabularyText::words(key);
        const bool isShorter = part.size() < termWords.size();
        // If `term` and the replaced words both begin with "Acme", this sound belongs to the replaced words.
        // An earlier "Acme" then needn't be left out. The same applies to the end.
        const bool isBeginning = isShorter && beginsWith(termWords, part) && !beginsWith(originalWords, part);
        const bool isEnd = isShorter && endsWith(termWords, part) && !endsWith(originalWords, part);
        for (const IndexRange& range : ranges) {
            const bool isBefore = range.end <= replaced.begin, isAfter = range.begin >= replaced.end;
            if (key == term || (isBeginning && isBefore) || (isEnd && isAfter)) result.push_back(range);
        }
    }
    return result;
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
        std::string key = VocabularyText::matchKey(term.text);
        const std::size_t length = VocabularyText::words(key).size();
        if (length > 0 && length <= words.size()) keysByLength[length].insert(std::move(key));
    }
    std::vector<std::string> wordKeys;
    for (const TimedWord& word : words) wordKeys.push_back(VocabularyText::matchKey(word.word));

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
    const std::string replacement = VocabularyText::lettersAndNumbers(VocabularyText::matchKey(
        VocabularyText::preservingPossessive(candidate.vocabTerm, candidate.originalPhrase)));
    // The recognised spans are words that already are terms.
    return std::ranges::all_of(recognized.spans, [&](const IndexRange& span) {
        if (!span.overlaps(replaced)) return true;
        if (!replaced.contains(span)) return false;
        const bool isFirst = span.begin == replaced.begin, isLast = span.end == replaced.end;
        std::string letters;
        for (int i = span.begin; i < span.end; ++i) letters += words[std::size_t(i)].word;
        letters = VocabularyText::lettersAndNumbers(VocabularyText::matchKey(letters));
        if (letters.empty()) return true;
        // The recognised term must also be part of the replacement, and in the same place: at the beginning
        // if the replaced words begin with this term, at the end if they end with it, or in the middle.
        for (std::size_t at = replacement.find(letters); at != replacement.npos;
             at = replacement.find(letters, at + 1)) {
            const bool remainsFirst = at == 0, remainsLast = at + letters.size() == replacement.size();
            if (remainsFirst == isFirst && remainsLast == isLast) return true;
        }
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
    if (!candidate.spanIndices.empty()) {
        const IndexRange replaced{candidate.spanIndices.front(), candidate.spanIndices.back() + 1};
        const std::string term = VocabularyText::matchKey(candidate.vocabTerm);
        const auto sameTerm = recognized.byTerm.find(term);
        const auto isReplaced = [&](const IndexRange& range) { return range.overlaps(replaced); };
        if (sameTerm != recognized.byTerm.end() && std::ranges::any_of(sameTerm->second, isReplaced)) {
            // The words to replace already contain this very term. An empty window prevents the replacement.
            return {.frames = {window.frames.begin, window.frames.begin}};
        }
        // Leave out neighbouring words that already are the term or a part of it.
        for (const IndexRange& range : protectedRanges(term, replaced, words, recognized)) {
            const double protectedStart = words[std::size_t(range.begin)].startTime,
                         protectedEnd = words[std::size_t(range.end - 1)].endTime;
            const double overlap = std::min(end, protectedEnd) - std::max(start, protectedStart);
            if (overlap > tolerance) continue; // no window could separate words spoken at the same time
            const double pause = std::max(protectedStart - end, start - protectedEnd); // one is negative
            const bool isAdjacent = range.end == replaced.begin || range.begin == replaced.end;
            const bool isLater = range.begin >= replaced.end;
            // The text would then contain, for example, "Acme Acme Cloud".
            if (isAdjacent && pause <= marginSeconds + tolerance) window.createsAdjacentDuplicate = true;
            // End the window where later protected words begin, or begin it where earlier ones end.
            if (isLater)
                window.frames.end = std::min(
                    window.frames.end, wholeFrames(std::floor((protectedStart + tolerance) / frameDuration)));
            else
                window.frames.begin = std::max(
                    window.frames.begin, wholeFrames(std::ceil((protectedEnd - tolerance) / frameDuration)));
        }
    }
    window.frames.end = std::max(window.frames.begin, window.frames.end);
    return window;
}

} // namespace vantor::Rescoring
