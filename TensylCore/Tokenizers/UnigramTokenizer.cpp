#include "TensylCore/Tokenizers/UnigramTokenizer.h"

#include "Platform/Text/Characters.h"
#include "TensylCore/Tokenizers/TokenLattice.h"

#include <algorithm>

namespace tensyl {

UnigramTokenizer::UnigramTokenizer(const Config& tokenizerConfig, const Config& tokenizerData,
                                   const TokenIds&) {
    const Config& model = tokenizerData["model"];
    const Config::Array* pieces = model["vocab"].array();
    if (!pieces) throw TokenizerError(TokenizerError::Case::missingVocab);
    float minScore = 999; // greater than any score: scores are log probabilities
    vocab_.reserve(pieces->size());
    for (const Config& piece : *pieces) {
        const Config::Array* parts = piece.array();
        const auto text = parts && !parts->empty() ? parts->front().string() : std::nullopt;
        const auto score = text ? parts->back().floating() : std::nullopt;
        if (!score) throw TokenizerError(TokenizerError::Case::malformedVocab);
        minScore = std::min(minScore, *score);
        vocab_.push_back({*text, *score});
    }
    const auto unknownId = tokenId(model["unkId"]);
    if (!unknownId || *unknownId < 0 || static_cast<std::size_t>(*unknownId) >= vocab_.size())
        throw TokenizerError(TokenizerError::Case::malformedVocab);

    tokensToIds_.reserve(vocab_.size());
    for (std::size_t id = 0; id < vocab_.size(); ++id) {
        // A piece that is listed twice keeps its first id.
        if (!tokensToIds_.try_emplace(vocab_[id].token, static_cast<int>(id)).second) continue;
        std::vector<int> sequence;
        for (std::string_view character : platform::text::characters(vocab_[id].token)) {
            const auto nextNumber = static_cast<int>(characterNumbers_.size()); // for a new character
            const auto [entry, isNew] = characterNumbers_.try_emplace(std::string(character), nextNumber);
            sequence.push_back(entry->second);
        }
        trie_.insert(sequence, static_cast<int>(id));
    }

    unknownScore_ = minScore - 10; // much less likely than any piece of the vocabulary
    unknown_ = {vocab_[*unknownId].token, unknownId};
    bos_ = withId(tokensToIds_, " "); // there is no special token, so a space begins a sequence
    eos_ = withId(tokensToIds_, tokenizerConfig["eosToken"].string());
    fuseUnknownTokens_ = true;
}

std::vector<std::string> UnigramTokenizer::tokenize(std::string_view text) const {
    TokenLattice lattice(text, bosTokenId().value_or(0), eosTokenId().value_or(0));
    std::vector<int> sequence;
    for (std::string_view character : lattice.characters())
        // -1 stands for a character that is in no piece of the vocabulary.
        sequence.push_back(valueIn(characterNumbers_, character).value_or(-1));
    for (std::size_t start = 0; start < sequence.size(); ++start) {
        bool hasSingle = false;
        for (const auto& [length, id] : trie_.prefixesOf(std::span(sequence).subspan(start))) {
            lattice.insert(start, length, vocab_[id].score, id);
            hasSingle = hasSingle || length == 1;
        }
        if (!hasSingle) lattice.insert(start, 1, unknownScore_, *unknownTokenId());
    }
    return lattice.tokens();
}

std::optional<int> UnigramTokenizer::convertTokenToId(std::string_view token) const {
    const auto id = valueIn(tokensToIds_, token);
    return id ? id : unknownTokenId();
}

std::optional<std::string> UnigramTokenizer::convertIdToToken(int id) const {
    if (id < 0 || static_cast<std::size_t>(id) >= vocab_.size()) return std::nullopt;
    return vocab_[id].token;
}

} // namespace tensyl
