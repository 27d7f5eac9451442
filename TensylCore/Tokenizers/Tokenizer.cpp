#include "TensylCore/Tokenizers/Tokenizer.h"

namespace tensyl {

namespace {

std::string describe(TokenizerError::Case kind, const std::string& detail) {
    switch (kind) {
    case TokenizerError::Case::unsupportedTokenizer:
        return "The tokenizer type '" + detail + "' is not supported.";
    case TokenizerError::Case::tooLong:
        return "Input is too long: " + detail;
    case TokenizerError::Case::mismatchedConfig:
        return "Tokenizer configuration mismatch: " + detail;
    case TokenizerError::Case::missingConfig:
        return "Tokenizer configuration is missing.";
    case TokenizerError::Case::missingTokenizerClassInConfig:
        return "The tokenizer class is not specified in the configuration.";
    case TokenizerError::Case::missingVocab:
        return "Vocabulary file is missing from the tokenizer configuration.";
    case TokenizerError::Case::malformedVocab:
        return "The vocabulary file is malformed or corrupted.";
    case TokenizerError::Case::unusableConfig:
        break;
    }
    return detail;
}

} // namespace

TokenizerError::TokenizerError(Case kind, const std::string& detail)
    : Error(describe(kind, detail)), kind(kind) {}

std::vector<std::optional<int>>
TokenLookup::convertTokensToIds(const std::vector<std::string>& tokens) const {
    std::vector<std::optional<int>> ids;
    for (const auto& token : tokens) ids.push_back(convertTokenToId(token));
    return ids;
}

std::vector<std::optional<std::string>> TokenLookup::convertIdsToTokens(const std::vector<int>& ids) const {
    std::vector<std::optional<std::string>> tokens;
    for (int id : ids) tokens.push_back(convertIdToToken(id));
    return tokens;
}

} // namespace tensyl
