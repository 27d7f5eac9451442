#pragma once

#include "TensylCore/Tokenizers/AddedTokenSplitter.h"
#include "TensylCore/Tokenizers/Config.h"
#include "TensylCore/Tokenizers/PreTokenizer.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

#include <memory>
#include <unordered_set>

namespace tensyl {

class Decoder;
class Normalizer;
class PostProcessor;
class TokenizingModel;

/// The tokenizer that a model's "tokenizer_config.json" and "tokenizer.json" describe. Text is cut at the
/// added tokens; each section between them is normalized, pre-tokenized and run through the model.
class PreTrainedTokenizer : public Tokenizer {
public:
    /// Throws TokenizerError. `strict` refuses a class name that is not known.
    PreTrainedTokenizer(const Config& tokenizerConfig, const Config& tokenizerData, bool strict = true);
    ~PreTrainedTokenizer() override;

    std::vector<std::string> tokenize(std::string_view text) const override;
    std::vector<int> encode(std::string_view text, bool addSpecialTokens = true) const override;
    std::string decode(const std::vector<int>& tokens, bool skipSpecialTokens = false) const override;
    std::optional<int> convertTokenToId(std::string_view token) const override;
    std::optional<std::string> convertIdToToken(int id) const override;

    // The steps by themselves. Where the files name no such stage, text and tokens stay as they are.
    std::string normalize(std::string_view text) const;
    std::vector<std::string> preTokenize(std::string_view text, PreTokenizerOptions options) const;
    std::vector<std::string> fuseUnknown(std::vector<std::string> tokens) const;
    std::vector<std::string> postProcess(std::vector<std::string> tokens, bool addSpecialTokens = true) const;
    std::vector<std::string> decodeTokens(std::vector<std::string> tokens) const;
    std::string cleanUp(std::string text) const;

    const std::unordered_set<std::string>& addedTokens() const { return addedTokens_; }
    /// Those of them that decoding can leave out.
    const TokenIds& specialTokens() const { return specialTokens_; }

private:
    std::unique_ptr<TokenizingModel> model_;
    std::unordered_set<std::string> addedTokens_;
    TokenIds specialTokens_;
    std::unordered_set<int> specialIds_;
    AddedTokenSplitter splitter_;
    std::unique_ptr<PreTokenizer> preTokenizer_;
    std::unique_ptr<Normalizer> normalizer_;
    std::unique_ptr<PostProcessor> postProcessor_;
    std::unique_ptr<Decoder> decoder_;
    bool cleanUpTokenizationSpaces_;
};

/// Adds the beginning and end tokens that the configuration asks for. Unless "legacy", it also marks the
/// beginning of the text like that of any word.
class LlamaPreTrainedTokenizer : public PreTrainedTokenizer {
public:
    LlamaPreTrainedTokenizer(const Config& tokenizerConfig, const Config& tokenizerData, bool strict = true);
    std::vector<std::string> tokenize(std::string_view text) const override;

private:
    bool isLegacy_;
};

/// A post-processor section with the tokens that "add_bos_token" and "add_eos_token" ask for; nothing when
/// the given one is a template already. Throws TokenizerError.
std::optional<Config> maybeUpdatePostProcessor(const Config& tokenizerConfig, const Config& processorConfig);

} // namespace tensyl
