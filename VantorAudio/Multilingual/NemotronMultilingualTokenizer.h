#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>

namespace vantor {

struct NemotronMultilingualDecoded {
    std::string text;
    std::optional<std::string> detectedLanguage;
    bool operator==(const NemotronMultilingualDecoded&) const = default;
};

/// Turns tokens into text and a language, which some name with a tag like "<de-DE>". Immutable, thread-safe.
class NemotronMultilingualTokenizer {
public:
    /// Throws like Tokenizer.
    NemotronMultilingualTokenizer(const platform::Path& vocabPath, std::set<int> langTagTokenIds)
        : base_(vocabPath), langTagTokenIds_(std::move(langTagTokenIds)) {}

    const Tokenizer& base() const { return base_; }
    bool isTag(int id) const { return langTagTokenIds_.contains(id); }

    /// The language is that of the first tag.
    NemotronMultilingualDecoded decode(std::span<const int> ids) const;
    /// Null for an id that the vocabulary lacks.
    const std::string* rawToken(int id) const { return base_.piece(id); }
    /// Returns the code inside a tag. Empty for other tokens and for tags without a piece.
    std::optional<std::string> language(int id) const;
    /// Needs the exact code: "de-DE", not "de_DE".
    std::optional<int> langTagTokenId(std::string_view language) const;

    static std::string stripAngleBrackets(std::string_view text);

private:
    const Tokenizer base_;
    const std::set<int> langTagTokenIds_;
};

} // namespace vantor
