#include "Auralex/Text/SegmentSeeker.h"

#include "Auralex/Models/Constants.h"
#include "Auralex/Models/WhisperError.h"
#include "Auralex/Text/TextUtilities.h"
#include "Platform/Compute/Matrix.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Runtime/Text.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <span>

namespace auralex {

using platform::MLMultiArray;

namespace {

MLMultiArray firstRows(const MLMultiArray& weights, std::int64_t count) {
    auto shape = weights.shape();
    if (shape.size() != 2 || shape[0] < count)
        throw WhisperError(WhisperError::Case::segmentingFailed, "Invalid shape in alignmentWeights");
    shape[0] = count;
    return MLMultiArray(weights.memory(), shape, weights.dataType(), weights.strides());
}

/// Returns whether a word is only a mark such as ".". This is called before marks are joined to words.
bool endsSentence(const WordTiming& word) {
    constexpr std::string_view marks[] = {".", "。", "!", "！", "?", "？"};
    return std::find(std::begin(marks), std::end(marks), word.word) != std::end(marks);
}

/// Returns the time that a timestamp token means. The first of these tokens means 0 s.
float secondsOf(int token, int firstTimeToken) {
    return static_cast<float>(token - firstTimeToken) * Constants::secondsPerTimeToken;
}

/// Shortens the first one or two words of a segment if they are much longer than usual. After a pause, they
/// often seem to begin in the pause. The limits are rules of thumb.
void shortenWordsAfterPause(std::vector<WordTiming>& words, float lastSpeechTimestamp, float typicalDuration,
                            float maxDuration) {
    WordTiming& first = words.front();
    WordTiming* const second = words.size() > 1 ? &words[1] : nullptr;
    const bool isAfterPause = first.end - lastSpeechTimestamp > 4 * typicalDuration;
    const bool areTooLong =
        first.duration() > maxDuration || (second && second->end - first.start > 2 * maxDuration);
    if (!isAfterPause || !areTooLong) return;
    if (second && second->duration() > maxDuration) {
        // `second->end / 2` is greater only near the start of the recording, and only if a subclass allows
        // longer words than usual.
        first.end = std::max(second->end / 2, second->end - maxDuration);
        second->start = first.end;
    }
    first.start = std::max(lastSpeechTimestamp, first.end - maxDuration);
}

/// Makes the segment begin and end with its words. But a word that reaches more than 0.5 s beyond the
/// segment's own timestamps is cut there instead, though not to less than `typicalDuration`.
void alignWithWords(TranscriptionSegment& segment, float typicalDuration) {
    WordTiming& first = segment.words->front();
    WordTiming& last = segment.words->back();
    if (segment.start < first.end && first.start < segment.start - 0.5f)
        first.start = std::max(0.0f, std::min(segment.start, first.end - typicalDuration));
    else
        segment.start = first.start;
    if (last.start < segment.end && segment.end + 0.5f < last.end)
        last.end = std::max(segment.end, last.start + typicalDuration);
    else
        segment.end = last.end;
}

} // namespace

SegmentSeeking::SeekPointAndSegments
SegmentSeeker::findSeekPointAndSegments(const DecodingResult& result, const DecodingOptions& options,
                                        std::int64_t allSegmentsCount, std::int64_t windowStart,
                                        std::int64_t windowLength, int sampleRate, int firstTimeToken,
                                        const WhisperTokenizer& tokenizer) const {
    const std::int64_t windowEnd = windowStart + windowLength;
    const bool isSilent = options.noSpeechThreshold && result.noSpeechProb > *options.noSpeechThreshold;
    const bool isConfident = options.logProbThreshold && result.avgLogProb > *options.logProbThreshold;
    // A silent window is skipped, unless the decoder is confident of its text.
    if (isSilent && !isConfident) return {windowEnd, std::nullopt};
    if (result.isCutShort) {
        // The window has more text than the decoder can hold. Only a part becomes segments, and the next
        // window begins where that part ends.
        if (const auto part = usablePart(result, firstTimeToken, tokenizer)) {
            const auto partLength =
                static_cast<std::int64_t>(part->endSeconds * static_cast<float>(sampleRate));
            auto found =
                SegmentSeeker::findSeekPointAndSegments(part->result, options, allSegmentsCount, windowStart,
                                                        partLength, sampleRate, firstTimeToken, tokenizer);
            return {.seek = windowStart + partLength,
                    .segments = std::move(found.segments),
                    .isTextIncomplete = true};
        }
    }

    const int textEnd = tokenizer.specialTokens().specialTokenBegin;
    const std::vector<int>& tokens = result.tokens;
    const std::size_t count = tokens.size();
    const auto isTimestamp = [&](std::size_t i) { return tokens[i] >= firstTimeToken; };
    const auto secondsAt = [&](std::size_t i) { return secondsOf(tokens[i], firstTimeToken); };
    const float windowStartSeconds = static_cast<float>(windowStart) / static_cast<float>(sampleRate);

    std::vector<TranscriptionSegment> segments;
    // Adds a segment with the tokens from `begin` to before `end`. The times are relative to the window.
    const auto addSegment = [&](std::size_t begin, std::size_t end, float startSeconds, float endSeconds) {
        const auto ownTokens = std::span(tokens).subspan(begin, end - begin);
        segments.push_back({
            .id = allSegmentsCount + std::ssize(segments),
            .seek = windowStart,
            .start = windowStartSeconds + startSeconds,
            .end = windowStartSeconds + endSeconds,
            .text =
                tokenizer.decode(options.skipSpecialTokens ? TextUtilities::textTokens(ownTokens, textEnd)
                                                           : std::vector(ownTokens.begin(), ownTokens.end())),
            .tokens = {ownTokens.begin(), ownTokens.end()},
            .tokenLogProbs = {result.tokenLogProbs.begin() + begin, result.tokenLogProbs.begin() + end},
            .temperature = result.temperature,
            .avgLogprob = result.avgLogProb,
            .compressionRatio = result.compressionRatio,
            .noSpeechProb = result.noSpeechProb,
        });
    };

    // Between two segments, there are two timestamps: the end of the first segment and the start of the
    // second. The tokens are cut between them.
    std::vector<std::size_t> cuts;
    for (std::size_t i = 1; i < count; ++i)
        if (isTimestamp(i - 1) && isTimestamp(i)) cuts.push_back(i);

    if (cuts.empty()) {
        // Everything is one segment. It ends at the last timestamp that follows text or, without one, at the
        // end of the window.
        float endSeconds = static_cast<float>(windowLength) / static_cast<float>(sampleRate);
        for (std::size_t i = 1; i < count; ++i)
            if (tokens[i] > firstTimeToken && tokens[i - 1] < textEnd) endSeconds = secondsAt(i);
        addSegment(0, count, 0, endSeconds);
        return {windowEnd, std::move(segments)};
    }

    // After the last cut, there is another segment if the tokens end with "text, time, end token" or, without
    // an end time, with "text, text, end token". A rest without text, or with a single text token and no end
    // time, is left for the next window.
    const bool hasLastSegment = count >= 3 && !isTimestamp(count - 3) && !isTimestamp(count - 1);
    const bool hasEndTime = isTimestamp(count - 2);
    if (hasLastSegment) cuts.push_back(hasEndTime ? count - 1 : count);

    std::size_t begin = 0;
    for (const std::size_t end : cuts) {
        std::size_t firstTime = begin, lastTime = end - 1;
        while (!isTimestamp(firstTime)) ++firstTime;
        while (!isTimestamp(lastTime)) --lastTime;
        addSegment(begin, end, secondsAt(firstTime), secondsAt(lastTime));
        begin = end;
    }
    if (hasLastSegment && !hasEndTime) return {windowEnd, std::move(segments)};
    // The next window begins at the last timestamp. That is the end time of the last segment, which comes
    // right before the end token, or else the start time of the skipped rest.
    const float usedSeconds = secondsAt(hasLastSegment ? count - 2 : cuts.back());
    return {windowStart + static_cast<std::int64_t>(usedSeconds * static_cast<float>(sampleRate)),
            std::move(segments)};
}

std::optional<SegmentSeeker::UsablePart> SegmentSeeker::usablePart(const DecodingResult& result,
                                                                   int firstTimeToken,
                                                                   const WhisperTokenizer& tokenizer) const {
    constexpr float minSeconds = 1; // nobody says more in 1 s than the decoder can hold
    const std::vector<int>& tokens = result.tokens;
    const SpecialTokens& special = tokenizer.specialTokens();
    const auto isTimestamp = [&](int token) { return token >= firstTimeToken; };
    const auto isText = [&](int token) { return token < special.specialTokenBegin; };
    // Returns the first `count` tokens as a complete result, which ends at `seconds`.
    const auto partUntil = [&](std::size_t count, float seconds) {
        DecodingResult part = result;
        part.isCutShort = false;
        part.tokens.resize(count);
        part.tokenLogProbs.resize(count);
        const auto append = [&](int token) {
            part.tokens.push_back(token);
            part.tokenLogProbs.emplace_back(token, 0);
        };
        if (!isTimestamp(tokens[count - 1]) && std::any_of(tokens.begin(), tokens.end(), isTimestamp))
            append(firstTimeToken + static_cast<int>(seconds / Constants::secondsPerTimeToken));
        append(special.endToken);
        return UsablePart{.result = std::move(part), .endSeconds = seconds};
    };

    // First choice: the last timestamp that follows text.
    for (std::size_t i = tokens.size(); i-- > 1;) {
        if (!isTimestamp(tokens[i]) || !isText(tokens[i - 1])) continue;
        const float seconds = secondsOf(tokens[i], firstTimeToken);
        if (seconds < minSeconds) break;
        return partUntil(i + 1, seconds);
    }

    // Second choice: the end of a sentence or word. Its time follows from the alignment weights, which tell
    // what part of the audio each token refers to.
    if (!result.cache || !result.cache->alignmentWeights) return std::nullopt;
    const std::vector<float> noLogProbs(tokens.size()); // only the times of the words are needed here
    const auto words = findAlignment(tokens, firstRows(*result.cache->alignmentWeights, std::ssize(tokens)),
                                     noLogProbs, tokenizer);
    struct Cut {
        std::size_t tokenCount = 0; ///< how many tokens come before the cut
        float seconds = 0;
    };
    Cut afterSentence, afterWord; // the last place for each kind of cut
    std::size_t tokenCount = 0;
    // The last word may be incomplete, so it is always left for the next window.
    for (std::size_t i = 0; i + 1 < words.size(); ++i) {
        tokenCount += words[i].tokens.size();
        const WordTiming& next = words[i + 1];
        // Without a space before it, a punctuation mark or other ASCII text belongs to the previous word.
        const char firstByte = next.word.front();
        const bool isJoined = firstByte != ' ' && static_cast<unsigned char>(firstByte) < 0x80;
        if (isJoined || !isText(next.tokens.front()) || !isText(words[i].tokens.back())) continue;
        afterWord = {tokenCount, next.start};
        if (endsSentence(words[i])) afterSentence = afterWord;
    }
    // A cut after a sentence is better than one after a word, because there is a pause. But the text up to it
    // must last more than half as long as the text up to the last word.
    const Cut& cut = 2 * afterSentence.seconds > afterWord.seconds ? afterSentence : afterWord;
    if (cut.seconds < minSeconds) return std::nullopt;
    return partUntil(cut.tokenCount, cut.seconds);
}

std::vector<TranscriptionSegment>
SegmentSeeker::addWordTimestamps(std::vector<TranscriptionSegment> segments,
                                 const MLMultiArray& alignmentWeights, const WhisperTokenizer& tokenizer,
                                 std::int64_t windowStart, std::string_view prependPunctuations,
                                 std::string_view appendPunctuations, float lastSpeechTimestamp) const {
    std::vector<int> tokens;
    std::vector<float> logProbs;
    for (const auto& segment : segments)
        for (std::size_t i = 0; i < segment.tokens.size(); ++i) {
            tokens.push_back(segment.tokens[i]);
            const bool isKnown = i < segment.tokenLogProbs.size();
            logProbs.push_back(isKnown ? segment.tokenLogProbs[i].find(segment.tokens[i]).value_or(0) : 0);
        }

    std::vector<WordTiming> alignment =
        findAlignment(tokens, firstRows(alignmentWeights, std::ssize(tokens)), logProbs, tokenizer);
    const auto [median, max] = calculateWordDurationConstraints(alignment);
    alignment = truncateLongWordsAtSentenceBoundaries(std::move(alignment), max);
    if (!alignment.empty()) alignment = mergePunctuations(alignment, prependPunctuations, appendPunctuations);
    return updateSegmentsWithWordTimings(std::move(segments), alignment, windowStart, lastSpeechTimestamp,
                                         median, max, tokenizer);
}

SegmentSeeker::Path SegmentSeeker::dynamicTimeWarping(const MLMultiArray& matrix) const {
    if (matrix.shape().size() != 2)
        throw WhisperError(WhisperError::Case::segmentingFailed, "Invalid alignment matrix shape");
    const auto rows = static_cast<std::size_t>(matrix.shape()[0]);
    const auto columns = static_cast<std::size_t>(matrix.shape()[1]);
    const std::vector<float> cells = matrix.toFloats();

    // For each cell, `steps` remembers the step by which the best path enters it. Row 0 and column 0 are a
    // border before the matrix. Costs are negative weights, so the cheapest path has the greatest sum.
    enum Step : std::uint8_t { diagonal, up, left };
    platform::Matrix<std::uint8_t> steps(rows + 1, columns + 1, left);
    constexpr double unreachable = std::numeric_limits<double>::infinity();
    std::vector<double> above(columns + 1, unreachable), here(columns + 1);
    above[0] = 0;
    for (std::size_t i = 1; i <= rows; ++i) {
        const float* const weights = cells.data() + (i - 1) * columns;
        const auto rowSteps = steps.row(i);
        rowSteps[0] = up;
        here[0] = unreachable;
        for (std::size_t j = 1; j <= columns; ++j) {
            // Comes from the neighbour that is cheaper than the other two. If there is none, because two cost
            // the same, comes from the left, even if that costs more.
            double cost = here[j - 1];
            rowSteps[j] = left;
            if (above[j - 1] < above[j] && above[j - 1] < cost) {
                cost = above[j - 1];
                rowSteps[j] = diagonal;
            } else if (above[j] < above[j - 1] && above[j] < cost) {
                cost = above[j];
                rowSteps[j] = up;
            }
            here[j] = cost - weights[j - 1];
        }
        std::swap(above, here);
    }

    Path path;
    for (std::size_t i = rows, j = columns; i > 0 || j > 0;) {
        path.textIndices.push_back(static_cast<int>(i) - 1);
        path.timeIndices.push_back(static_cast<int>(j) - 1);
        const auto step = steps(i, j);
        if (step != left) --i;
        if (step != up) --j;
    }
    std::reverse(path.textIndices.begin(), path.textIndices.end());
    std::reverse(path.timeIndices.begin(), path.timeIndices.end());
    return path;
}

std::vector<WordTiming> SegmentSeeker::findAlignment(const std::vector<int>& wordTokenIds,
                                                     const MLMultiArray& alignmentWeights,
                                                     const std::vector<float>& tokenLogProbs,
                                                     const WhisperTokenizer& tokenizer) const {
    const auto [words, wordTokens] = tokenizer.splitToWordTokens(wordTokenIds);
    // Special tokens also count as words. There is always one, so a single word means that there is no text.
    if (words.size() < 2) return {};

    // The path assigns each audio frame to a token. A token begins at the frame where the path enters its
    // row, so token t lasts from times[t] to times[t+1]. Frames are as long as the steps between timestamps.
    const Path path = dynamicTimeWarping(alignmentWeights);
    std::vector<float> times = {0};
    for (std::size_t k = 1; k < path.textIndices.size(); ++k)
        if (path.textIndices[k] != path.textIndices[k - 1])
            times.push_back(static_cast<float>(path.timeIndices[k]) * Constants::secondsPerTimeToken);
    times.push_back(static_cast<float>(path.timeIndices.back()) * Constants::secondsPerTimeToken);

    std::vector<WordTiming> alignment;
    std::size_t first = 0;
    for (std::size_t i = 0; i < words.size(); ++i) {
        const std::size_t count = wordTokens[i].size();
        const auto logProbs = tokenLogProbs.begin() + first;
        const float mean = std::accumulate(logProbs, logProbs + count, 0.0f) / static_cast<float>(count);
        alignment.push_back({words[i], wordTokens[i], times[first], times[first + count], std::exp(mean)});
        first += count;
    }
    return alignment;
}

SegmentSeeker::DurationConstraints
SegmentSeeker::calculateWordDurationConstraints(const std::vector<WordTiming>& alignment) const {
    std::vector<float> durations;
    for (const auto& word : alignment)
        if (word.duration() > 0) durations.push_back(word.duration());
    if (durations.empty()) return {};
    const auto middle = durations.begin() + durations.size() / 2;
    std::nth_element(durations.begin(), middle, durations.end());
    // A typical word isn't longer than 0.7 s.
    const float median = std::min(*middle, 0.7f);
    return {median, 2 * median};
}

std::vector<WordTiming>
SegmentSeeker::truncateLongWordsAtSentenceBoundaries(std::vector<WordTiming> alignment,
                                                     float maxDuration) const {
    for (std::size_t i = 1; i < alignment.size(); ++i) {
        WordTiming& word = alignment[i];
        if (word.duration() <= maxDuration) continue;
        if (endsSentence(word))
            word.end = word.start + maxDuration;
        else if (endsSentence(alignment[i - 1]))
            word.start = word.end - maxDuration;
    }
    return alignment;
}

std::vector<WordTiming> SegmentSeeker::mergePunctuations(const std::vector<WordTiming>& alignment,
                                                         std::string_view openingMarks,
                                                         std::string_view otherMarks) const {
    constexpr auto blanks = platform::text::Space::blanks;
    const auto contains = [](std::string_view marks, std::string_view word) {
        return marks.find(word) != std::string_view::npos;
    };
    const auto append = [](WordTiming& word, const WordTiming& next) {
        word.word += next.word;
        word.tokens.insert(word.tokens.end(), next.tokens.begin(), next.tokens.end());
    };

    // First, joins opening marks after a space, such as " (", to the next word.
    std::vector<WordTiming> withOpenings;
    bool isOpening = false; // whether the last entry consists of such marks
    for (const WordTiming& word : alignment) {
        if (isOpening) {
            append(withOpenings.back(), word);
            withOpenings.back().start = word.start;
            withOpenings.back().end = word.end;
            withOpenings.back().probability = word.probability;
        } else {
            withOpenings.push_back(word);
        }
        // Of several marks in a row, such as ` ("`, only the first has a space before it. So looks for the
        // space in `joined`, which contains all of them.
        const std::string_view joined = withOpenings.back().word;
        const bool beginsWithSpace = platform::text::trimmedStart(joined, blanks).size() < joined.size();
        isOpening = beginsWithSpace && contains(openingMarks, platform::text::trimmed(word.word, blanks));
    }

    // Then, joins all other marks to the previous word.
    std::vector<WordTiming> merged;
    for (WordTiming& word : withOpenings) {
        // `openingMarks` include the hyphen. Directly after a word, as in "I- I think", they belong to that
        // word.
        const bool belongsToPrevious = contains(otherMarks, platform::text::trimmed(word.word, blanks)) ||
                                       contains(openingMarks, word.word);
        const bool hasPrevious =
            !merged.empty() && !merged.back().word.empty() && !merged.back().word.ends_with(' ');
        if (belongsToPrevious && hasPrevious)
            append(merged.back(), word);
        else
            merged.push_back(std::move(word));
        // The text of a mark without a word is deleted. Its tokens stay, because they are counted later.
        if (contains(otherMarks, merged.back().word) || contains(openingMarks, merged.back().word))
            merged.back().word.clear();
    }
    return merged;
}

std::vector<TranscriptionSegment> SegmentSeeker::updateSegmentsWithWordTimings(
    std::vector<TranscriptionSegment> segments, const std::vector<WordTiming>& mergedAlignment,
    std::int64_t windowStart, float lastSpeechTimestamp, float typicalDuration, float maxDuration,
    const WhisperTokenizer& tokenizer) const {
    const float windowStartSeconds =
        static_cast<float>(windowStart) / static_cast<float>(Constants::sampleRate);
    const int textEnd = tokenizer.specialTokens().specialTokenBegin;
    std::optional<float> previousEnd; // end of the previous word or segment
    auto next = mergedAlignment.begin();
    for (TranscriptionSegment& segment : segments) {
        auto& words = segment.words.emplace();
        const std::size_t textCount = TextUtilities::textTokens(segment.tokens, textEnd).size();
        for (std::size_t assignedTokens = 0; next != mergedAlignment.end() && assignedTokens < textCount;
             ++next) {
            std::vector<int> tokens = TextUtilities::textTokens(next->tokens, textEnd);
            assignedTokens += tokens.size();
            if (tokens.empty() || next->word.empty()) continue;
            const bool hadSpecialTokens = tokens.size() < next->tokens.size();
            WordTiming word{.word = hadSpecialTokens ? tokenizer.decode(tokens) : next->word,
                            .tokens = std::move(tokens),
                            .start = tensyl::rounded(windowStartSeconds + next->start, 2),
                            .end = tensyl::rounded(windowStartSeconds + next->end, 2),
                            .probability = tensyl::rounded(next->probability, 2)};
            // A word that is much shorter than usual can't have been spoken so fast. It must have begun in
            // the gap before it.
            if (word.duration() < typicalDuration / 4 && previousEnd && *previousEnd < word.start) {
                const float gap = word.start - *previousEnd;
                word.start = tensyl::rounded(word.start - std::min(typicalDuration / 2, gap), 2);
            }
            previousEnd = word.end;
            words.push_back(std::move(word));
        }
        if (!words.empty()) {
            shortenWordsAfterPause(words, lastSpeechTimestamp, typicalDuration, maxDuration);
            alignWithWords(segment, typicalDuration);
            lastSpeechTimestamp = segment.end;
        }
        previousEnd = segment.end;
    }
    return segments;
}

} // namespace auralex
