#include "TensylCore/Tokenizers/Decoder.h"
#include "TensylCore/Tokenizers/Normalizer.h"
#include "TensylCore/Tokenizers/PostProcessor.h"
#include "TensylCore/Tokenizers/PreTokenizer.h"
#include "TensylCore/Tokenizers/Tokenizer.h"
#include "Tests/Support/Failure.h"
#include "Tests/TensylCore/Tokenizers/ParsedConfig.h"

#include <gmock/gmock.h>

using namespace tensyl;
using Texts = std::vector<std::string>;

TEST(TokenizerStages, NormalizersTransformText) {
    const struct {
        const char *config, *text, *expected;
    } cases[] = {
        {R"({"type": "Prepend", "prepend": "▁"})", "", "▁"},
        {R"({"type": "Replace", "pattern": {"String": "é"}, "content": "E"})", "e\u0301té", "EtE"},
        {R"({"type": "Replace", "pattern": {"Regex": "(\\d)-"}, "content": "$1+"})", "1-2-x-", "1+2+x-"},
        {R"({"type": "Replace", "pattern": {"String": "a"}})", "a", "a"},
        {R"({"type": "Sequence", "normalizers": [{"type": "NFD"}, {"type": "Lowercase"}, {}]})", "É",
         "e\u0301"},
        {R"({"type": "NFKC"})", "ﬁ①", "fi1"},
        {R"({"type": "StripAccents"})", "e\u0301", "é"}, // despite its name, only composes characters
        {R"({"type": "Strip"})", " \r\n a b\t\u00A0", "a b"},
        {R"({"type": "Strip", "strip_left": false})", " a ", " a"},
        {R"({"type": "Bert"})", "Ça\tva\u200B 中文", "ca va  中  文 "},
        {R"({"type": "BertNormalizer", "lowercase": false})", "Ça\uFFFD", "Ça"},
        // The second character is a Hebrew vowel sign, not an accent.
        {R"({"type": "Bert", "lowercase": false, "strip_accents": true})", "É\u05B0", "E\u05B0"},
        // Full-width characters become ordinary ones, except for the tilde.
        {R"({"type": "Precompiled"})", "a～b！\f", "a～b! "},
        {R"({"type": "Precompiled"})", "～\v▁～", "～ ～"}, // \v is removed, and ▁ becomes a space
    };
    for (const auto& [config, text, expected] : cases)
        EXPECT_EQ(NormalizerFactory::fromConfig(parsed(config))->normalize(text), expected) << config;
}

TEST(TokenizerStages, PreTokenizersSplitText) {
    const struct {
        const char *config, *text;
        Texts expected;
    } cases[] = {
        {R"({"type": "Whitespace"})", "hello  world!", {"hello", "world!"}},
        {R"({"type": "BertPreTokenizer"})", "Hello, $5", {"Hello", ",", "$", "5"}},
        {R"({"type": "Punctuation"})", "Hello, world?!", {"Hello", ",", " world", "?!"}},
        {R"({"type": "Digits"})", "abc123", {"abc", "123"}},
        {R"({"type": "Digits", "individual_digits": true})", "abc12", {"abc", "1", "2"}},
        // "Ġ" stands for a space, "Ċ" for a line break, and "Ã©" for the two bytes of "é".
        {R"({"type": "ByteLevel"})",
         "Hello, world! It's  2\n",
         {"Hello", ",", "Ġworld", "!", "ĠIt", "'s", "Ġ", "Ġ2", "Ċ"}},
        {R"({"type": "ByteLevel", "add_prefix_space": true})", // before every piece, even a comma
         "Hé, a",
         {"ĠHÃ©", "Ġ,", "Ġa"}},
        {R"({"type": "ByteLevel", "use_regex": false})", "a b", {"aĠb"}},
        {R"({"type": "Split", "pattern": {"String": "-"}})", "a-b", {"a", "-", "b"}},
        // "invert" removes the separators, but has no effect on a regular expression.
        {R"({"type": "Split", "pattern": {"String": "-"}, "invert": true})", "a-b", {"a", "b"}},
        {R"({"type": "Split", "pattern": {"Regex": "-"}, "invert": true})", "a-b", {"a", "-", "b"}},
        {R"({"type": "Split"})", "a-b", {"a-b"}},
        {R"({"type": "Sequence", "pretokenizers": [{"type": "Whitespace"}, {"type": "Digits"}]})",
         "ab12 cd",
         {"ab", "12", "cd"}},
        {R"({"type": "Sequence", "pretokenizers": []})", "a b", {"a b"}},
        {R"({"type": "Metaspace"})", "a b", {"a", " b"}},
    };
    for (const auto& [config, text, expected] : cases)
        EXPECT_EQ(PreTokenizerFactory::fromConfig(parsed(config))->preTokenize(text, {}), expected) << config;
}

TEST(TokenizerStages, MetaspaceFollowsThePrependScheme) {
    const struct {
        const char *scheme, *text;
        bool isStartOfInput; ///< and not what follows a special token
        Texts expected;
    } cases[] = {{"first", "Hello world", true, {"▁Hello", "▁world"}},
                 {"first", "Hello world", false, {"Hello", "▁world"}},
                 {"always", "Hello", false, {"▁Hello"}},
                 {"always", " Hello", true, {"▁Hello"}},
                 {"never", "Hello", true, {"Hello"}}};
    for (const auto& [scheme, text, isStartOfInput, expected] : cases) {
        const Config config = Config::dictionary({{"type", "Metaspace"},
                                                  {"replacement", "▁"},
                                                  {"add_prefix_space", true},
                                                  {"prepend_scheme", scheme}});
        const auto preTokenizer = PreTokenizerFactory::fromConfig(config);
        EXPECT_EQ(preTokenizer->preTokenize(text, {.firstSection = isStartOfInput}), expected)
            << scheme << isStartOfInput;
    }
}

TEST(TokenizerStages, PostProcessorsAddSpecialTokens) {
    const char* bert = R"({"type": "BertProcessing", "sep": ["[SEP]", 2], "cls": ["[CLS]", 1]})";
    const char* roberta = R"({"type": "RobertaProcessing", "sep": ["</s>", 2], "cls": ["<s>", 0]})";
    const char* robertaWithoutPrefixSpace =
        R"({"type": "RobertaProcessing", "sep": ["</s>", 2], "cls": ["<s>", 0], "add_prefix_space": false})";
    const char* templates = R"({"type": "TemplateProcessing",
        "single": [{"SpecialToken": {"id": "<s>"}}, {"Sequence": {"id": "A"}}, {"Sequence": {"id": "B"}}],
        "pair": [{"Sequence": {"id": "A"}}, {"SpecialToken": {"id": "[SEP]"}}, {"Sequence": {"id": "B"}}]})";
    const std::string sequence =
        std::string(R"({"type": "Sequence", "processors": [{"type": "ByteLevel"}, )") + bert + "]}";
    const struct {
        std::string config;
        Texts tokens;
        std::optional<Texts> second;
        bool addSpecialTokens;
        Texts expected;
    } cases[] = {
        {templates, {"a", "b"}, {}, true, {"<s>", "a", "b"}},
        {templates, {"a", "b"}, {}, false, {"a", "b"}},
        {templates, {"a"}, Texts{"b"}, true, {"a", "[SEP]", "b"}},
        {templates, {"a"}, Texts{}, true, {"a", "[SEP]"}},
        {bert, {"a"}, Texts{"b"}, true, {"[CLS]", "a", "[SEP]", "b", "[SEP]"}},
        {bert, {"a"}, Texts{}, true, {"[CLS]", "a", "[SEP]"}},
        {bert, {"a"}, Texts{"b"}, false, {"a", "b"}},
        // Roberta's special tokens are always added. Of several spaces before or after a text, one is left.
        {roberta, {"   x  "}, Texts{"b"}, false, {"<s>", " x ", "</s>", "</s>", "b", "</s>"}},
        {roberta, {" ", "  "}, {}, true, {"<s>", " ", "", "</s>"}}, // without text, two spaces vanish
        {robertaWithoutPrefixSpace, {" \tx\n"}, {}, true, {"<s>", "x\n", "</s>"}}, // removes spaces and tabs
        {sequence, {"a"}, Texts{"b"}, true, {"[CLS]", "a", "[SEP]"}}, // the first stage drops the second text
    };
    for (const auto& [config, tokens, second, addSpecialTokens, expected] : cases)
        EXPECT_EQ(
            PostProcessorFactory::fromConfig(parsed(config))->postProcess(tokens, second, addSpecialTokens),
            expected)
            << config;
}

TEST(TokenizerStages, DecodersTurnTokensIntoText) {
    const struct {
        const char* config;
        Texts tokens, expected;
    } cases[] = {
        {R"({"type": "WordPiece", "prefix": "##"})", {"un", "##aff##", "now"}, {"un", "aff##", " now"}},
        {R"({"type": "WordPiece", "prefix": "##", "cleanup": true})",
         {"hello", ",", "it", "'s", "do not"},
         {"hello", ",", " it", "'s", " don't"}},
        // "Ġ" stands for a space, and "Ã" for the first byte of a character that breaks off.
        {R"({"type": "ByteLevel"})", {"He", "Ġw", "<|x|>", "Ã", "中"}, {"He w", "<|x|>", "\uFFFD中"}},
        // A decoder in a sequence doesn't know that <|x|> is an added token, so it joins it to the text.
        {R"({"type": "Sequence", "decoders": [{"type": "ByteLevel"}]})", {"a", "<|x|>"}, {"a<|x|>"}},
        {R"({"type": "ByteFallback"})", {"<0xE2>", "<0x96>", "a", "<0x21>"}, {"\uFFFD", "a", "!"}},
        {R"({"type": "ByteFallback"})", {"<0xe2>", "<0x96>", "<0x81>"}, {"▁"}},
        {R"({"type": "ByteFallback"})", {"<0xZZ>", "<0x1 >", "<0x123>"}, {"<0xZZ>", "<0x1 >", "<0x123>"}},
        {R"({"type": "Fuse"})", {}, {""}},
        {R"({"type": "Strip", "content": " ", "start": 1, "stop": 2})", {"  hi   ", " "}, {" hi ", ""}},
        {R"({"type": "Strip", "content": "ab", "start": 1, "stop": 0})", // strips only single characters
         {"ab"},
         {"ab"}},
        {R"({"type": "Metaspace", "replacement": "▁", "add_prefix_space": true})",
         {"▁▁Hi", "▁w"},
         {" Hi", " w"}},
        {R"({"type": "Metaspace"})", {"_a"}, {" a"}}, // "_" is the default
        {R"({"type": "Sequence", "decoders": [{"type": "Replace", "pattern": {"String": "▁"}, "content": " "},
             {"type": "ByteFallback"}, {"type": "Fuse"}, {"type": "Strip", "content": " ", "start": 1, "stop": 0}]})",
         {"▁Hello", "<0x21>"},
         {"Hello!"}},
    };
    for (const auto& [config, tokens, expected] : cases) {
        const auto decoder = DecoderFactory::fromConfig(parsed(config), /*addedTokens=*/{"<|x|>"});
        EXPECT_EQ(decoder->decode(tokens), expected) << config;
    }
}

TEST(TokenizerStages, RejectInvalidConfigurations) {
    const auto normalizer = [](const Config& config) { NormalizerFactory::fromConfig(config); };
    const auto preTokenizer = [](const Config& config) { PreTokenizerFactory::fromConfig(config); };
    const auto postProcessor = [](const Config& config) { PostProcessorFactory::fromConfig(config); };
    const auto decoder = [](const Config& config) { DecoderFactory::fromConfig(config); };
    const struct {
        void (*build)(const Config&);
        const char *config, *message;
    } cases[] = {
        {normalizer, R"({"type": ""})", "Unsupported Normalizer type: "},
        {normalizer, R"({"type": "Sequence", "normalizers": [{"type": "nfc"}]})",
         "Unsupported Normalizer type: nfc"},
        {normalizer, R"({"type": "Sequence"})", "No normalizers in Sequence"},
        {normalizer, R"({"type": "Replace", "pattern": {"Regex": "("}, "content": ""})",
         "Cannot build regexp from ("},
        {preTokenizer, R"({"type": "X"})", "Unsupported PreTokenizer type: X"},
        {preTokenizer, R"({"type": "Sequence"})", "No pretokenizers in Sequence"},
        {preTokenizer, R"({"type": "Split", "pattern": {"Regex": "["}})", "Cannot build regexp from ["},
        {postProcessor, R"({"type": "X"})", "Unsupported PostProcessor type: X"},
        {postProcessor, R"({"type": "TemplateProcessing"})", "Missing `single` processor configuration"},
        {postProcessor, R"({"type": "TemplateProcessing", "single": []})",
         "Missing `pair` processor configuration"},
        {postProcessor, R"({"type": "BertProcessing", "sep": ["a"]})",
         "Missing `sep` processor configuration"},
        {postProcessor, R"({"type": "RobertaProcessing", "sep": ["a", 1]})",
         "Missing `cls` processor configuration"},
        {postProcessor, R"({"type": "Sequence"})", "Missing `processors` configuration"},
        {decoder, R"({"type": "X"})", "Unsupported Decoder type: X"},
        {decoder, R"({"type": "Sequence"})", "No decoders in Sequence"},
        {decoder, R"({"type": "WordPiece"})", "Missing `prefix` configuration for WordPieceDecoder."},
        {decoder, R"({"type": "Strip", "content": 1})",
         "Incorrect StripDecoder configuration: can't parse `content`."},
        {decoder, R"({"type": "Strip", "content": "a", "start": 1.5})",
         "Incorrect StripDecoder configuration: can't parse `start`."},
        {decoder, R"({"type": "Strip", "content": "a", "start": 1})",
         "Incorrect StripDecoder configuration: can't parse `stop`."},
    };
    for (const auto& [build, config, message] : cases) {
        EXPECT_EQ(test::failure<TokenizerError>([&] { build(parsed(config)); }), message) << config;
        // Without a type, there is simply no such stage.
        EXPECT_NO_THROW(build(Config()));
        EXPECT_NO_THROW(build(parsed(R"({"type": 1})")));
    }
}
