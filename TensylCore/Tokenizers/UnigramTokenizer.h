#pragma once

#include "TensylCore/Tokenizers/TokenizerModel.h"
#include "TensylCore/Tokenizers/Trie.h"

namespace tensyl {

/// Splits text into the pieces with the highest total score. Each piece of the vocabulary has a score, and
/// its position is its id.
class UnigramTokenizer : public TokenizingModel {
public:
    struct SentencePieceToken {
        std::string token;
        float score = 0;
    };

    /// Throws TokenizerError. Ignores the added tokens.
    UnigramTokenizer(const Config& tokenizerConfig, const Config& tokenizerData, const TokenIds& addedTokens);

    std::vector<std::string> tokenize(std::string_view text) const override;
    std::optional<int> convertTokenToId(std::string_view token) const override;
    std::optional<std::string> convertIdToToken(int id) const override;

private:
    std::vector<SentencePieceToken> vocab_;
    float unknownScore_ = 0; ///< for a character that isn't in the vocabulary
    TokenIds tokensToIds_;
    TokenIds characterNumbers_; ///< a number for each character of the vocabulary, for the trie
    Trie trie_;
};

using T5Tokenizer = UnigramTokenizer;

} // namespace tensyl
