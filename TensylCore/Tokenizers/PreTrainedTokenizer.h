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

/// The tokenizer that a model's files "tokenizer_config.json" and "tokenizer.json" describe. Splits text at
/// the added tokens, then normalizes and tokenizes each section between them.
class PreTrainedTokenizer : public Tokenizer {
public:
    /// If `strict` is true, rejects unknown tokenizer classes. Throws TokenizerError.
    PreTrainedTokenizer(const Config& tokenizerConfig, const Config& tokenizerData, bool strict = true);
    ~PreTrainedTokenizer() override;

    std::vector<std::string> tokenize(std::string_view text) const override;
    std::vector<int> encode(std::string_view text, bool addSpecialTokens = true) const override;
    std::string decode(const std::vector<int>& tokens, bool skipSpecialTokens = false) const override;
    std::optional<int> convertTokenToId(std::string_view token) const override;
    std::optional<std::string> convertIdToToken(int id) const override;

    // The individual steps of tokenizing and decoding. A step that the files don't define changes nothing.
    std::string normalize(std::string_view text) const;
    std::vector<std::string> preTokenize(std::string_view text, PreTokenizerOptions options) const;
    /// Reduces each run of unknown tokens to a single one, if the model requests it.
    std::vector<std::string> fuseUnknown(std::vector<std::string> tokens) const;
    std::vector<std::string> postProcess(std::vector<std::string> tokens, bool addSpecialTokens = true) const;
    std::vector<std::string> decodeTokens(std::vector<std::string> tokens) const;
    /// Removes the spaces before punctuation marks and endings such as "n't", unless this is turned off.
    std::string cleanUp(std::string text) const;

    const std::unordered_set<std::string>& addedTokens() const { return addedTokens_; }
    /// Returns the added tokens that `decode` can leave out.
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

/// The tokenizer of Llama models. Adds the begin and end tokens that the configuration requests. If "legacy"
/// is false in the configuration, the start of the text is marked like the start of any word.
class LlamaPreTrainedTokenizer : public PreTrainedTokenizer {
public:
    LlamaPreTrainedTokenizer(const Config& tokenizerConfig, const Config& tokenizerData, bool strict = true);
    std::vector<std::string> tokenize(std::string_view text) const override;

private:
    bool isLegacy_;
};

/// Returns the configuration of a post-processor that adds the tokens requested by "add_bos_token" (begin)
/// and "add_eos_token" (end). Returns nothing if the given post-processor already uses a template. Throws
/// TokenizerError.
std::optional<Config> maybeUpdatePostProcessor(const Config& tokenizerConfig, const Config& processorConfig);

} // namespace tensyl
