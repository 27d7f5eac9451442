#pragma once

#include "Auralex/Models/WhisperTokenizer.h"
#include "Auralex/Text/LogitsFiltering.h"

#include <set>
#include <utility>
#include <vector>

namespace auralex {

/// Never these tokens. Ids outside the vocabulary have no effect.
class SuppressTokensFilter : public LogitsFiltering {
public:
    explicit SuppressTokensFilter(std::vector<int> suppressTokens);
    void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const override;

private:
    std::vector<int> suppressTokens_;
};

/// A window neither begins with a blank nor ends before it began. `sampleBegin` is the length of the forced
/// prompt, here and below.
class SuppressBlankFilter : public LogitsFiltering {
public:
    SuppressBlankFilter(const SpecialTokens& specialTokens, int sampleBegin)
        : specialTokens_(specialTokens), sampleBegin_(sampleBegin) {}
    void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const override;

private:
    SpecialTokens specialTokens_;
    int sampleBegin_;
};

/// Timestamps come in pairs, never run backwards, and come whenever they are likelier together than any
/// single other token. Does nothing until a multilingual model has chosen its task, or the prompt has.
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

/// Only the tokens of languages.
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
