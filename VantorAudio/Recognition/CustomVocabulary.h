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

    std::string text; ///< as it should appear in the transcript
    std::optional<float> weight;
    std::vector<std::string> aliases; ///< other spellings and common mishearings
    std::optional<std::vector<int>> tokenIds;
    std::optional<std::vector<int>> ctcTokenIds; ///< in the CTC model's vocabulary; -1 stands for any token
    std::optional<float> minSimilarity;          ///< 0 to 1
    std::string textLowercased;                  ///< made from `text`

    static CustomVocabularyTerm fromJson(const platform::Json& json);
    platform::Json toJson() const;
    bool operator==(const CustomVocabularyTerm&) const = default;
};

/// The user's terms, and how readily they are put into a transcript.
struct CustomVocabularyContext {
    std::vector<CustomVocabularyTerm> terms;
    float alpha = 0.5f;
    float minCtcScore = -12;
    float minSimilarity = 0.52f;
    float minCombinedConfidence = 0.54f;
    int minTermLength = 3; ///< characters; shorter terms are ignored

    /// Reads either kind of vocabulary file; one that begins with "{" is JSON. Cleans the terms and aliases,
    /// and skips those that are empty afterwards. Throws platform::FileError and platform::JsonError.
    static CustomVocabularyContext loadVocabularyFile(const platform::Path& file);
    /// Reads a CustomVocabularyConfig. Logs a warning about unusual terms.
    static CustomVocabularyContext load(const platform::Path& file);
    /// Reads one term per line, optionally with aliases: "Lavena: la vena, lavenna". Lines that begin with
    /// "#" are comments. Every term gets the weight 10.
    static CustomVocabularyContext loadFromSimpleFormat(const platform::Path& file);

    bool operator==(const CustomVocabularyContext&) const = default;
};

/// The same as stored in a JSON file.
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
