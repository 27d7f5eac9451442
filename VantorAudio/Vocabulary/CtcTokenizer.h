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
    /// Returns the default folder of the CTC model with 110 million parameters.
    static platform::Path getCtcModelDirectory();

    /// Encodes the text as if there were a space before it.
    std::vector<int> encode(std::string_view text) const { return tokenizer_->encode(text, true); }
    /// Encodes the text as if it continued the previous word, without a space.
    std::vector<int> encodeWithoutBoundary(std::string_view text) const {
        return tokenizer_->encode(text, false);
    }
    /// Whether there is a token for everything in the text.
    bool canEncode(std::string_view text) const { return tokenizer_->canEncode(text); }
    /// Returns the spelling of a term that the model can search for: the term itself or, if the model lacks
    /// some of its letters ("Zoë"), the first alias without such letters. If there is none, returns the term.
    const std::string& encodableSpelling(const CustomVocabularyTerm& term) const;
    /// Returns the tokens of the term's `encodableSpelling`. If no spelling can be encoded, logs a warning
    /// that the model won't detect the term.
    std::vector<int> encodeTerm(const CustomVocabularyTerm& term) const;
    /// Returns the results of `encode` and `encodeWithoutBoundary`, or only one of them if they are equal.
    std::vector<std::vector<int>> encodeVariants(std::string_view text) const;

private:
    explicit CtcTokenizer(BpeTokenizer tokenizer)
        : tokenizer_(std::make_shared<const BpeTokenizer>(std::move(tokenizer))) {}

    std::shared_ptr<const BpeTokenizer> tokenizer_;
};

} // namespace vantor
