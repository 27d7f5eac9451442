#pragma once

#include "Auralex/Models/ModelVariant.h"
#include "Auralex/Models/WhisperTokenizer.h"
#include "Platform/System/Path.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// Finds the tokenizer that belongs to a model. Model folders don't say which variant they contain, so the
/// variant is recognised by the sizes of the loaded models.
namespace auralex::ModelUtilities {

/// The sizes of the public vocabularies. For each token, a model computes one logit, which is a score.
inline constexpr std::int64_t englishLogitsDim = 51864, multilingualLogitsDim = 51865,
                              largev3LogitsDim = 51866;

/// Detects the variant from the size of the vocabulary and the width of the encoder's output. Returns `base`
/// if no public vocabulary has this size.
ModelVariant detectVariant(std::int64_t logitsDim, std::int64_t encoderDim);

/// Returns the repository with the tokenizer's files, such as "openai/whisper-tiny".
std::string tokenizerNameForVariant(ModelVariant variant);

/// Loads the tokenizer from the first folder with a suitable "tokenizer.json", otherwise from the hub. The
/// folders are searched in this order: the hub's local copy in `tokenizerFolder`, that folder itself,
/// `additionalSearchPaths`. After a damaged file, the other folders are skipped, because the hub surely has
/// the right tokenizer.
///
/// `logitsDim` is the size of the model's vocabulary. Tokenizers that don't fit it are skipped, as the model
/// would write nonsense with them. Public models have at least `englishLogitsDim` tokens. For a model with
/// fewer, the hub has no tokenizer, so all folders are searched instead, even after a damaged file. Throws
/// WhisperError (`tokenizerUnavailable`) if no tokenizer fits, and what the tokenizer factory and the hub
/// client throw.
std::shared_ptr<const WhisperTokenizer>
loadTokenizer(ModelVariant variant, const std::optional<platform::Path>& tokenizerFolder = {},
              const std::vector<platform::Path>& additionalSearchPaths = {},
              bool useBackgroundSession = false, std::optional<std::int64_t> logitsDim = {});

} // namespace auralex::ModelUtilities
