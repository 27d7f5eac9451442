#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

namespace auralex {

/// The tokens that control the decoder. The defaults are their ids in the public multilingual vocabularies.
struct SpecialTokens {
    int endToken = 50257;
    int englishToken = 50259;
    int noSpeechToken = 50362;
    int noTimestampsToken = 50363;
    int specialTokenBegin = 50257; ///< lower ids are text
    int startOfPreviousToken = 50361;
    int startOfTranscriptToken = 50258;
    int timeTokenBegin = 50364; ///< 0.00 s; each further id is 0.02 s later
    int transcribeToken = 50359;
    int translateToken = 50358;
    int whitespaceToken = 220;

    bool operator==(const SpecialTokens&) const = default;
};

/// The engine's interface to a tokenizer. Immutable and thread-safe.
class WhisperTokenizer {
public:
    struct WordTokens {
        std::vector<std::string> words;
        std::vector<std::vector<int>> wordTokens; ///< the tokens of each word
        bool operator==(const WordTokens&) const = default;
    };

    virtual ~WhisperTokenizer() = default;
    virtual std::vector<int> encode(const std::string& text) const = 0;
    virtual std::string decode(const std::vector<int>& tokens) const = 0; ///< special tokens included
    virtual std::optional<int> convertTokenToId(const std::string& token) const = 0;
    virtual std::optional<std::string> convertIdToToken(int id) const = 0;
    virtual const SpecialTokens& specialTokens() const = 0;
    virtual const std::set<int>& allLanguageTokens() const = 0;
    virtual WordTokens splitToWordTokens(const std::vector<int>& tokenIds) const = 0;
};

} // namespace auralex
