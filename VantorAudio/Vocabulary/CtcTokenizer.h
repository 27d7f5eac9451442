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
    /// The folder of the small model in the toolkit's own cache.
    static platform::Path getCtcModelDirectory();

    /// Encodes the text as separate words.
    std::vector<int> encode(std::string_view text) const { return tokenizer_->encode(text, true); }
    /// Encodes the text as if its first word continued the previous one.
    std::vector<int> encodeWithoutBoundary(std::string_view text) const {
        return tokenizer_->encode(text, false);
    }
    /// Whether there is a token for everything in the text.
    bool canEncode(std::string_view text) const { return tokenizer_->canEncode(text); }
    /// Returns the form of a term to search for: as written or, if the model lacks some of its letters
    /// ("Zoë"), the first alias that the model knows.
    const std::string& spokenForm(const CustomVocabularyTerm& term) const;
    /// Returns the term's tokens. Logs a warning if it can't be heard because it has no such alias.
    std::vector<int> encodeTerm(const CustomVocabularyTerm& term) const;
    /// Returns both encodings, or one if they are the same.
    std::vector<std::vector<int>> encodeVariants(std::string_view text) const;

private:
    explicit CtcTokenizer(BpeTokenizer tokenizer)
        : tokenizer_(std::make_shared<const BpeTokenizer>(std::move(tokenizer))) {}

    std::shared_ptr<const BpeTokenizer> tokenizer_;
};

} // namespace vantor
