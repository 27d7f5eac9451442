#pragma once

#include "VantorAudio/Recognition/CustomVocabulary.h"
#include "VantorAudio/Vocabulary/BpeTokenizer.h"

#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// Turns terms into tokens of the CTC model. Copies share what was read. Any thread.
class CtcTokenizer {
public:
    class Error : public platform::Error {
    public:
        enum class Case { tokenizerNotFound, initializationFailed };
        Error(Case kind, const std::string& text) : platform::Error(text), kind(kind) {}
        Case kind;
    };

    /// Reads the "tokenizer.json" beside the models. Throws Error.
    static CtcTokenizer load(const platform::Path& folder = getCtcModelDirectory());
    /// The folder of the small model in the toolkit's own cache.
    static platform::Path getCtcModelDirectory();

    /// As words of their own.
    std::vector<int> encode(std::string_view text) const { return tokenizer_->encode(text, true); }
    /// As if the first word went on from what stands before.
    std::vector<int> encodeWithoutBoundary(std::string_view text) const {
        return tokenizer_->encode(text, false);
    }
    /// Whether there is a token for everything in the text.
    bool knows(std::string_view text) const { return tokenizer_->knows(text); }
    /// How a term is looked for: as it is written, or as its first alias that the model knows when it lacks
    /// letters of the term ("Zoë").
    const std::string& spokenForm(const CustomVocabularyTerm& term) const;
    /// Its tokens. The log tells of a term that can't be heard for want of such an alias.
    std::vector<int> encodeTerm(const CustomVocabularyTerm& term) const;
    /// Both, or one if they are the same.
    std::vector<std::vector<int>> encodeVariants(std::string_view text) const;

private:
    explicit CtcTokenizer(BpeTokenizer tokenizer)
        : tokenizer_(std::make_shared<const BpeTokenizer>(std::move(tokenizer))) {}

    std::shared_ptr<const BpeTokenizer> tokenizer_;
};

} // namespace vantor
