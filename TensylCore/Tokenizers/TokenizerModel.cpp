#include "TensylCore/Tokenizers/TokenizerModel.h"

#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Tokenizers/BPETokenizer.h"
#include "TensylCore/Tokenizers/BertTokenizer.h"
#include "TensylCore/Tokenizers/UnigramTokenizer.h"

#include <fmt/format.h>

#include <limits>

namespace tensyl {

namespace TokenizerModel {

namespace {

using Factory = std::unique_ptr<TokenizingModel> (*)(const Config&, const Config&, const TokenIds&);

template<class Model>
std::unique_ptr<TokenizingModel> make(const Config& config, const Config& data, const TokenIds& addedTokens) {
    return std::make_unique<Model>(config, data, addedTokens);
}

Factory findFactory(std::string_view tokenizerClass) {
    static const std::unordered_map<std::string_view, Factory> models = {
        {"BertTokenizer", make<BertTokenizer>},          {"DistilbertTokenizer", make<BertTokenizer>},
        {"DistilBertTokenizer", make<BertTokenizer>},    {"T5Tokenizer", make<T5Tokenizer>},
        {"XLMRobertaTokenizer", make<UnigramTokenizer>}, {"CodeGenTokenizer", make<BPETokenizer>},
        {"CodeLlamaTokenizer", make<BPETokenizer>},      {"CohereTokenizer", make<BPETokenizer>},
        {"FalconTokenizer", make<BPETokenizer>},         {"GemmaTokenizer", make<BPETokenizer>},
        {"GPT2Tokenizer", make<BPETokenizer>},           {"LlamaTokenizer", make<BPETokenizer>},
        {"RobertaTokenizer", make<BPETokenizer>},        {"TokenizersBackend", make<BPETokenizer>},
        {"PreTrainedTokenizer", make<BPETokenizer>},     {"Qwen2Tokenizer", make<BPETokenizer>},
        {"WhisperTokenizer", make<BPETokenizer>},
    };
    const auto found = models.find(tokenizerClass);
    return found == models.end() ? nullptr : found->second;
}

} // namespace

std::unique_ptr<TokenizingModel> from(const Config& tokenizerConfig, const Config& tokenizerData,
                                      const TokenIds& addedTokens, bool strict) {
    const auto name = className(tokenizerConfig);
    if (!name) throw TokenizerError(TokenizerError::Case::missingTokenizerClassInConfig);
    Factory factory = findFactory(*name);
    if (!factory) {
        if (strict) throw TokenizerError(TokenizerError::Case::unsupportedTokenizer, *name);
        fmt::print("Warning: Tokenizer model class {} is not registered, falling back to a standard BPE "
                   "implementation.\n",
                   *name);
        factory = make<BPETokenizer>;
    }
    return factory(tokenizerConfig, tokenizerData, addedTokens);
}

std::optional<std::string> className(const Config& tokenizerConfig) {
    const auto name = tokenizerConfig["tokenizerClass"].string();
    return name ? std::optional(platform::text::replacing(*name, "Fast", "")) : std::nullopt;
}

std::optional<std::string> unknownToken(const Config& tokenizerConfig) {
    return addedTokenAsString(tokenizerConfig["unkToken"]);
}

} // namespace TokenizerModel

std::optional<std::string> addedTokenAsString(const Config& token) {
    if (auto text = token.string()) return text;
    return token["content"].string();
}

std::optional<int> tokenId(const Config& value) {
    const auto id = value.integer();
    if (!id || *id < std::numeric_limits<int>::min() || *id > std::numeric_limits<int>::max())
        return std::nullopt;
    return static_cast<int>(*id);
}

} // namespace tensyl
