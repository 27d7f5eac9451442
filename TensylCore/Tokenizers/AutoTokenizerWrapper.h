#pragma once

#include "Platform/System/Path.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

#include <memory>
#include <string>

namespace tensyl {

class HubApi;

/// A loaded tokenizer. Copies share it. Immutable and thread-safe.
using TokenizerWrapper = std::shared_ptr<const Tokenizer>;

/// Loads a model's tokenizer from the files "tokenizer_config.json" and "tokenizer.json", and returns when it
/// is ready. If `strict` is true, an unknown tokenizer class is an error. Throws TokenizerError and the
/// exceptions of LanguageModelConfigurationFromHub.
namespace AutoTokenizerWrapper {

/// Loads the tokenizer of a repository on the hub, from its main revision. Returns a LlamaPreTrainedTokenizer
/// for a Llama model, and a PreTrainedTokenizer for all others.
TokenizerWrapper fromPretrained(const std::string& pretrained, const HubApi& hubApi, bool strict = true);
/// Loads the tokenizer in a local folder. Returns a PreTrainedTokenizer for every model.
TokenizerWrapper fromModelFolder(const platform::Path& modelFolder, bool strict = true);

} // namespace AutoTokenizerWrapper

} // namespace tensyl
