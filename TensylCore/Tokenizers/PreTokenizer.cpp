#include "TensylCore/Tokenizers/PreTokenizer.h"

#include "Platform/Text/ByteAlphabet.h"
#include "Platform/Text/WhiteSpace.h"
#include "TensylCore/Tokenizers/Config.h"
#include "TensylCore/Tokenizers/StringReplacePattern.h"
#include "TensylCore/Tokenizers/StringSplitting.h"
#include "TensylCore/Tokenizers/Tokenizer.h"

namespace tensyl {

namespace {

using platform::Regex;

/// Matches a word or a single punctuation mark. All ASCII symbols, such as "$", count as punctuation marks.
constexpr std::string_view bertExpression =
    R"([^\s\p{P}\u0021-\u002F\u003A-\u0040\u005B-\u0060\u007B-\u007E]+|[\p{P}\u0021-\u002F\u003A-\u0040\u005B-\u0060\u007B-\u007E])";
/// Matches one or more punctuation marks in a row, or everything between them.
constexpr std::string_view punctuationExpression =
    R"([^\p{P}\u0021-\u002F\u003A-\u0040\u005B-\u0060\u007B-\u007E]+|[\p{P}\u0021-\u002F\u003A-\u0040\u005B-\u0060\u007B-\u007E]+)";
/// Matches an ending such as "'ll", or a word, number or symbols with the space before them, or white space.
/// With "\s+" instead of "[\s]+", the search would remember every single space and run out of memory.
constexpr std::string_view byteLevelExpression =
    R"('s|'t|'re|'ve|'m|'ll|'d| ?\p{L}+| ?\p{N}+| ?[^\s\p{L}\p{N}]+|[\s]+(?!\S)|[\s]+)";

std::vector<std::string> toStrings(const std::vector<std::string_view>& pieces) {
    return {pieces.begin(), pieces.end()};
}

/// Returns the parts of a text that match a regular expression, and drops the rest.
class MatchPreTokenizer : public PreTokenizer {
public:
    explicit MatchPreTokenizer(std::string_view expression) : pieceRegex_(expression) {}
    std::vector<std::string> preTokenize(std::string_view text, PreTokenizerOptions) const override {
        std::vector<std::string> pieces;
        for (const auto& match : pieceRegex_.all(text)) pieces.emplace_back(match.range.in(text));
        return pieces;
    }

private:
    Regex pieceRegex_;
};

/// Applies several pre-tokenizers. Each one splits the pieces of the previous one.
class PreTokenizerSequence : public PreTokenizer {
public:
    explicit PreTokenizerSequence(const Config& config) {
        const Config::Array* members = config["pretokenizers"].array();
        if (!members)
            throw TokenizerError(TokenizerError::Case::unusableConfig, "No pretokenizers in Sequence");
        for (const Config& member : *members)
            if (auto preTokenizer = PreTokenizerFactory::fromConfig(member))
                preTokenizers_.push_back(std::move(preTokenizer));
    }
    std::vector<std::string> preTokenize(std::string_view text, PreTokenizerOptions options) const override {
        std::vector<std::string> pieces = {std::string(text)};
        for (const auto& preTokenizer : preTokenizers_)
            pieces = preTokenizer->preTokenizeAll(pieces, options);
        return pieces;
    }

private:
    std::vector<std::unique_ptr<PreTokenizer>> preTokenizers_;
};

/// Writes each piece in the byte alphabet, which has a printable character for each byte.
class ByteLevelPreTokenizer : public PreTokenizer {
public:
    explicit ByteLevelPreTokenizer(const Config& config)
        : addPrefixSpace_(config["addPrefixSpace"].boolean().value_or(false)),
          useRegex_(config["useRegex"].boolean().value_or(true)),
          pieceRegex_(byteLevelExpression) {}

    std::vector<std::string> preTokenize(std::string_view text, PreTokenizerOptions) const override {
        if (!useRegex_) return {encoded(text)};
        std::vector<std::string> pieces;
        for (const auto& match : pieceRegex_.all(text)) pieces.push_back(encoded(match.range.in(text)));
        return pieces;
    }

private:
    std::string encoded(std::string_view piece) const {
        std::string result;
        // Despite the setting's name, a space is put before every piece, not only before the text.
        if (addPrefixSpace_ && !piece.starts_with(' ')) result += platform::text::byteEncoder(' ');
        for (char byte : piece) result += platform::text::byteEncoder(static_cast<unsigned char>(byte));
        return result;
    }

    bool addPrefixSpace_, useRegex_;
    Regex pieceRegex_;
};

/// Splits text at separators, which are a literal text or the matches of a regular expression. The separators
/// stay in the result, unless they are a literal text and "invert" is set.
class SplitPreTokenizer : public PreTokenizer {
public:
    explicit SplitPreTokenizer(const Config& config) {
        const Config& pattern = config["pattern"];
        if (auto literal = pattern["String"].string()) {
            separator_ = *literal;
            keepSeparators_ = !config["invert"].boolean().value_or(false);
        } else if (auto expression = pattern["Regex"].string()) {
            separator_ = compileRegex(*expression);
        }
    }
    std::vector<std::string> preTokenize(std::string_view text, PreTokenizerOptions) const override {
        if (!separator_) return {std::string(text)};
        return toStrings(split(text, *separator_, keepSeparators_));
    }

private:
    std::optional<Separator> separator_;
    bool keepSeparators_ = true;
};

/// Marks the beginning of each word with the configured character, usually "▁", which replaces the space
/// unless "strRep" gives another replacement. Then splits the text before these marks.
class MetaspacePreTokenizer : public PreTokenizer {
public:
    explicit MetaspacePreTokenizer(const Config& config)
        : addPrefixSpace_(config["addPrefixSpace"].boolean().value_or(false)),
          wordMark_(config["replacement"].string().value_or(" ")),
          spaceReplacement_(config["strRep"].string().value_or(wordMark_)),
          separator_(compileRegex(wordMark_)) {
        const auto scheme = config["prependScheme"].string();
        if (scheme == "first") prependScheme_ = PrependScheme::first;
        if (scheme == "never") prependScheme_ = PrependScheme::never;
    }

    std::vector<std::string> preTokenize(std::string_view text, PreTokenizerOptions options) const override {
        std::string marked = platform::text::replacing(text, " ", spaceReplacement_);
        const bool schemeAddsPrefix = prependScheme_ == PrependScheme::always ||
                                      (prependScheme_ == PrependScheme::first && options.firstSection);
        if (addPrefixSpace_ && schemeAddsPrefix && !marked.starts_with(wordMark_))
            marked.insert(0, spaceReplacement_);
        return toStrings(split(marked, separator_, SplitDelimiterBehavior::mergedWithNext));
    }

private:
    enum class PrependScheme { first, never, always };
    bool addPrefixSpace_;
    std::string wordMark_;         ///< the character before which the text is split
    std::string spaceReplacement_; ///< normally the same character
    Separator separator_;
    PrependScheme prependScheme_ = PrependScheme::always;
};

} // namespace

std::vector<std::string> PreTokenizer::preTokenizeAll(const std::vector<std::string>& texts,
                                                      PreTokenizerOptions options) const {
    std::vector<std::string> pieces;
    for (const auto& text : texts)
        for (auto& piece : preTokenize(text, options)) pieces.push_back(std::move(piece));
    return pieces;
}

std::unique_ptr<PreTokenizer> PreTokenizerFactory::fromConfig(const Config& config) {
    const auto type = config["type"].string();
    if (!type) return nullptr;
    if (type == "Sequence") return std::make_unique<PreTokenizerSequence>(config);
    if (type == "ByteLevel") return std::make_unique<ByteLevelPreTokenizer>(config);
    if (type == "Punctuation") return std::make_unique<MatchPreTokenizer>(punctuationExpression);
    if (type == "Digits") {
        const bool individual = config["individualDigits"].boolean().value_or(false);
        return std::make_unique<MatchPreTokenizer>(individual ? R"([^\d]+|\d)" : R"([^\d]+|\d+)");
    }
    if (type == "Split") return std::make_unique<SplitPreTokenizer>(config);
    if (type == "Whitespace" || type == "WhitespaceSplit")
        return std::make_unique<MatchPreTokenizer>(R"(\S+)");
    if (type == "Metaspace") return std::make_unique<MetaspacePreTokenizer>(config);
    if (type == "BertPreTokenizer") return std::make_unique<MatchPreTokenizer>(bertExpression);
    throw TokenizerError(TokenizerError::Case::unusableConfig, "Unsupported PreTokenizer type: " + *type);
}

} // namespace tensyl
