#include "TensylCore/Tokenizers/AutoTokenizerWrapper.h"

#include "TensylCore/Hub/LanguageModelConfigurationFromHub.h"
#include "TensylCore/Tokenizers/PreTrainedTokenizer.h"

namespace tensyl::AutoTokenizerWrapper {

namespace {

Config requiredTokenizerConfig(const LanguageModelConfigurationFromHub& files) {
    auto config = files.tokenizerConfig();
    if (!config) throw TokenizerError(TokenizerError::Case::missingConfig);
    return *config;
}

} // namespace

TokenizerWrapper fromPretrained(const std::string& pretrained, const HubApi& hubApi, bool strict) {
    const LanguageModelConfigurationFromHub files(pretrained, "main", hubApi);
    const Config config = requiredTokenizerConfig(files);
    if (TokenizerModel::className(config) == "LlamaTokenizer")
        return std::make_shared<LlamaPreTrainedTokenizer>(config, files.tokenizerData(), strict);
    return std::make_shared<PreTrainedTokenizer>(config, files.tokenizerData(), strict);
}

// Unlike `fromPretrained`, this deliberately makes no exception for Llama models.
TokenizerWrapper fromModelFolder(const platform::Path& modelFolder, bool strict) {
    const LanguageModelConfigurationFromHub files(modelFolder); // despite the name, reads only this folder
    return std::make_shared<PreTrainedTokenizer>(requiredTokenizerConfig(files), files.tokenizerData(),
                                                 strict);
}

} // namespace tensyl::AutoTokenizerWrapper
