#pragma once

#include "Auralex/Models/WhisperTokenizer.h"
#include "Auralex/Text/LogitsFiltering.h"

#include <set>
#include <utility>
#include <vector>

namespace auralex {

/// Rules out these tokens. Ids outside the vocabulary have no effect.
class SuppressTokensFilter : public LogitsFiltering {
public:
    explicit SuppressTokensFilter(std::vector<int> suppressTokens);
    void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const override;

private:
    std::vector<int> suppressTokens_;
};

/// Keeps a window from beginning with a space or the end token. `sampleBegin` is the length of the forced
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

/// Makes timestamps come in pairs and never run backwards, and forces one if together they are likelier than
/// any single other token. For a multilingual model, does nothing until the prompt or the model has chosen
/// the task.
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

/// Allows only language tokens.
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
