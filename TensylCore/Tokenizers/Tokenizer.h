#pragma once

#include "Platform/System/Error.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace tensyl {

class TokenizerError : public platform::Error {
public:
    enum class Case {
        unsupportedTokenizer, ///< names a class
        tooLong,
        mismatchedConfig,
        missingConfig,
        missingTokenizerClassInConfig,
        missingVocab,
        malformedVocab,
        unusableStage, ///< one of the tokenizer's stages can't be built; the detail is the whole text
    };
    explicit TokenizerError(Case kind, const std::string& detail = "");

    Case kind;
};

/// Tokens by id, ids by token, and the tokens with a role. Never changes; any thread.
class TokenLookup {
public:
    virtual ~TokenLookup() = default;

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
    struct Role {
        std::optional<std::string> token;
        std::optional<int> id;
    };
    Role bos_, eos_, unknown_;
};

/// Turns text into token ids and back. A text that its expressions can't cope with is `tooLong`.
class Tokenizer : public TokenLookup {
public:
    virtual std::vector<std::string> tokenize(std::string_view text) const = 0;
    virtual std::vector<int> encode(std::string_view text, bool addSpecialTokens = true) const = 0;
    virtual std::string decode(const std::vector<int>& tokens, bool skipSpecialTokens = false) const = 0;
};

} // namespace tensyl
