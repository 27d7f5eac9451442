#include "Auralex/Text/LogitsFilters.h"

#include "Auralex/Models/Logging.h"
#include "Auralex/Text/Logits.h"
#include "Platform/Models/Scores.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace auralex {

using platform::Float16;
using platform::MLMultiArray;

namespace {

const auto impossible = static_cast<Float16>(-INFINITY);

/// Rules out the tokens from `begin` up to, but not including, `end`. Ignores ids outside the vocabulary.
void suppress(std::span<Float16> scores, int begin, int end) {
    const auto size = static_cast<int>(scores.size());
    begin = std::clamp(begin, 0, size);
    std::fill(scores.begin() + begin, scores.begin() + std::clamp(end, begin, size), impossible);
}

void suppress(std::span<Float16> scores, int token) {
    if (token >= 0 && static_cast<std::size_t>(token) < scores.size()) scores[token] = impossible;
}

} // namespace

SuppressTokensFilter::SuppressTokensFilter(std::vector<int> suppressTokens)
    : suppressTokens_(std::move(suppressTokens)) {
    if (std::any_of(suppressTokens_.begin(), suppressTokens_.end(), [](int token) { return token < 0; }))
        Logging::debug("SuppressTokensFilter: ignoring negative ids in suppressTokens; the -1 sentinel "
                       "(suppress default non-speech tokens) is not supported");
}

void SuppressTokensFilter::filterLogits(const MLMultiArray& logits, const std::vector<int>&) const {
    const std::span<Float16> scores = scoresOf(logits);
    for (const int token : suppressTokens_) suppress(scores, token);
}

void SuppressBlankFilter::filterLogits(const MLMultiArray& logits, const std::vector<int>& tokens) const {
    if (std::ssize(tokens) != promptLength_) return;
    const std::span<Float16> scores = scoresOf(logits);
    suppress(scores, specialTokens_.whitespaceToken);
    suppress(scores, specialTokens_.endToken);
}

void TimestampRulesFilter::filterLogits(const MLMultiArray& logits, const std::vector<int>& tokens) const {
    std::ptrdiff_t textBegin = promptLength_;
    if (isModelMultilingual_) {
        // A transcript begins with three tokens: its start, the language and the task. If the prompt lacks
        // the task, the model chooses it, and the text begins after that token.
        const auto beginning = std::span(tokens).first(
            std::min(tokens.size(), static_cast<std::size_t>(std::max<std::ptrdiff_t>(textBegin, 3))));
        const auto task = std::find_if(beginning.begin(), beginning.end(), [&](int token) {
            return token == specialTokens_.transcribeToken || token == specialTokens_.translateToken;
        });
        if (task == beginning.end()) return; // the text hasn't begun yet
        textBegin = std::max(textBegin, task - beginning.begin() + 1);
    }
    if (std::ssize(tokens) < textBegin) return;

    const std::span<Float16> scores = scoresOf(logits);
    const auto vocabularySize = static_cast<int>(scores.size());
    const int timeBegin = std::clamp(specialTokens_.timeTokenBegin, 0, vocabularySize);
    suppress(scores, specialTokens_.noTimestampsToken);

    const auto text = std::span(tokens).subspan(textBegin);
    const auto isTimestamp = [&](int token) { return token >= timeBegin; };
    const auto last = std::find_if(text.rbegin(), text.rend(), isTimestamp);
    if (last != text.rend()) {
        const bool endsWithTimestamp = last == text.rbegin();
        // Between two segments, there are two timestamps: the end of the first and the start of the second.
        // After "text, time", the start of the second is still missing, so text is ruled out. After any other
        // timestamp, which starts a segment, another timestamp is ruled out.
        const bool endsSegment = endsWithTimestamp && text.size() > 1 && !isTimestamp(text[text.size() - 2]);
        if (endsSegment)
            suppress(scores, 0, specialTokens_.endToken);
        else if (endsWithTimestamp)
            suppress(scores, timeBegin, vocabularySize);
        // Times must increase, but a segment may start at the time at which the previous one ended.
        suppress(scores, timeBegin, endsSegment ? *last : *last + 1);
    } else if (!text.empty()) {
        // The first segment began at the timestamp in the prompt, so its end must be later.
        const auto prompt = std::span(tokens).first(textBegin);
        const auto opening = std::find_if(prompt.rbegin(), prompt.rend(), isTimestamp);
        if (opening != prompt.rend()) suppress(scores, timeBegin, *opening + 1);
    }

    // If all timestamps together are likelier than any other token, rules out the other tokens. Scores minus
    // `logSum` are log probabilities. They are compared in half precision, like the scores themselves.
    const auto others = platform::summarizeScores(scores.first(timeBegin));
    const auto timestamps = platform::summarizeScores(scores.subspan(timeBegin));
    const float greater = std::max(others.logSumExp, timestamps.logSumExp);
    const float logSum =
        greater + std::log(std::exp(others.logSumExp - greater) + std::exp(timestamps.logSumExp - greater));
    if (static_cast<Float16>(timestamps.logSumExp - logSum) > static_cast<Float16>(others.greatest - logSum))
        suppress(scores, 0, timeBegin);
}

void LanguageLogitsFilter::filterLogits(const MLMultiArray& logits, const std::vector<int>& tokens) const {
    if (std::ssize(tokens) < promptLength_) return;
    const std::span<Float16> scores = scoresOf(logits);
    // Rules out all tokens between the language tokens.
    int next = 0;
    for (const int language : allLanguageTokens_) {
        suppress(scores, next, language);
        next = language + 1;
    }
    suppress(scores, next, static_cast<int>(scores.size()));
}

} // namespace auralex
