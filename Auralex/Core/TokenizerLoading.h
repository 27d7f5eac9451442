#pragma once

#include "Auralex/Models/ModelVariant.h"
#include "Auralex/Models/WhisperTokenizer.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// Model folders don't say which variant they hold: the sizes of the loaded models tell, and with them which
/// tokenizer belongs to it.
namespace auralex::ModelUtilities {

/// Sizes of the public vocabularies.
inline constexpr std::int64_t englishLogitsDim = 51864, multilingualLogitsDim = 51865,
                              largev3LogitsDim = 51866;

/// By the size of the vocabulary and the width of the encoder's output. `base` for an unknown vocabulary.
ModelVariant detectVariant(std::int64_t logitsDim, std::int64_t encoderDim);

/// The hub repository with the tokenizer's files.
std::string tokenizerNameForVariant(ModelVariant variant);

/// From the first folder that has a "tokenizer.json" (the hub's mirror below `tokenizerFolder`, that folder
/// itself, then the others), else from the hub. With another tokenizer than its own a model writes nonsense:
/// one that doesn't fit `logitsDim`, the size of the model's vocabulary, is passed over. Throws WhisperError
/// `tokenizerUnavailable` when none fits, and what the tokenizer factory and the hub client throw.
std::shared_ptr<const WhisperTokenizer>
loadTokenizer(ModelVariant variant, const std::optional<platform::Path>& tokenizerFolder = {},
              const std::vector<platform::Path>& additionalSearchPaths = {},
              bool useBackgroundSession = false, std::optional<std::int64_t> logitsDim = {});

} // namespace auralex::ModelUtilities
