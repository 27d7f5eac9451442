#pragma once

#include "VantorAudio/Recognition/Tokenizer.h"

#include <optional>
#include <set>
#include <span>
#include <string>
#include <string_view>

namespace vantor {

/// The text of some tokens, and its language as a code such as "de-DE", if a tag tells it.
struct NemotronMultilingualDecoded {
    std::string text;
    std::optional<std::string> detectedLanguage;
    bool operator==(const NemotronMultilingualDecoded&) const = default;
};

/// Turns tokens into text. Tags such as "<de-DE>" tell its language. Immutable, so thread-safe.
class NemotronMultilingualTokenizer {
public:
    /// Throws like Tokenizer.
    NemotronMultilingualTokenizer(const platform::Path& vocabPath, std::set<int> langTagTokenIds)
        : base_(vocabPath), langTagTokenIds_(std::move(langTagTokenIds)) {}

    const Tokenizer& base() const { return base_; }
    bool isTag(int id) const { return langTagTokenIds_.contains(id); }

    /// Returns the text without tags, and the language of the first tag.
    NemotronMultilingualDecoded decode(std::span<const int> ids) const;
    /// Null for an id that the vocabulary lacks.
    const std::string* rawToken(int id) const { return base_.piece(id); }
    /// Returns the language code of a tag: "de-DE" for "<de-DE>". Empty for other tokens, and for ids that
    /// the vocabulary lacks.
    std::optional<std::string> language(int id) const;
    /// Returns a language's tag, if there is one. Needs the exact code: "de-DE", not "de_DE".
    std::optional<int> langTagTokenId(std::string_view language) const;

    /// Returns the text between "<" and ">". Returns other texts as they are.
    static std::string stripAngleBrackets(std::string_view text);

private:
    const Tokenizer base_;
    const std::set<int> langTagTokenIds_;
};

} // namespace vantor
