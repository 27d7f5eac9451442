#include "TensylCore/Tokenizers/PostProcessor.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Tokenizers/Config.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

namespace tensyl {

namespace {

using Tokens = PostProcessor::Tokens;

[[noreturn]] void throwMissing(const std::string& what) {
    throw TokenizerError(TokenizerError::Case::unusableConfig, "Missing " + what);
}

/// Returns the array with this key. The error message ends with `messageEnd`.
const Config::Array& requiredArray(const Config& config, const std::string& key,
                                   const std::string& messageEnd) {
    const Config::Array* array = config[key].array();
    if (!array) throwMissing("`" + key + "` " + messageEnd);
    return *array;
}

std::string requiredToken(const Config& config, const std::string& key) {
    auto token = config[key].token();
    if (!token) throwMissing("`" + key + "` processor configuration");
    return token->text;
}

void append(Tokens& tokens, const std::optional<Tokens>& more) {
    if (more) tokens.insert(tokens.end(), more->begin(), more->end());
}

/// Arranges special tokens and inputs as in a template. The configuration has one template for a single
/// input, and one for a pair of inputs, "A" and "B".
class TemplateProcessing : public PostProcessor {
public:
    explicit TemplateProcessing(const Config& config)
        : single_(read(requiredArray(config, "single", "processor configuration"))),
          pair_(read(requiredArray(config, "pair", "processor configuration"))) {}

    Tokens postProcess(const Tokens& tokens, const std::optional<Tokens>& tokensPair,
                       bool addSpecialTokens) const override {
        Tokens result;
        for (const Item& item : tokensPair ? pair_ : single_) {
            if (item.kind == Item::first) append(result, tokens);
            if (item.kind == Item::second) append(result, tokensPair);
            if (item.kind == Item::special && addSpecialTokens) result.push_back(item.token);
        }
        return result;
    }

private:
    struct Item {
        enum Kind { special, first, second } kind;
        std::string token;
    };
    static std::vector<Item> read(const Config::Array& items) {
        std::vector<Item> result;
        for (const Config& item : items) {
            const auto input = item["Sequence"]["id"].string();
            if (auto token = item["SpecialToken"]["id"].string())
                result.push_back({Item::special, *token});
            else if (input == "A")
                result.push_back({Item::first, ""});
            else if (input == "B")
                result.push_back({Item::second, ""});
        }
        return result;
    }

    std::vector<Item> single_, pair_;
};

/// Returns the first input unchanged, and ignores the second.
class ByteLevelPostProcessor : public PostProcessor {
public:
    Tokens postProcess(const Tokens& tokens, const std::optional<Tokens>&, bool) const override {
        return tokens;
    }
};

/// With special tokens, returns "[CLS] first [SEP]" or, for two inputs, "[CLS] first [SEP] second [SEP]".
class BertProcessing : public PostProcessor {
public:
    explicit BertProcessing(const Config& config)
        : sep_(requiredToken(config, "sep")), cls_(requiredToken(config, "cls")) {}

    Tokens postProcess(const Tokens& tokens, const std::optional<Tokens>& tokensPair,
                       bool addSpecialTokens) const override {
        Tokens result;
        if (addSpecialTokens) result.push_back(cls_);
        append(result, tokens);
        if (addSpecialTokens) result.push_back(sep_);
        append(result, tokensPair);
        if (addSpecialTokens && tokensPair && !tokensPair->empty()) result.push_back(sep_);
        return result;
    }

private:
    std::string sep_, cls_;
};

/// Puts special tokens around the inputs, even if `addSpecialTokens` is false. With "trimOffset", also
/// removes excess white space from the tokens.
class RobertaProcessing : public PostProcessor {
public:
    explicit RobertaProcessing(const Config& config)
        : sep_(requiredToken(config, "sep")),
          cls_(requiredToken(config, "cls")),
          trimOffset_(config["trimOffset"].boolean().value_or(true)),
          addPrefixSpace_(config["addPrefixSpace"].boolean().value_or(true)) {}

    Tokens postProcess(const Tokens& tokens, const std::optional<Tokens>& tokensPair, bool) const override {
        Tokens result = {cls_};
        appendTrimmed(result, tokens);
        result.push_back(sep_);
        if (tokensPair && !tokensPair->empty()) {
            result.push_back(sep_);
            appendTrimmed(result, *tokensPair);
            result.push_back(sep_);
        }
        return result;
    }

private:
    void appendTrimmed(Tokens& result, const Tokens& tokens) const {
        for (const auto& token : tokens) {
            if (!trimOffset_)
                result.push_back(token);
            else if (addPrefixSpace_) // then one space belongs to the token
                result.push_back(withSingleSpaces(token));
            else
                result.emplace_back(platform::text::trimmed(token, platform::text::Space::blanks));
        }
    }

    /// Leaves only one white-space character at each end of the token, the one next to the text. If there is
    /// no text, but several spaces, nothing is left.
    static std::string withSingleSpaces(const std::string& token) {
        const auto isSpace = [](std::string_view character) {
            return platform::codepoints::isWhiteSpace(platform::utf8::first(character));
        };
        const auto characters = platform::text::characters(token);
        std::size_t begin = 0, end = characters.size();
        while (begin + 1 < characters.size() && isSpace(characters[begin]) && isSpace(characters[begin + 1]))
            ++begin;
        while (end > 1 && isSpace(characters[end - 1]) && isSpace(characters[end - 2])) --end;
        std::string result;
        for (std::size_t i = begin; i < end; ++i) result += characters[i];
        return result;
    }

    std::string sep_, cls_;
    bool trimOffset_, addPrefixSpace_;
};

/// Applies several post-processors, one after the other.
class SequenceProcessing : public PostProcessor {
public:
    explicit SequenceProcessing(const Config& config) {
        for (const Config& member : requiredArray(config, "processors", "configuration"))
            if (auto processor = PostProcessorFactory::fromConfig(member))
                processors_.push_back(std::move(processor));
    }

    Tokens postProcess(const Tokens& tokens, const std::optional<Tokens>& tokensPair,
                       bool addSpecialTokens) const override {
        Tokens result = tokens;
        std::optional<Tokens> second = tokensPair;
        for (const auto& processor : processors_) {
            result = processor->postProcess(result, second, addSpecialTokens);
            // The first processor has already joined the two inputs.
            second.reset();
        }
        return result;
    }

private:
    std::vector<std::unique_ptr<PostProcessor>> processors_;
};

} // namespace

std::unique_ptr<PostProcessor> PostProcessorFactory::fromConfig(const Config& config) {
    const auto type = config["type"].string();
    if (!type) return nullptr;
    if (type == "TemplateProcessing") return std::make_unique<TemplateProcessing>(config);
    if (type == "ByteLevel") return std::make_unique<ByteLevelPostProcessor>();
    if (type == "RobertaProcessing") return std::make_unique<RobertaProcessing>(config);
    if (type == "BertProcessing") return std::make_unique<BertProcessing>(config);
    if (type == "Sequence") return std::make_unique<SequenceProcessing>(config);
    throw TokenizerError(TokenizerError::Case::unusableConfig, "Unsupported PostProcessor type: " + *type);
}

} // namespace tensyl
