#include "TensylCore/Tokenizers/PreTrainedTokenizer.h"

#include "Platform/Text/Regex.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Tokenizers/Decoder.h"
#include "TensylCore/Tokenizers/Normalizer.h"
#include "TensylCore/Tokenizers/PostProcessor.h"
#include "TensylCore/Tokenizers/TokenizerModel.h"

#include <algorithm>
#include <iterator>

namespace tensyl {

namespace {

/// The character "▁", which stands for the space before a word.
constexpr std::string_view metaspace = "\u2581";

/// Calls `work`, and turns a RegexError into a TokenizerError. A search fails if it takes too much time or
/// memory.
template<class Work>
auto translatingRegexErrors(const Work& work) {
    try {
        return work();
    } catch (const platform::RegexError& error) {
        throw TokenizerError(TokenizerError::Case::tooLong, error.what());
    }
}

std::vector<AddedTokenSplitter::Token> readAddedTokens(const Config& addedTokens) {
    std::vector<AddedTokenSplitter::Token> patterns;
    if (const Config::Array* tokens = addedTokens.array())
        for (const Config& token : *tokens)
            if (auto content = token["content"].string())
                patterns.push_back({*content, token["lstrip"].boolean().value_or(false),
                                    token["rstrip"].boolean().value_or(false)});
    return patterns;
}

/// Returns the tokenizer's data with the changes that Llama models need: how the beginnings of words are
/// marked, unless the tokenizer is a legacy one, and which special tokens are added.
Config updatedLlamaData(const Config& tokenizerConfig, const Config& tokenizerData, bool isLegacy) {
    Config::Dictionary data;
    if (const Config::Dictionary* members = tokenizerData.dictionary()) data = *members;
    if (!isLegacy) {
        data.erase("normalizer");
        data["pre_tokenizer"] = Config::dictionary({{"type", "Metaspace"},
                                                    {"replacement", metaspace},
                                                    {"add_prefix_space", true},
                                                    {"prepend_scheme", "first"}});
    }
    // Reading "postProcessor" also finds "post_processor", the name in the files.
    if (auto processor = maybeUpdatePostProcessor(tokenizerConfig, tokenizerData["postProcessor"]))
        data["post_processor"] = *processor;
    return data;
}

bool isLegacyLlama(const Config& tokenizerConfig) {
    return tokenizerConfig["legacy"].boolean().value_or(true);
}

} // namespace

PreTrainedTokenizer::PreTrainedTokenizer(const Config& tokenizerConfig, const Config& tokenizerData,
                                         bool strict)
    : splitter_(readAddedTokens(tokenizerData["addedTokens"])) {
    TokenIds addedIds;
    if (const Config::Array* tokens = tokenizerData["addedTokens"].array())
        for (const Config& token : *tokens) {
            const auto id = tokenId(token["id"]);
            const auto content = token["content"].string();
            if (!id || !content) continue;
            addedIds[*content] = *id;
            addedTokens_.insert(*content);
            if (token["special"].boolean() == true) specialTokens_[*content] = *id;
        }
    for (const auto& [token, id] : specialTokens_) specialIds_.insert(id);

    preTokenizer_ = PreTokenizerFactory::fromConfig(tokenizerData["preTokenizer"]);
    normalizer_ = NormalizerFactory::fromConfig(tokenizerData["normalizer"]);
    postProcessor_ = PostProcessorFactory::fromConfig(tokenizerData["postProcessor"]);
    decoder_ = DecoderFactory::fromConfig(tokenizerData["decoder"], addedTokens_);
    cleanUpTokenizationSpaces_ = tokenizerConfig["cleanUpTokenizationSpaces"].boolean().value_or(true);

    model_ = TokenizerModel::from(tokenizerConfig, tokenizerData, addedIds, strict);
    bos_ = {model_->bosToken(), model_->bosTokenId()};
    eos_ = {model_->eosToken(), model_->eosTokenId()};
    unknown_ = {model_->unknownToken(), model_->unknownTokenId()};
}

PreTrainedTokenizer::~PreTrainedTokenizer() = default;

std::vector<std::string> PreTrainedTokenizer::tokenize(std::string_view text) const {
    std::vector<std::string> tokens;
    // True for the first section only, even if that is an added token.
    PreTokenizerOptions options{.firstSection = true};
    for (std::string_view part : splitter_.split(text)) {
        if (std::string section(part); addedTokens_.contains(section)) {
            tokens.push_back(std::move(section));
        } else {
            std::vector<std::string> sectionTokens;
            for (const auto& piece : preTokenize(normalize(part), options))
                std::ranges::move(model_->tokenize(piece), std::back_inserter(sectionTokens));
            std::ranges::move(fuseUnknown(std::move(sectionTokens)), std::back_inserter(tokens));
        }
        options.firstSection = false;
    }
    return tokens;
}

std::string PreTrainedTokenizer::normalize(std::string_view text) const {
    if (!normalizer_) return std::string(text);
    return translatingRegexErrors([&] { return normalizer_->normalize(text); });
}

std::vector<std::string> PreTrainedTokenizer::preTokenize(std::string_view text,
                                                          PreTokenizerOptions options) const {
    if (!preTokenizer_) return {std::string(text)};
    return translatingRegexErrors([&] { return preTokenizer_->preTokenize(text, options); });
}

std::vector<std::string> PreTrainedTokenizer::fuseUnknown(std::vector<std::string> tokens) const {
    if (!model_->fuseUnknownTokens()) return tokens;
    const auto isUnknown = [&](const std::string& token) {
        return model_->convertTokenToId(token) == model_->unknownTokenId();
    };
    const auto end = std::unique(tokens.begin(), tokens.end(), [&](const auto& previous, const auto& token) {
        return isUnknown(token) && isUnknown(previous);
    });
    tokens.erase(end, tokens.end());
    return tokens;
}

std::vector<std::string> PreTrainedTokenizer::postProcess(std::vector<std::string> tokens,
                                                          bool addSpecialTokens) const {
    if (!postProcessor_) return tokens;
    return postProcessor_->postProcess(tokens, std::nullopt, addSpecialTokens);
}

std::vector<std::string> PreTrainedTokenizer::decodeTokens(std::vector<std::string> tokens) const {
    if (!decoder_) return tokens;
    return translatingRegexErrors([&] { return decoder_->decode(tokens); });
}

std::vector<int> PreTrainedTokenizer::encode(std::string_view text, bool addSpecialTokens) const {
    const auto tokens = postProcess(tokenize(text), addSpecialTokens);
    std::vector<int> ids;
    ids.reserve(tokens.size());
    // An unknown token gets the id of the model's unknown token. It is left out if the model has none.
    for (const auto& token : tokens)
        if (auto id = model_->convertTokenToId(token)) ids.push_back(*id);
    return ids;
}

std::string PreTrainedTokenizer::decode(const std::vector<int>& tokens, bool skipSpecialTokens) const {
    std::vector<std::string> pieces;
    for (int id : tokens) {
        if (skipSpecialTokens && specialIds_.contains(id)) continue;
        if (auto token = model_->convertIdToToken(id)) pieces.push_back(std::move(*token));
    }
    return cleanUp(platform::text::joined(decodeTokens(std::move(pieces)), ""));
}

std::string PreTrainedTokenizer::cleanUp(std::string text) const {
    if (!cleanUpTokenizationSpaces_) return text;
    constexpr std::pair<std::string_view, std::string_view> replacements[] = {
        {" .", "."},     {" ?", "?"},   {" !", "!"},   {" ,", ","},     {" ' ", "'"},
        {" n't", "n't"}, {" 'm", "'m"}, {" 's", "'s"}, {" 've", "'ve"}, {" 're", "'re"},
    };
    for (const auto& [what, with] : replacements) text = platform::text::replacing(text, what, with);
    return text;
}

std::optional<int> PreTrainedTokenizer::convertTokenToId(std::string_view token) const {
    return model_->convertTokenToId(token);
}

std::optional<std::string> PreTrainedTokenizer::convertIdToToken(int id) const {
    return model_->convertIdToToken(id);
}

LlamaPreTrainedTokenizer::LlamaPreTrainedTokenizer(const Config& tokenizerConfig, const Config& tokenizerData,
                                                   bool strict)
    : PreTrainedTokenizer(tokenizerConfig,
                          updatedLlamaData(tokenizerConfig, tokenizerData, isLegacyLlama(tokenizerConfig)),
                          strict),
      isLegacy_(isLegacyLlama(tokenizerConfig)) {}

std::vector<std::string> LlamaPreTrainedTokenizer::tokenize(std::string_view text) const {
    if (isLegacy_ || text.empty()) return PreTrainedTokenizer::tokenize(text);
    // Marks the start of the text like the start of any word, which legacy tokenizers don't.
    auto tokens = PreTrainedTokenizer::tokenize(std::string(metaspace) +
                                                platform::text::replacing(text, metaspace, " "));
    // If the text begins with a special token, the mark belongs to no word and is removed.
    if (tokens.size() >= 2 && tokens[0] == metaspace && specialTokens().contains(tokens[1]))
        tokens.erase(tokens.begin());
    return tokens;
}

std::optional<Config> maybeUpdatePostProcessor(const Config& tokenizerConfig, const Config& processorConfig) {
    // Throws if the given configuration is unusable, because that must not be replaced silently.
    PostProcessorFactory::fromConfig(processorConfig);
    if (processorConfig["type"].string() == "TemplateProcessing") return std::nullopt;

    auto requestedToken = [&](const char* flag, const char* name,
                              const char* message) -> std::optional<std::string> {
        if (tokenizerConfig[flag].boolean() != true) return std::nullopt;
        auto token = addedTokenAsString(tokenizerConfig[name]);
        if (!token) throw TokenizerError(TokenizerError::Case::mismatchedConfig, message);
        return token;
    };
    const auto bos = requestedToken("addBosToken", "bosToken", "add_bos_token is True but bos_token is nil");
    const auto eos = requestedToken("addEosToken", "eosToken", "add_eos_token is True but eos_token is nil");

    // Builds a template such as "BOS, first input, EOS". BOS and EOS are the begin and end tokens.
    Config::Array items;
    auto add = [&](const char* kind, const std::optional<std::string>& id, int type) {
        if (id)
            items.push_back(
                Config::dictionary({{kind, Config::dictionary({{"id", *id}, {"type_id", type}})}}));
    };
    auto addInput = [&](const char* input, int type) {
        add("SpecialToken", bos, type);
        add("Sequence", input, type);
        add("SpecialToken", eos, type);
    };
    addInput("A", 0);
    const Config single = items;
    addInput("B", 1);
    return Config::dictionary({{"type", "TemplateProcessing"}, {"single", single}, {"pair", items}});
}

} // namespace tensyl
