#pragma once

#include "Auralex/Models/WhisperTokenizer.h"
#include "Platform/System/Path.h"
#include "TensylCore/Tokenizers/AutoTokenizerWrapper.h"

namespace auralex {

/// Makes any tokenizer usable as a WhisperTokenizer.
class WhisperTokenizerWrapper : public WhisperTokenizer {
public:
    /// `tokenizerFolder` is the folder that the tokenizer was loaded from, if any.
    explicit WhisperTokenizerWrapper(tensyl::TokenizerWrapper tokenizer,
                                     std::optional<platform::Path> tokenizerFolder = std::nullopt);

    std::vector<int> encode(const std::string& text) const override;
    std::string decode(const std::vector<int>& tokens) const override;
    std::optional<int> convertTokenToId(const std::string& token) const override;
    std::optional<std::string> convertIdToToken(int id) const override;
    const SpecialTokens& specialTokens() const override { return specialTokens_; }
    const std::set<int>& allLanguageTokens() const override { return allLanguageTokens_; }
    /// Groups tokens into words. A single punctuation mark is usually a word of its own. Text in a script
    /// without spaces, such as Chinese, is split as finely as the tokens allow.
    WordTokens splitToWordTokens(const std::vector<int>& tokenIds) const override;

    const std::optional<platform::Path>& tokenizerFolder() const { return tokenizerFolder_; }

private:
    WordTokens splitOnCharacters(const std::vector<int>& tokens) const;
    WordTokens splitOnSpaces(const std::vector<int>& tokens) const;

    tensyl::TokenizerWrapper tokenizer_;
    std::optional<platform::Path> tokenizerFolder_;
    SpecialTokens specialTokens_;
    std::set<int> allLanguageTokens_;
};

} // namespace auralex
