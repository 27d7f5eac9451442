#pragma once

#include "Platform/System/Error.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

/// Thrown if a tokenizer's files are unusable or a text is too long for it.
class TokenizerError : public platform::Error {
public:
    enum class Case {
        unsupportedTokenizer, ///< `detail` is the name of the class
        tooLong,
        mismatchedConfig, ///< a special token is to be added, but the configuration doesn't name it
        missingConfig,
        missingTokenizerClassInConfig,
        missingVocab,
        malformedVocab,
        unusableConfig, ///< a part of the configuration is unusable; `detail` is the whole message
    };
    explicit TokenizerError(Case kind, const std::string& detail = "");

    Case kind;
};

/// Converts between tokens and their ids, and knows the special tokens: BOS begins a sequence, EOS ends it,
/// and the unknown token replaces those that aren't in the vocabulary. Immutable and thread-safe.
class TokenLookup {
public:
    virtual ~TokenLookup() = default;

    /// Returns the id of the unknown token, if there is one, for a token that isn't in the vocabulary.
    virtual std::optional<int> convertTokenToId(std::string_view token) const = 0;
    virtual std::optional<std::string> convertIdToToken(int id) const = 0;
    std::vector<std::optional<int>> convertTokensToIds(const std::vector<std::string>& tokens) const;
    std::vector<std::optional<std::string>> convertIdsToTokens(const std::vector<int>& ids) const;

    const std::optional<std::string>& bosToken() const { return bos_.token; }
    const std::optional<std::string>& eosToken() const { return eos_.token; }
    const std::optional<std::string>& unknownToken() const { return unknown_.token; }
    std::optional<int> bosTokenId() const { return bos_.id; }
    std::optional<int> eosTokenId() const { return eos_.id; }
    std::optional<int> unknownTokenId() const { return unknown_.id; }

protected:
    struct SpecialToken {
        std::optional<std::string> token;
        std::optional<int> id;
    };
    SpecialToken bos_, eos_, unknown_;
};

/// Converts text to token ids and back. Throws TokenizerError `tooLong` if a regular expression needs too
/// much time or memory for the text.
class Tokenizer : public TokenLookup {
public:
    virtual std::vector<std::string> tokenize(std::string_view text) const = 0;
    virtual std::vector<int> encode(std::string_view text, bool addSpecialTokens = true) const = 0;
    virtual std::string decode(const std::vector<int>& tokens, bool skipSpecialTokens = false) const = 0;
};

} // namespace tensyl
