#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

namespace auralex {

/// The ids of the tokens that control the decoder, by default those of most public multilingual models.
struct SpecialTokens {
    int endToken = 50257;
    int englishToken = 50259;
    int noSpeechToken = 50362;
    int noTimestampsToken = 50363;
    int specialTokenBegin = 50257;    ///< all lower ids are text
    int startOfPreviousToken = 50361; ///< followed by earlier text, as context
    int startOfTranscriptToken = 50258;
    int timeTokenBegin = 50364; ///< means 0.00 s; each further id is 0.02 s later
    int transcribeToken = 50359;
    int translateToken = 50358;
    int whitespaceToken = 220;

    bool operator==(const SpecialTokens&) const = default;
};

/// Converts text to tokens, which are words or parts of words, and back. Each token has an id, and most
/// functions use only that. Immutable and thread-safe.
class WhisperTokenizer {
public:
    struct WordTokens {
        std::vector<std::string> words;
        std::vector<std::vector<int>> wordTokens; ///< the tokens of each word
        bool operator==(const WordTokens&) const = default;
    };

    virtual ~WhisperTokenizer() = default;
    virtual std::vector<int> encode(const std::string& text) const = 0;
    /// Converts tokens to text, including special tokens such as <|en|>.
    virtual std::string decode(const std::vector<int>& tokens) const = 0;
    virtual std::optional<int> convertTokenToId(const std::string& tokenText) const = 0;
    virtual std::optional<std::string> convertIdToToken(int id) const = 0;
    virtual const SpecialTokens& specialTokens() const = 0;
    virtual const std::set<int>& allLanguageTokens() const = 0;
    /// Groups tokens into words.
    virtual WordTokens splitToWordTokens(const std::vector<int>& tokenIds) const = 0;
};

} // namespace auralex
