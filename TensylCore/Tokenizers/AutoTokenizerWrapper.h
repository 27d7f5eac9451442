#pragma once

#include "Platform/System/Path.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

#include <memory>
#include <string>

namespace tensyl {

class HubApi;

/// A loaded tokenizer. It never changes, so copies share it, also between threads.
using TokenizerWrapper = std::shared_ptr<const Tokenizer>;

/// Loads the tokenizer that "tokenizer_config.json" and "tokenizer.json" describe. Blocks. Throws
/// TokenizerError, and what reading or fetching the files throws: HubClientError, platform::HttpError and the
/// others of LanguageModelConfigurationFromHub. `strict` refuses a tokenizer class that is not known.
namespace AutoTokenizerWrapper {

/// From a repository's main revision on the hub, by way of its mirror.
TokenizerWrapper fromPretrained(const std::string& pretrained, const HubApi& hubApi, bool strict = true);
/// From a local folder. A Llama tokenizer is used just as its files say, without its class's changes.
TokenizerWrapper fromModelFolder(const platform::Path& modelFolder, bool strict = true);

} // namespace AutoTokenizerWrapper

} // namespace tensyl
