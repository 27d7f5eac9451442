#include "TensylCore/Tokenizers/BertTokenizer.h"

#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Forms.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Tokenizers/ChineseCharacters.h"

#include <algorithm>
#include <array>

namespace tensyl {

namespace {

/// The special tokens, which aren't split at their brackets.
constexpr std::array<std::string_view, 5> neverSplit = {"[UNK]", "[SEP]", "[PAD]", "[CLS]", "[MASK]"};

bool isPunctuation(std::string_view character) {
    const char32_t first = platform::utf8::first(character);
    // All ASCII symbols count as punctuation marks, even "$" and "+".
    const bool asciiSymbol = (first >= 33 && first <= 47) || (first >= 58 && first <= 64) ||
                             (first >= 91 && first <= 96) || (first >= 123 && first <= 126);
    return asciiSymbol || platform::codepoints::isPunctuation(first);
}

WordpieceTokenizer::Vocabulary readVocabulary(const Config& tokenizerData, const TokenIds& addedTokens) {
    const Config::Dictionary* entries = tokenizerData["model"]["vocab"].dictionary();
    if (!entries) throw TokenizerError(TokenizerError::Case::missingVocab);
    WordpieceTokenizer::Vocabulary vocab;
    vocab.reserve(entries->size() + addedTokens.size());
    for (const auto& [token, value] : *entries)
        if (auto id = tokenId(value)) vocab.insert_or_assign(token.string(), *id);
    if (const Config::Array* added = tokenizerData["addedTokens"].array())
        for (const Config& token : *added) {
            const auto id = tokenId(token["id"]);
            const auto content = token["content"].string();
            if (id && content) vocab.insert_or_assign(*content, *id);
        }
    // The tokens that the caller adds replace those in the files.
    for (const auto& [token, id] : addedTokens) vocab.insert_or_assign(token, id);
    return vocab;
}

BertTokenizer::Settings readSettings(const Config& config) {
    return {.tokenizeChineseChars = config["handleChineseChars"].boolean().value_or(true),
            .bosToken = config["bosToken"].string(),
            .eosToken = config["eosToken"].string(),
            .fuseUnknownTokens = config["fuseUnk"].boolean().value_or(false),
            .doLowerCase = config["doLowerCase"].boolean().value_or(true)};
}

} // namespace

std::vector<std::string> BasicTokenizer::tokenize(std::string_view text) const {
    // A vocabulary in lower case has no accents either, so they are removed. Lower case is applied later,
    // word by word, because the special tokens must keep their capitals.
    const std::string source = doLowerCase_ ? platform::text::withoutMarks(text) : std::string(text);
    std::vector<std::string> words;
    for (std::string_view originalWord :
         platform::text::splitAtSpace(source, platform::text::Space::blanks)) {
        if (std::find(neverSplit.begin(), neverSplit.end(), originalWord) != neverSplit.end()) {
            words.emplace_back(originalWord);
            continue;
        }
        const std::string word =
            doLowerCase_ ? platform::text::lowercased(originalWord) : std::string(originalWord);
        std::string pending;
        for (std::string_view character : platform::text::characters(word)) {
            if (!isPunctuation(character)) {
                pending += character;
                continue;
            }
            if (!pending.empty()) words.push_back(std::exchange(pending, {}));
            words.emplace_back(character);
        }
        if (!pending.empty()) words.push_back(pending);
    }
    return words;
}

std::vector<std::string> WordpieceTokenizer::tokenize(std::string_view word) const {
    const auto characters = platform::text::characters(word);
    if (characters.size() > maxInputCharsPerWord) return {std::string(unkToken)};
    std::vector<std::string> pieces;
    for (std::size_t start = 0; start < characters.size();) {
        const char* begin = characters[start].data();
        std::size_t end = characters.size();
        std::string candidate;
        for (; end > start; --end) {
            // The longest piece is tried first.
            candidate = start > 0 ? "##" : "";
            candidate.append(begin, characters[end - 1].data() + characters[end - 1].size());
            if (vocab_.contains(candidate)) break;
        }
        if (end == start) return {std::string(unkToken)};
        pieces.push_back(std::move(candidate));
        start = end;
    }
    return pieces;
}

BertTokenizer::BertTokenizer(WordpieceTokenizer::Vocabulary vocab, Settings settings)
    : tokenizeChineseChars_(settings.tokenizeChineseChars),
      basicTokenizer_(settings.doLowerCase),
      wordpieceTokenizer_(std::move(vocab)),
      idsToTokens_(Utils::invert(wordpieceTokenizer_.vocab())) {
    const auto& ids = wordpieceTokenizer_.vocab();
    bos_ = withId(ids, settings.bosToken);
    eos_ = withId(ids, settings.eosToken);
    unknown_ = withId(ids, std::string(WordpieceTokenizer::unkToken));
    fuseUnknownTokens_ = settings.fuseUnknownTokens;
}

BertTokenizer::BertTokenizer(const Config& tokenizerConfig, const Config& tokenizerData,
                             const TokenIds& addedTokens)
    : BertTokenizer(readVocabulary(tokenizerData, addedTokens), readSettings(tokenizerConfig)) {}

std::vector<std::string> BertTokenizer::tokenize(std::string_view text) const {
    std::vector<std::string> tokens;
    const auto words = basicTokenizer_.tokenize(tokenizeChineseChars_ ? spacingOutChineseCharacters(text)
                                                                      : std::string(text));
    for (const auto& word : words)
        for (auto& piece : wordpieceTokenizer_.tokenize(word)) tokens.push_back(std::move(piece));
    return tokens;
}

std::optional<int> BertTokenizer::convertTokenToId(std::string_view token) const {
    const auto id = valueIn(wordpieceTokenizer_.vocab(), token);
    return id ? id : unknownTokenId();
}

std::optional<std::string> BertTokenizer::convertIdToToken(int id) const { return valueIn(idsToTokens_, id); }

} // namespace tensyl
