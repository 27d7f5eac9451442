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

TokenizerWrapper fromModelFolder(const platform::Path& modelFolder, bool strict) {
    const LanguageModelConfigurationFromHub files(modelFolder);
    return std::make_shared<PreTrainedTokenizer>(requiredTokenizerConfig(files), files.tokenizerData(),
                                                 strict);
}

} // namespace tensyl::AutoTokenizerWrapper
