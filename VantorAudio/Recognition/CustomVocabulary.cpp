#include "VantorAudio/Recognition/CustomVocabulary.h"

#include "Platform/Text/Forms.h"

#include <utility>

namespace vantor {
namespace {

/// Not a number counts as 0.
float withinUnit(float value) { return value > 1 ? 1 : value > 0 ? value : 0; }

} // namespace

CustomVocabularyTerm::CustomVocabularyTerm(std::string canonical, std::optional<float> boost,
                                           std::vector<std::string> others,
                                           std::optional<std::vector<int>> tokens,
                                           std::optional<std::vector<int>> ctcTokens,
                                           std::optional<float> similarity)
    : text(std::move(canonical)),
      weight(boost),
      aliases(std::move(others)),
      tokenIds(std::move(tokens)),
      ctcTokenIds(std::move(ctcTokens)),
      textLowercased(platform::text::lowercased(text)) {
    if (similarity) minSimilarity = withinUnit(*similarity);
}

} // namespace vantor
