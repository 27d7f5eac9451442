#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"
#include "VantorAudio/Vocabulary/BpeTokenizer.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// Turns terms into tokens of the CTC model. Copies share their data. Thread-safe.
class CtcTokenizer {
public:
    class Error : public platform::Error {
    public:
        enum class Case { tokenizerNotFound, initializationFailed };
        Error(Case kind, const std::string& text) : platform::Error(text), kind(kind) {}
        Case kind;
    };

    /// Reads the "tokenizer.json" next to the models. Throws Error.
    static CtcTokenizer load(const platform::Path& folder = getCtcModelDirectory());
    /// Returns the folder of the small model in the toolkit's own cache.
    static platform::Path getCtcModelDirectory();

    /// Encodes the text as separate words.
    std::vector<int> encode(std::string_view text) const { return tokenizer_->encode(text, true); }
    /// Encodes the text as if it continued the previous word, without a space.
    std::vector<int> encodeWithoutBoundary(std::string_view text) const {
        return tokenizer_->encode(text, false);
    }
    /// Whether there is a token for everything in the text.
    bool canEncode(std::string_view text) const { return tokenizer_->canEncode(text); }
    /// Returns the form of a term to search for: as written or, if the model lacks some of its letters
    /// ("Zoë"), the first alias that the model knows.
    const std::string& spokenForm(const CustomVocabularyTerm& term) const;
    /// Returns the tokens of a term's spoken form. Logs a warning if the model lacks some of its letters,
    /// because the term then can't be heard.
    std::vector<int> encodeTerm(const CustomVocabularyTerm& term) const;
    /// Returns the results of `encode` and `encodeWithoutBoundary`, or only one of them if they are equal.
    std::vector<std::vector<int>> encodeVariants(std::string_view text) const;

private:
    explicit CtcTokenizer(BpeTokenizer tokenizer)
        : tokenizer_(std::make_shared<const BpeTokenizer>(std::move(tokenizer))) {}

    std::shared_ptr<const BpeTokenizer> tokenizer_;
};

} // namespace vantor
