#pragma once

#include "TensylCore/Tokenizers/Config.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

#include <functional>
#include <memory>
#include <unordered_map>

namespace tensyl {

/// A hash for maps whose keys are texts. It lets them look up a string view without copying it.
struct TextHash {
    using is_transparent = void;
    std::size_t operator()(std::string_view text) const { return std::hash<std::string_view>()(text); }
};
using TokenIds = std::unordered_map<std::string, int, TextHash, std::equal_to<>>;

/// Returns the value of a key, or nothing if the map doesn't have it.
template<class Map, class Key>
std::optional<typename Map::mapped_type> valueIn(const Map& map, const Key& key) {
    const auto found = map.find(key);
    return found == map.end() ? std::nullopt : std::optional(found->second);
}

/// Splits a piece of text, as returned by a PreTokenizer, into tokens of the vocabulary.
class TokenizingModel : public TokenLookup {
public:
    virtual std::vector<std::string> tokenize(std::string_view text) const = 0;
    /// Returns whether a run of unknown tokens is reduced to one.
    bool fuseUnknownTokens() const { return fuseUnknownTokens_; }

protected:
    /// Adds the token's id, if the vocabulary has it.
    template<class Ids>
    static SpecialToken withId(const Ids& ids, const std::optional<std::string>& token) {
        return {token, token ? valueIn(ids, *token) : std::nullopt};
    }

    bool fuseUnknownTokens_ = false;
};

namespace TokenizerModel {

/// Creates the model that the configuration names in "tokenizer_class". For an unknown name, throws if
/// `strict` is true. Otherwise uses byte-pair encoding and prints a warning. Throws TokenizerError.
std::unique_ptr<TokenizingModel> from(const Config& tokenizerConfig, const Config& tokenizerData,
                                      const TokenIds& addedTokens, bool strict);

/// Returns the configuration's "tokenizer_class" without "Fast".
std::optional<std::string> className(const Config& tokenizerConfig);
std::optional<std::string> unknownToken(const Config& tokenizerConfig);

} // namespace TokenizerModel

/// Returns the text of a special token, which is a string or an object with "content".
std::optional<std::string> addedTokenAsString(const Config& token);

/// Returns the value as a token id, or nothing if it isn't a 32-bit integer.
std::optional<int> tokenId(const Config& value);

namespace Utils {

/// Turns a map from tokens to ids into one from ids to tokens.
template<class Ids>
std::unordered_map<int, std::string> invert(const Ids& ids) {
    std::unordered_map<int, std::string> tokens;
    tokens.reserve(ids.size());
    for (const auto& [token, id] : ids) tokens.insert_or_assign(id, token);
    return tokens;
}

} // namespace Utils

} // namespace tensyl
