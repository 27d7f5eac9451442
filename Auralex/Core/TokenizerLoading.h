#pragma once

#include "Auralex/Models/ModelVariant.h"
#include "Auralex/Models/WhisperTokenizer.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// Model folders don't say which variant they hold. The dimensions of the loaded models determine the
/// variant, and the variant its tokenizer.
namespace auralex::ModelUtilities {

/// Sizes of the public vocabularies.
inline constexpr std::int64_t englishLogitsDim = 51864, multilingualLogitsDim = 51865,
                              largev3LogitsDim = 51866;

/// Detects the variant by the size of the vocabulary and the width of the encoder's output. Returns `base`
/// for an unknown vocabulary.
ModelVariant detectVariant(std::int64_t logitsDim, std::int64_t encoderDim);

/// Returns the hub repository with the tokenizer's files.
std::string tokenizerNameForVariant(ModelVariant variant);

/// Loads the tokenizer from the first folder that has a "tokenizer.json" (the hub's mirror below
/// `tokenizerFolder`, that folder itself, then the others), otherwise from the hub. With the wrong tokenizer
/// a model writes nonsense: any that doesn't fit `logitsDim`, the size of the model's vocabulary, is skipped.
/// Throws WhisperError, tokenizerUnavailable, if none fits, and what the tokenizer factory and the hub client
/// throw.
std::shared_ptr<const WhisperTokenizer>
loadTokenizer(ModelVariant variant, const std::optional<platform::Path>& tokenizerFolder = {},
              const std::vector<platform::Path>& additionalSearchPaths = {},
              bool useBackgroundSession = false, std::optional<std::int64_t> logitsDim = {});

} // namespace auralex::ModelUtilities
