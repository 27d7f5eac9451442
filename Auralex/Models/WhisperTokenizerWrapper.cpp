#include "Auralex/Models/WhisperTokenizerWrapper.h"

#include "Auralex/Models/Constants.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <algorithm>
#include <utility>

namespace auralex {

namespace {

constexpr std::string_view replacementCharacter = "\uFFFD";

/// The texts of the special tokens, each with the field for its id.
constexpr std::pair<const char*, int SpecialTokens::*> specialTexts[] = {
    {"<|endoftext|>", &SpecialTokens::endToken},
    {"<|en|>", &SpecialTokens::englishToken},
    {"<|nospeech|>", &SpecialTokens::noSpeechToken},
    {"<|notimestamps|>", &SpecialTokens::noTimestampsToken},
    {"<|endoftext|>", &SpecialTokens::specialTokenBegin}, // also the first special token
    {"<|startofprev|>", &SpecialTokens::startOfPreviousToken},
    {"<|startoftranscript|>", &SpecialTokens::startOfTranscriptToken},
    {"<|0.00|>", &SpecialTokens::timeTokenBegin},
    {"<|transcribe|>", &SpecialTokens::transcribeToken},
    {"<|translate|>", &SpecialTokens::translateToken},
    {" ", &SpecialTokens::whitespaceToken},
};

/// Returns whether a character is Chinese, Japanese, Thai, Lao or Burmese. These scripts have no spaces
/// between words.
bool isFromUnspacedScript(char32_t c) {
    // The Unicode blocks of these scripts.
    constexpr std::pair<char32_t, char32_t> ranges[] = {{0x0E00, 0x0EFF}, {0x1000, 0x109F},  {0x3040, 0x30FF},
                                                        {0x31F0, 0x31FF}, {0x3400, 0x4DBF},  {0x4E00, 0x9FFF},
                                                        {0xA9E0, 0xA9FF}, {0xAA60, 0xAA7F},  {0xF900, 0xFAFF},
                                                        {0xFF66, 0xFF9F}, {0x20000, 0x3FFFF}};
    return std::any_of(std::begin(ranges), std::end(ranges),
                       [c](const auto& range) { return range.first <= c && c <= range.second; });
}

/// Returns whether most of the text is in a script without spaces between words. A character of such a script
/// counts as three letters of an alphabet, because it says about as much.
bool isMostlyUnspaced(std::string_view text) {
    std::size_t unspacedLetters = 0, otherLetters = 0;
    for (std::size_t position = 0; position < text.size();) {
        const char32_t c = platform::utf8::next(text, position);
        if (!platform::codepoints::isLetter(c)) continue;
        if (isFromUnspacedScript(c))
            ++unspacedLetters;
        else
            ++otherLetters;
    }
    return 3 * unspacedLetters > otherLetters;
}

bool isSinglePunctuation(std::string_view text) {
    text = platform::text::trimmed(text, platform::text::Space::blanks);
    if (text.empty()) return false;
    std::size_t position = 0;
    return platform::codepoints::isPunctuation(platform::utf8::next(text, position)) &&
           position == text.size();
}

} // namespace

WhisperTokenizerWrapper::WhisperTokenizerWrapper(tensyl::TokenizerWrapper tokenizer,
                                                 std::optional<platform::Path> tokenizerFolder)
    : tokenizer_(std::move(tokenizer)), tokenizerFolder_(std::move(tokenizerFolder)) {
    for (const auto& [text, field] : specialTexts)
        if (const auto id = tokenizer_->convertTokenToId(text)) specialTokens_.*field = *id;
    for (const std::string& code : Constants::languageCodes()) {
        const auto id = tokenizer_->convertTokenToId("<|" + code + "|>");
        // For a language that the vocabulary lacks, a tokenizer may return the id of the end token, which is
        // the first special token.
        if (id && *id > specialTokens_.specialTokenBegin) allLanguageTokens_.insert(*id);
    }
}

std::vector<int> WhisperTokenizerWrapper::encode(const std::string& text) const {
    return tokenizer_->encode(text);
}

std::string WhisperTokenizerWrapper::decode(const std::vector<int>& tokens) const {
    return tokenizer_->decode(tokens);
}

std::optional<int> WhisperTokenizerWrapper::convertTokenToId(const std::string& token) const {
    return tokenizer_->convertTokenToId(token);
}

std::optional<std::string> WhisperTokenizerWrapper::convertIdToToken(int id) const {
    return tokenizer_->convertIdToToken(id);
}

WhisperTokenizer::WordTokens
WhisperTokenizerWrapper::splitToWordTokens(const std::vector<int>& tokenIds) const {
    std::vector<int> text;
    std::copy_if(tokenIds.begin(), tokenIds.end(), std::back_inserter(text),
                 [&](int token) { return token < specialTokens_.specialTokenBegin; });
    return isMostlyUnspaced(decode(text)) ? splitOnCharacters(tokenIds) : splitOnSpaces(tokenIds);
}

/// Splits tokens into the smallest groups that are valid text. A rare character may consist of several
/// tokens, which stay together. If one of them is missing, the group that begins with the others may never
/// become valid text. This group and all later tokens are then left out.
WhisperTokenizer::WordTokens
WhisperTokenizerWrapper::splitOnCharacters(const std::vector<int>& tokens) const {
    const std::string whole = decode(tokens);
    const std::vector<std::string_view> wholeCharacters = platform::text::characters(whole);
    WordTokens result;
    std::vector<int> group;
    std::size_t charactersBefore = 0; // those of the previous groups
    for (const int token : tokens) {
        group.push_back(token);
        std::string text = decode(group);
        const std::vector<std::string_view> characters = platform::text::characters(text);
        const auto replacement = std::find(characters.begin(), characters.end(), replacementCharacter);
        if (replacement != characters.end()) {
            // If the whole text has a replacement character in the same place, it is a part of the text.
            // Otherwise, the next tokens complete this character.
            const std::size_t position = charactersBefore + (replacement - characters.begin());
            const bool isPartOfText =
                position < wholeCharacters.size() && wholeCharacters[position] == replacementCharacter;
            if (!isPartOfText) continue;
        }
        charactersBefore += characters.size();
        result.words.push_back(std::move(text));
        result.wordTokens.push_back(std::exchange(group, {}));
    }
    return result;
}

/// Joins the groups of `splitOnCharacters` to words. A new word begins at each space, special token and
/// single punctuation mark.
WhisperTokenizer::WordTokens WhisperTokenizerWrapper::splitOnSpaces(const std::vector<int>& tokens) const {
    WordTokens groups = splitOnCharacters(tokens);
    WordTokens result;
    for (std::size_t i = 0; i < groups.words.size(); ++i) {
        std::string& text = groups.words[i];
        std::vector<int>& ids = groups.wordTokens[i];
        if (result.words.empty() || ids.front() >= specialTokens_.specialTokenBegin ||
            text.starts_with(' ') || isSinglePunctuation(text)) {
            result.words.push_back(std::move(text));
            result.wordTokens.push_back(std::move(ids));
        } else {
            result.words.back() += text;
            result.wordTokens.back().insert(result.wordTokens.back().end(), ids.begin(), ids.end());
        }
    }
    return result;
}

} // namespace auralex
