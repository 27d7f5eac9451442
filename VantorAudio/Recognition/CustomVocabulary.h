#pragma once

#include "Platform/System/Path.h"

#include <optional>
#include <string>
#include <vector>

namespace platform {
class Json;
}

namespace vantor {

/// A word or phrase that recognisers should favour.
struct CustomVocabularyTerm {
    explicit CustomVocabularyTerm(std::string text, std::optional<float> weight = {},
                                  std::vector<std::string> aliases = {},
                                  std::optional<std::vector<int>> tokenIds = {},
                                  std::optional<std::vector<int>> ctcTokenIds = {},
                                  std::optional<float> minSimilarity = {});

    std::string text;                         ///< as it should appear in the transcript
    std::optional<float> weight;              ///< how strongly the multilingual recogniser favours the term
    std::vector<std::string> aliases;         ///< other spellings and common mishearings
    std::optional<std::vector<int>> tokenIds; ///< the term's tokens, used if `ctcTokenIds` is unset
    /// The term's tokens for the CTC model, which searches the sound for the terms; -1 stands for any token.
    std::optional<std::vector<int>> ctcTokenIds;
    std::optional<float> minSimilarity; ///< 0 to 1; used instead of the vocabulary's `minSimilarity`
    std::string textLowercased;         ///< `text` in lower case

    static CustomVocabularyTerm fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const CustomVocabularyTerm&) const = default;
};

/// The user's terms, and how readily they are put into a transcript.
struct CustomVocabularyContext {
    std::vector<CustomVocabularyTerm> terms;
    float alpha = 0.5f;                  ///< stored, but not used
    float minCtcScore = -12;             ///< stored, but not used
    float minSimilarity = 0.52f;         ///< how much a replaced word must resemble the term, 0 to 1
    float minCombinedConfidence = 0.54f; ///< stored, but not used
    int minTermLength = 3;               ///< number of characters; shorter terms are ignored

    /// Reads a vocabulary file in one of two formats. If it begins with "{", it is read by `load`, otherwise
    /// by `loadFromSimpleFormat`.
    ///
    /// Removes tabs and line breaks from terms and aliases, and skips those that are empty afterwards. Throws
    /// platform::FileError and platform::JsonError.
    static CustomVocabularyContext loadVocabularyFile(const platform::Path& file);
    /// Reads a CustomVocabularyConfig in JSON. Logs a warning about unusual terms.
    static CustomVocabularyContext load(const platform::Path& file);
    /// Reads one term per line, optionally with aliases: "Lavena: la vena, lavenna". Lines that begin with
    /// "#" are comments. All terms get the same weight, 10.
    static CustomVocabularyContext loadFromSimpleFormat(const platform::Path& file);

    bool operator==(const CustomVocabularyContext&) const = default;
};

/// The form in which a JSON file stores a CustomVocabularyContext. The members have the same meanings as
/// there, and missing ones get the defaults.
struct CustomVocabularyConfig {
    std::optional<float> alpha;
    std::vector<CustomVocabularyTerm> terms;
    std::optional<float> minCtcScore;
    std::optional<float> minSimilarity;
    std::optional<float> minCombinedConfidence;
    std::optional<int> minTermLength;

    static CustomVocabularyConfig fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const CustomVocabularyConfig&) const = default;
};

} // namespace vantor
