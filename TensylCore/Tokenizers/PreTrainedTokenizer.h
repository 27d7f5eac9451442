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

/// The tokenizer described by a model's "tokenizer_config.json" and "tokenizer.json". Splits text at the
/// added tokens, and normalizes, pre-tokenizes and tokenizes each section between them.
class PreTrainedTokenizer : public Tokenizer {
public:
    /// `strict` rejects unknown tokenizer classes. Throws TokenizerError.
    PreTrainedTokenizer(const Config& tokenizerConfig, const Config& tokenizerData, bool strict = true);
    ~PreTrainedTokenizer() override;

    std::vector<std::string> tokenize(std::string_view text) const override;
    std::vector<int> encode(std::string_view text, bool addSpecialTokens = true) const override;
    std::string decode(const std::vector<int>& tokens, bool skipSpecialTokens = false) const override;
    std::optional<int> convertTokenToId(std::string_view token) const override;
    std::optional<std::string> convertIdToToken(int id) const override;

    // The individual steps. A step that the files don't define returns its input unchanged.
    std::string normalize(std::string_view text) const;
    std::vector<std::string> preTokenize(std::string_view text, PreTokenizerOptions options) const;
    std::vector<std::string> fuseUnknown(std::vector<std::string> tokens) const;
    std::vector<std::string> postProcess(std::vector<std::string> tokens, bool addSpecialTokens = true) const;
    std::vector<std::string> decodeTokens(std::vector<std::string> tokens) const;
    std::string cleanUp(std::string text) const;

    const std::unordered_set<std::string>& addedTokens() const { return addedTokens_; }
    /// The added tokens that decoding can leave out.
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

/// Adds the begin and end tokens that the configuration requests. Without "legacy", also marks the start of
/// the text like that of any word.
class LlamaPreTrainedTokenizer : public PreTrainedTokenizer {
public:
    LlamaPreTrainedTokenizer(const Config& tokenizerConfig, const Config& tokenizerData, bool strict = true);
    std::vector<std::string> tokenize(std::string_view text) const override;

private:
    bool isLegacy_;
};

/// Returns a post-processor section with the tokens that "add_bos_token" and "add_eos_token" request, or
/// nothing if the given section is already a template. Throws TokenizerError.
std::optional<Config> maybeUpdatePostProcessor(const Config& tokenizerConfig, const Config& processorConfig);

} // namespace tensyl
