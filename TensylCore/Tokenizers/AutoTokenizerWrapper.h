#pragma once

#include "Platform/System/Path.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

#include <memory>
#include <string>

namespace tensyl {

class HubApi;

/// A loaded tokenizer. Copies share it. Immutable and thread-safe.
using TokenizerWrapper = std::shared_ptr<const Tokenizer>;

/// Loads the tokenizer described by "tokenizer_config.json" and "tokenizer.json". Blocks. `strict` rejects
/// unknown tokenizer classes. Throws TokenizerError and the exceptions of LanguageModelConfigurationFromHub.
namespace AutoTokenizerWrapper {

/// Loads it from a repository's main revision on the hub, through the mirror.
TokenizerWrapper fromPretrained(const std::string& pretrained, const HubApi& hubApi, bool strict = true);
/// Loads it from a local folder. A Llama tokenizer follows its files exactly, without its class's changes.
TokenizerWrapper fromModelFolder(const platform::Path& modelFolder, bool strict = true);

} // namespace AutoTokenizerWrapper

} // namespace tensyl
