#pragma once

#include "Platform/Text/Characters.h"
#include "TensylCore/Tokenizers/TokenizerModel.h"

#include <memory>

namespace tensyl {

/// Splits text into words, at white space and around every punctuation mark.
class BasicTokenizer {
public:
    /// `doLowerCase` also removes accents.
    explicit BasicTokenizer(bool doLowerCase) : doLowerCase_(doLowerCase) {}
    std::vector<std::string> tokenize(std::string_view text) const;

private:
    bool doLowerCase_;
};

/// Splits a word into the longest pieces in the vocabulary, greedily from the start. All but the first begin
/// with "##". If a part isn't in the vocabulary, the whole word is unknown.
class WordpieceTokenizer {
public:
    using Vocabulary = std::unordered_map<std::string, int, platform::text::Hash, platform::text::Equal>;
    static constexpr std::string_view unkToken = "[UNK]";
    static constexpr std::size_t maxInputCharsPerWord = 100;

    explicit WordpieceTokenizer(Vocabulary vocab) : vocab_(std::move(vocab)) {}
    std::vector<std::string> tokenize(std::string_view word) const;
    const Vocabulary& vocab() const { return vocab_; }

private:
    Vocabulary vocab_;
};

/// The WordPiece model.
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
