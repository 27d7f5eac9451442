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

bool endsSentence(const WordTiming& word) {
    constexpr std::string_view marks[] = {".", "。", "!", "！", "?", "？"};
    return std::find(std::begin(marks), std::end(marks), word.word) != std::end(marks);
}

} // namespace

SegmentSeeking::SeekPointAndSegments
SegmentSeeker::findSeekPointAndSegments(const DecodingResult& result, const DecodingOptions& options,
                                        std::int64_t allSegmentsCount, std::int64_t currentSeek,
                                        std::int64_t segmentSize, int sampleRate, int timeToken,
                                        const WhisperTokenizer& tokenizer) const {
    const std::int64_t windowEnd = currentSeek + segmentSize;
    const bool isSilent = options.noSpeechThreshold && result.noSpeechProb > *options.noSpeechThreshold;
    const bool isConfident = options.logProbThreshold && result.avgLogProb > *options.logProbThreshold;
    // A silent window is skipped, unless the decoder is confident of its text.
    if (isSilent && !isConfident) return {windowEnd, std::nullopt};
    // If the window has more text than the decoder can hold, only the usable part becomes segments. The next
    // window begins where that part ends.
    if (const auto whole = result.isCutShort ? usablePart(result, timeToken, tokenizer) : std::nullopt) {
        const auto size = static_cast<std::int64_t>(whole->endSeconds * static_cast<float>(sampleRate));
        auto found = SegmentSeeker::findSeekPointAndSegments(
            whole->result, options, allSegmentsCount, currentSeek, size, sampleRate, timeToken, tokenizer);
        return {currentSeek + size, std::move(found.segments), true};
    }

    const int textEnd = tokenizer.specialTokens().specialTokenBegin;
    const std::vector<int>& tokens = result.tokens;
    const std::size_t count = tokens.size();
    // `timeToken` means 0.00 s. Each higher token is 0.02 s later.
    const auto isTimestamp = [&](std::size_t i) { return tokens[i] >= timeToken; };
    const auto secondsOf = [&](int token) {
        return static_cast<float>(token - timeToken) * Constants::secondsPerTimeToken;
    };
    const float seekTime = static_cast<float>(currentSeek) / static_cast<float>(sampleRate);

    std::vector<TranscriptionSegment> segments;
    const auto addSegment = [&](std::size_t begin, std::size_t end, float startSeconds, float endSeconds) {
        const auto slice = std::span(tokens).subspan(begin, end - begin);
        segments.push_back({
            .id = allSegmentsCount + std::ssize(segments),
            .seek = currentSeek,
            .start = seekTime + startSeconds,
            .end = seekTime + endSeconds,
            .text = tokenizer.decode(options.skipSpecialTokens ? TextUtilities::textTokens(slice, textEnd)
                                                               : std::vector(slice.begin(), slice.end())),
            .tokens = {slice.begin(), slice.end()},
            .tokenLogProbs = {result.tokenLogProbs.begin() + begin, result.tokenLogProbs.begin() + end},
            .temperature = result.temperature,
            .avgLogprob = result.avgLogProb,
            .compressionRatio = result.compressionRatio,
            .noSpeechProb = result.noSpeechProb,
        });
    };

    // Two successive timestamps are the end of a segment and the start of the next one.
    std::vector<std::size_t> sliceEnds;
    for (std::size_t i = 1; i < count; ++i)
        if (isTimestamp(i - 1) && isTimestamp(i)) sliceEnds.push_back(i);

    if (sliceEnds.empty()) {
        // Everything is one segment. It ends at the last timestamp that follows text or, without one, at the
        // end of the window.
        float duration = static_cast<float>(segmentSize) / static_cast<float>(sampleRate);
        for (std::size_t i = 1; i < count; ++i) // not the timestamp before the text
            if (tokens[i] > timeToken && tokens[i - 1] < textEnd) duration = secondsOf(tokens[i]);
        addSegment(0, count, 0, duration);
        return {windowEnd, std::move(segments)};
    }

    // The last token is the end token. The ones before it tell whether the text ends with a single timestamp,
    // which closes the last segment, or without one.
    const bool endsWithText = count >= 3 && !isTimestamp(count - 3) && !isTimestamp(count - 1);
    const bool endsWithSingleTimestamp = endsWithText && isTimestamp(count - 2);
    const bool endsWithoutTimestamp = endsWithText && !isTimestamp(count - 2);
    if (endsWithSingleTimestamp) sliceEnds.push_back(count - 1);
    if (endsWithoutTimestamp) sliceEnds.push_back(count);

    std::size_t begin = 0;
    for (const std::size_t end : sliceEnds) {
        std::size_t first = begin, last = end - 1;
        while (!isTimestamp(first)) ++first;
        while (!isTimestamp(last)) --last;
        addSegment(begin, end, secondsOf(tokens[first]), secondsOf(tokens[last]));
        begin = end;
    }
    if (endsWithoutTimestamp) return {windowEnd, std::move(segments)};
    // The next window begins at the last timestamp.
    const int lastTime = tokens[sliceEnds.back() - (endsWithSingleTimestamp ? 1 : 0)];
    return {currentSeek + static_cast<std::int64_t>(secondsOf(lastTime) * static_cast<float>(sampleRate)),
            std::move(segments)};
}

std::optional<SegmentSeeker::UsablePart> SegmentSeeker::usablePart(const DecodingResult& result,
                                                                   int timeToken,
                                                                   const WhisperTokenizer& tokenizer) const {
    constexpr float minSeconds = 1; // nobody speaks so fast that the decoder is full in less time
    const std::vector<int>& tokens = result.tokens;
    const SpecialTokens& special = tokenizer.specialTokens();
    const auto isTimestamp = [&](int token) { return token >= timeToken; };
    const auto isText = [&](int token) { return token < special.specialTokenBegin; };
    // Returns the first `count` tokens as a complete result, which ends at `seconds`.
    const auto partUntil = [&](std::size_t count, float seconds) {
        UsablePart whole{result, seconds};
        whole.result.isCutShort = false;
        whole.result.tokens.resize(count);
        whole.result.tokenLogProbs.resize(count);
        const auto append = [&](int token) {
            whole.result.tokens.push_back(token);
            whole.result.tokenLogProbs.emplace_back(token, 0);
        };
        if (!isTimestamp(tokens[count - 1]) && std::any_of(tokens.begin(), tokens.end(), isTimestamp))
            append(timeToken + static_cast<int>(seconds / Constants::secondsPerTimeToken));
        append(special.endToken);
        return whole;
    };

    // First choice: the last timestamp that follows text.
    for (std::size_t i = tokens.size(); i-- > 1;) {
        if (!isTimestamp(tokens[i]) || !isText(tokens[i - 1])) continue;
        const float seconds = static_cast<float>(tokens[i] - timeToken) * Constants::secondsPerTimeToken;
        if (seconds < minSeconds) break;
        return partUntil(i + 1, seconds);
    }

    // Second choice: the end of a sentence or word. Its time follows from the alignment weights, which tell
    // what part of the audio each token refers to.
    if (!result.cache || !result.cache->alignmentWeights) return std::nullopt;
    const auto words = findAlignment(tokens, firstRows(*result.cache->alignmentWeights, std::ssize(tokens)),
                                     std::vector<float>(tokens.size()), tokenizer);
    // The last places to cut after a sentence and after a word, with the number of tokens before them.
    struct Cut {
        std::size_t tokens = 0;
        float seconds = 0;
    } sentence, word;
    std::size_t count = 0;
    // The last word may be incomplete, so it is always left for the next window.
    for (std::size_t i = 0; i + 1 < words.size(); ++i) {
        count += words[i].tokens.size();
        const WordTiming& next = words[i + 1];
        // A punctuation mark is in ASCII and has no space before it. It must stay with the previous word.
        const bool isMark = next.word.front() != ' ' && static_cast<unsigned char>(next.word.front()) < 0x80;
        if (isMark || !isText(next.tokens.front()) || !isText(words[i].tokens.back())) continue;
        word = {count, next.start};
        if (endsSentence(words[i])) sentence = word;
    }
    // A cut after a sentence is better than one after a word, because there is a pause. But it mustn't leave
    // out more than half of the time.
    const Cut& cut = 2 * sentence.seconds > word.seconds ? sentence : word;
    if (cut.seconds < minSeconds) return std::nullopt;
    return partUntil(cut.tokens, cut.seconds);
}

std::vector<TranscriptionSegment>
SegmentSeeker::addWordTimestamps(std::vector<TranscriptionSegment> segments,
                                 const MLMultiArray& alignmentWeights, const WhisperTokenizer& tokenizer,
                                 std::int64_t seek, std::string_view prependPunctuations,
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
    return updateSegmentsWithWordTimings(std::move(segments), alignment, seek, lastSpeechTimestamp, median,
                                         max, tokenizer);
}

SegmentSeeker::Path SegmentSeeker::dynamicTimeWarping(const MLMultiArray& matrix) const {
    if (matrix.shape().size() != 2)
        throw WhisperError(WhisperError::Case::segmentingFailed, "Invalid alignment matrix shape");
    const auto rows = static_cast<std::size_t>(matrix.shape()[0]);
    const auto columns = static_cast<std::size_t>(matrix.shape()[1]);
    const std::vector<float> cells = matrix.toFloats();

    // For each cell, `steps` remembers the direction from which the best path enters it. Row 0 and column 0
    // are a border before the matrix. Costs are negative weights, so the cheapest path has the greatest sum.
    enum Step : std::uint8_t { diagonal, up, left };
    platform::Matrix<std::uint8_t> steps(rows + 1, columns + 1, left);
    constexpr double unreachable = std::numeric_limits<double>::infinity();
    std::vector<double> above(columns + 1, unreachable), here(columns + 1);
    above[0] = 0;
    for (std::size_t i = 1; i <= rows; ++i) {
        const float* const weights = cells.data() + (i - 1) * columns;
        const auto step = steps.row(i);
        step[0] = up;
        here[0] = unreachable;
        for (std::size_t j = 1; j <= columns; ++j) {
            double least = here[j - 1];
            step[j] = left;
            if (above[j - 1] < above[j] && above[j - 1] < least) {
                least = above[j - 1];
                step[j] = diagonal;
            } else if (above[j] < above[j - 1] && above[j] < least) {
                least = above[j];
                step[j] = up;
            }
            here[j] = least - weights[j - 1];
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
    if (words.size() < 2) return {};

    // The path assigns each audio frame to a token. A token begins at the frame where the path enters its
    // row, so token t lasts from times[t] to times[t + 1].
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
                                                         std::string_view prepended,
                                                         std::string_view appended) const {
    constexpr auto blanks = platform::text::Space::blanks;
    const auto contains = [](std::string_view marks, std::string_view word) {
        return marks.find(word) != std::string_view::npos;
    };
    const auto append = [](WordTiming& word, const WordTiming& next) {
        word.word += next.word;
        word.tokens.insert(word.tokens.end(), next.tokens.begin(), next.tokens.end());
    };

    std::vector<WordTiming> opened;
    // Whether the last entry is an opening mark after a space, such as " (", which belongs to the next word.
    bool isOpening = false;
    for (const WordTiming& word : alignment) {
        if (isOpening) {
            append(opened.back(), word);
            opened.back().start = word.start;
            opened.back().end = word.end;
            opened.back().probability = word.probability;
        } else {
            opened.push_back(word);
        }
        const std::string_view text = opened.back().word;
        isOpening = contains(prepended, platform::text::trimmed(word.word, blanks)) &&
                    platform::text::trimmedStart(text, blanks).size() < text.size();
    }

    std::vector<WordTiming> closed;
    for (WordTiming& word : opened) {
        // An opening mark directly after a word belongs to that word, like the hyphen in "I- I think".
        const bool isClosing =
            contains(appended, platform::text::trimmed(word.word, blanks)) || contains(prepended, word.word);
        if (isClosing && !closed.empty() && !closed.back().word.empty() && !closed.back().word.ends_with(' '))
            append(closed.back(), word);
        else
            closed.push_back(std::move(word));
        // A mark that belongs to no word loses its text.
        if (contains(appended, closed.back().word) || contains(prepended, closed.back().word))
            closed.back().word.clear();
    }
    return closed;
}

std::vector<TranscriptionSegment>
SegmentSeeker::updateSegmentsWithWordTimings(std::vector<TranscriptionSegment> segments,
                                             const std::vector<WordTiming>& mergedAlignment,
                                             std::int64_t seek, float lastSpeechTimestamp, float median,
                                             float maxDuration, const WhisperTokenizer& tokenizer) const {
    const float offset = static_cast<float>(seek) / static_cast<float>(Constants::sampleRate);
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
            WordTiming word{.word =
                                tokens.size() == next->tokens.size() ? next->word : tokenizer.decode(tokens),
                            .tokens = std::move(tokens),
                            .start = tensyl::rounded(offset + next->start, 2),
                            .end = tensyl::rounded(offset + next->end, 2),
                            .probability = tensyl::rounded(next->probability, 2)};
            // A word that is much shorter than usual can't have been spoken so fast. It must have begun in
            // the gap before it.
            if (word.duration() < median / 4 && previousEnd && *previousEnd < word.start)
                word.start = tensyl::rounded(word.start - std::min(median / 2, word.start - *previousEnd), 2);
            previousEnd = word.end;
            words.push_back(std::move(word));
        }
        if (!words.empty()) {
            WordTiming& first = words.front();
            WordTiming* const second = words.size() > 1 ? &words[1] : nullptr;
            WordTiming& last = words.back();
            // After a pause, the first word or two often seem to begin in the pause. They are shortened if
            // they are much longer than usual.
            if (first.end - lastSpeechTimestamp > 4 * median &&
                (first.duration() > maxDuration || (second && second->end - first.start > 2 * maxDuration))) {
                if (second && second->duration() > maxDuration)
                    first.end = second->start = std::max(second->end / 2, second->end - maxDuration);
                first.start = std::max(lastSpeechTimestamp, first.end - maxDuration);
            }
            // If a word reaches more than 0.5 s beyond the segment's own timestamps, it is cut there.
            // Otherwise, the segment takes over the times of its words.
            if (segment.start < first.end && first.start < segment.start - 0.5f)
                first.start = std::max(0.0f, std::min(segment.start, first.end - median));
            else
                segment.start = first.start;
            if (last.start < segment.end && segment.end + 0.5f < last.end)
                last.end = std::max(segment.end, last.start + median);
            else
                segment.end = last.end;
            lastSpeechTimestamp = segment.end;
        }
        previousEnd = segment.end;
    }
    return segments;
}

} // namespace auralex
