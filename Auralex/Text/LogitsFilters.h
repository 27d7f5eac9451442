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

/// Prevents texts that are empty or begin with the token " ". `promptLength` is the number of tokens in the
/// prompt, after which the model's own text begins.
class SuppressBlankFilter : public LogitsFiltering {
public:
    SuppressBlankFilter(const SpecialTokens& specialTokens, int promptLength)
        : specialTokens_(specialTokens), promptLength_(promptLength) {}
    void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const override;

private:
    SpecialTokens specialTokens_;
    int promptLength_;
};

/// Makes timestamps come in pairs and never go back. If all timestamps together are likelier than any other
/// token, a timestamp must come next.
///
/// `promptLength` is the number of tokens in the prompt. With a multilingual model, this filter does nothing
/// until the prompt or the model has chosen the task.
class TimestampRulesFilter : public LogitsFiltering {
public:
    TimestampRulesFilter(const SpecialTokens& specialTokens, int promptLength, bool isModelMultilingual)
        : specialTokens_(specialTokens),
          promptLength_(promptLength),
          isModelMultilingual_(isModelMultilingual) {}
    void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const override;

private:
    SpecialTokens specialTokens_;
    int promptLength_;
    bool isModelMultilingual_;
};

/// Allows only language tokens, so that the next token tells the language. Does nothing until all
/// `promptLength` tokens of the prompt are there.
class LanguageLogitsFilter : public LogitsFiltering {
public:
    LanguageLogitsFilter(std::set<int> allLanguageTokens, int promptLength)
        : allLanguageTokens_(std::move(allLanguageTokens)), promptLength_(promptLength) {}
    void filterLogits(const platform::MLMultiArray& logits, const std::vector<int>& tokens) const override;

private:
    std::set<int> allLanguageTokens_;
    int promptLength_;
};

} // namespace auralex
