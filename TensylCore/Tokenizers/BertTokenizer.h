#pragma once

#include "Platform/Text/Characters.h"
#include "TensylCore/Tokenizers/TokenizerModel.h"

#include <memory>

namespace tensyl {

/// Splits text into words, at spaces and tabs and around punctuation marks. Special tokens such as "[CLS]"
/// stay whole.
class BasicTokenizer {
public:
    /// With `doLowerCase`, the words are in lower case and without accents.
    explicit BasicTokenizer(bool doLowerCase) : doLowerCase_(doLowerCase) {}
    std::vector<std::string> tokenize(std::string_view text) const;

private:
    bool doLowerCase_;
};

/// Splits a word into pieces that are in the vocabulary. From the start of the word on, each piece is as long
/// as possible. All but the first begin with "##": "tokens" may become "token" and "##s". If a part of the
/// word fits no piece, the whole word becomes the unknown token.
class WordpieceTokenizer {
public:
    using Vocabulary = std::unordered_map<std::string, int, platform::text::Hash, platform::text::Equal>;
    static constexpr std::string_view unkToken = "[UNK]";
    static constexpr std::size_t maxInputCharsPerWord = 100; ///< longer words are unknown

    explicit WordpieceTokenizer(Vocabulary vocab) : vocab_(std::move(vocab)) {}
    std::vector<std::string> tokenize(std::string_view word) const;
    const Vocabulary& vocab() const { return vocab_; }

private:
    Vocabulary vocab_;
};

/// The tokenizer of BERT models. Splits text into words, then each word into pieces.
class BertTokenizer : public TokenizingModel {
public:
    struct Settings {
        bool tokenizeChineseChars = true;
        std::optional<std::string> bosToken, eosToken;
        bool fuseUnknownTokens = false;
        bool doLowerCase = true;
    };
    BertTokenizer(WordpieceTokenizer::Vocabulary vocab, Settings settings);
    /// Throws TokenizerError.
    BertTokenizer(const Config& tokenizerConfig, const Config& tokenizerData, const TokenIds& addedTokens);

    std::vector<std::string> tokenize(std::string_view text) const override;
    std::optional<int> convertTokenToId(std::string_view token) const override;
    std::optional<std::string> convertIdToToken(int id) const override;

private:
    bool tokenizeChineseChars_;
    BasicTokenizer basicTokenizer_;
    WordpieceTokenizer wordpieceTokenizer_;
    std::unordered_map<int, std::string> idsToTokens_;
};

} // namespace tensyl
