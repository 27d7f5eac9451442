#pragma once

#include "Auralex/Models/WhisperTokenizer.h"
#include "Auralex/Text/LogitsFiltering.h"

#include <set>
#include <utility>
#include <vector>

namespace auralex {

/// Rules out the given tokens. Ids outside the vocabulary have no effect.
class SuppressTokensFilter : public LogitsFiltering {
public:
    explicit SuppressTokensFilter(std::vector<int> suppressTokens);
    void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const override;

private:
    std::vector<int> suppressTokens_;
};

/// Prevents windows that are empty or begin with the token " ". `sampleBegin` is the length of the forced
/// prompt, after which the model's own text begins.
class SuppressBlankFilter : public LogitsFiltering {
public:
    SuppressBlankFilter(const SpecialTokens& specialTokens, int sampleBegin)
        : specialTokens_(specialTokens), sampleBegin_(sampleBegin) {}
    void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const override;

private:
    SpecialTokens specialTokens_;
    int sampleBegin_;
};

/// Makes timestamps come in pairs and never go back. If all timestamps together are likelier than any other
/// token, a timestamp must come next.
///
/// `sampleBegin` is the length of the forced prompt. With a multilingual model, this filter does nothing
/// until the prompt or the model has chosen the task.
class TimestampRulesFilter : public LogitsFiltering {
public:
    TimestampRulesFilter(const SpecialTokens& specialTokens, int sampleBegin, bool isModelMultilingual)
        : specialTokens_(specialTokens),
          sampleBegin_(sampleBegin),
          isModelMultilingual_(isModelMultilingual) {}
    void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const override;

private:
    SpecialTokens specialTokens_;
    int sampleBegin_;
    bool isModelMultilingual_;
};

/// Allows only language tokens, once the text has at least `sampleBegin` tokens.
class LanguageLogitsFilter : public LogitsFiltering {
public:
    LanguageLogitsFilter(std::set<int> allLanguageTokens, int sampleBegin)
        : allLanguageTokens_(std::move(allLanguageTokens)), sampleBegin_(sampleBegin) {}
    void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const override;

private:
    std::set<int> allLanguageTokens_;
    int sampleBegin_;
};

} // namespace auralex
