#pragma once

#include <optional>
#include <string>
#include <vector>

namespace vantor {

/// A word or phrase that recognisers should favour.
struct CustomVocabularyTerm {
    explicit CustomVocabularyTerm(std::string text, std::optional<float> weight = {},
                                  std::vector<std::string> aliases = {},
                                  std::optional<std::vector<int>> tokenIds = {},
                                  std::optional<std::vector<int>> ctcTokenIds = {},
                                  std::optional<float> minSimilarity = {});

    std::string text; ///< as it should stand in the transcript
    std::optional<float> weight;
    std::vector<std::string> aliases; ///< other spellings, and what is misheard for it
    std::optional<std::vector<int>> tokenIds;
    std::optional<std::vector<int>> ctcTokenIds; ///< in the CTC model's vocabulary; -1 stands for any token
    std::optional<float> minSimilarity;          ///< 0 to 1
    std::string textLowercased;                  ///< made from `text`

    bool operator==(const CustomVocabularyTerm&) const = default;
};

/// The user's terms and how eagerly they are put into a transcript.
struct CustomVocabularyContext {
    std::vector<CustomVocabularyTerm> terms;
    float alpha = 0.5f;
    float minCtcScore = -12;
    float minSimilarity = 0.52f;
    float minCombinedConfidence = 0.54f;
    int minTermLength = 3; ///< characters; shorter terms are passed over

    bool operator==(const CustomVocabularyContext&) const = default;
};

} // namespace vantor
