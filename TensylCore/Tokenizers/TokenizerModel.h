#pragma once

#include "TensylCore/Tokenizers/Config.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

#include <functional>
#include <memory>
#include <unordered_map>

namespace tensyl {

/// A map by exact text that finds views without copying them.
struct TextHash {
    using is_transparent = void;
    std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};
using TokenIds = std::unordered_map<std::string, int, TextHash, std::equal_to<>>;

template<class Map, class Key>
std::optional<typename Map::mapped_type> valueIn(const Map& map, const Key& key) {
    const auto found = map.find(key);
    return found == map.end() ? std::nullopt : std::optional(found->second);
}

/// Cuts one pre-tokenized piece of text into the tokens of its vocabulary.
class TokenizingModel : public TokenLookup {
public:
    virtual std::vector<std::string> tokenize(std::string_view text) const = 0;
    /// Whether a run of unknown tokens counts as one.
    bool fuseUnknownTokens() const { return fuseUnknownTokens_; }

protected:
    template<class Ids>
    static Role role(const Ids& ids, const std::optional<std::string>& token) {
        return {token, token ? valueIn(ids, *token) : std::nullopt};
    }

    bool fuseUnknownTokens_ = false;
};

namespace TokenizerModel {

/// Builds the model that the configuration's "tokenizer_class" names. An unlisted name throws when strict,
/// and else means byte-pair encoding, with a warning on standard output. Throws TokenizerError.
std::unique_ptr<TokenizingModel> from(const Config& tokenizerConfig, const Config& tokenizerData,
                                      const TokenIds& addedTokens, bool strict);

/// The configuration's "tokenizer_class", "Fast" taken out.
std::optional<std::string> className(const Config& tokenizerConfig);
std::optional<std::string> unknownToken(const Config& tokenizerConfig);

} // namespace TokenizerModel

/// A special token's text, written as a plain string or as an object with "content".
std::optional<std::string> addedTokenAsString(const Config& token);

/// An integer that fits a token id.
std::optional<int> tokenId(const Config& value);

namespace Utils {

/// Tokens by id.
template<class Ids>
std::unordered_map<int, std::string> invert(const Ids& ids) {
    std::unordered_map<int, std::string> tokens;
    tokens.reserve(ids.size());
    for (const auto& [token, id] : ids) tokens.insert_or_assign(id, token);
    return tokens;
}

} // namespace Utils

} // namespace tensyl
