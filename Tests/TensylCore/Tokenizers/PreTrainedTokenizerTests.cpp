#include "Platform/System/Files.h"
#include "TensylCore/Tokenizers/PreTrainedTokenizer.h"
#include "Tests/Support/Resources.h"
#include "Tests/TensylCore/Tokenizers/ParsedConfig.h"

#include <gmock/gmock.h>

#include <algorithm>

using namespace tensyl;
using testing::ElementsAre;
using Ids = std::vector<int>;
using namespace std::string_literals;

namespace {

const platform::Path speechModel = test::resources() / "speech-mini";

const char* byteLevel = R"({
    "added_tokens": [{"id": 7, "content": "<|x|>", "special": true}, {"id": "?", "content": "@"}],
    "pre_tokenizer": {"type": "ByteLevel"},
    "decoder": {"type": "ByteLevel"},
    "post_processor": {"type": "TemplateProcessing", "pair": [],
        "single": [{"SpecialToken": {"id": "<|x|>"}}, {"Sequence": {"id": "A"}}]},
    "model": {"merges": ["a b", "Ġ ab"], "vocab": {"a": 0, "b": 1, "ab": 2, "Ġ": 3, "Ġab": 4, ".": 5}}})";

std::string failure(const char* config, const char* data, bool strict = true) {
    try {
        PreTrainedTokenizer(parsed(config), parsed(data), strict);
    } catch (const TokenizerError& error) {
        return error.what();
    }
    return "";
}

} // namespace

TEST(PreTrainedTokenizer, EncodesAndDecodes) {
    const PreTrainedTokenizer tokenizer(parsed(R"({"tokenizer_class": "GPT2TokenizerFast"})"),
                                        parsed(byteLevel));
    const Ids ids = tokenizer.encode("ab ab<|x|> ba .");
    EXPECT_EQ(ids, (Ids{7, 2, 4, 7, 3, 1, 0, 3, 5}));
    EXPECT_EQ(tokenizer.decode(ids), "<|x|>ab ab<|x|> ba.");
    EXPECT_EQ(tokenizer.decode(ids, true), "ab ab ba.");
    EXPECT_EQ(tokenizer.decode({2, 99, 4}), "ab ab");
    EXPECT_EQ(tokenizer.encode("ab", false), Ids{2});
    // "@" has no id: it only splits the text, and the token that the model makes of it has no id either.
    EXPECT_THAT(tokenizer.tokenize("a@b"), ElementsAre("a", "<0x40>", "b"));
    EXPECT_EQ(tokenizer.encode("a@b", false), (Ids{0, 1}));
}

TEST(PreTrainedTokenizer, EncodesAMillionSpaces) {
    const PreTrainedTokenizer tokenizer(parsed(R"({"tokenizer_class": "GPT2Tokenizer"})"), parsed(byteLevel));
    EXPECT_EQ(tokenizer.encode(std::string(1'000'000, ' ') + "a", false).size(), 1'000'001u);
}

TEST(PreTrainedTokenizer, CleansUpSpacesByDefault) {
    const char* data = R"({"model": {"merges": [], "vocab": {"Hi ,  it 's  a ' b . do n't ?": 0}}})";
    const PreTrainedTokenizer cleaning(parsed(R"({"tokenizer_class": "GPT2Tokenizer"})"), parsed(data));
    EXPECT_EQ(cleaning.decode({0}), "Hi,  it's  a'b. don't?");
    const PreTrainedTokenizer plain(
        parsed(R"({"tokenizer_class": "GPT2Tokenizer", "clean_up_tokenization_spaces": false})"),
        parsed(data));
    EXPECT_EQ(plain.decode({0}), "Hi ,  it 's  a ' b . do n't ?");
}

TEST(PreTrainedTokenizer, UnigramFusesRunsOfUnknownTokens) {
    const PreTrainedTokenizer tokenizer(
        parsed(R"({"tokenizer_class": "T5Tokenizer"})"),
        parsed(R"({"pre_tokenizer": {"type": "Metaspace", "replacement": "▁", "add_prefix_space": true},
                   "decoder": {"type": "Metaspace", "replacement": "▁", "add_prefix_space": true},
                   "model": {"unk_id": 0, "vocab": [["<unk>", 0], ["▁", -2], ["▁a", -1], ["b", -1]]}})"));
    EXPECT_EQ(tokenizer.encode("a xyz b"), (Ids{2, 1, 0, 1, 3}));
    EXPECT_EQ(tokenizer.decode({2, 1, 3}), "a b");
}

TEST(PreTrainedTokenizer, ReportsUnsupportedConfigurations) {
    EXPECT_EQ(failure("{}", byteLevel), "The tokenizer class is not specified in the configuration.");
    EXPECT_EQ(failure(R"({"tokenizer_class": "OtherTokenizerFast"})", byteLevel),
              "The tokenizer type 'OtherTokenizer' is not supported.");
    EXPECT_EQ(failure(R"({"tokenizer_class": "BertTokenizer"})", R"({"decoder": {"type": "X"}})"),
              "Unsupported Decoder type: X");

    testing::internal::CaptureStdout();
    EXPECT_EQ(failure(R"({"tokenizer_class": "OtherTokenizer"})", byteLevel, false), "");
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Warning: Tokenizer model class OtherTokenizer is not "
              "registered, falling back to a standard BPE implementation.\n");
}

TEST(PreTrainedTokenizer, GivesUpOnCatastrophicBacktracking) {
    const PreTrainedTokenizer tokenizer(parsed(R"({"tokenizer_class": "GPT2Tokenizer"})"), parsed(R"({
        "pre_tokenizer": {"type": "Split", "pattern": {"Regex": "(a|aa)+$"}},
        "decoder": {"type": "Replace", "pattern": {"Regex": "(a|aa)+$"}, "content": ""},
        "model": {"merges": [], "vocab": {"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaab": 0}}})"));
    const auto kindOf = [](const auto& work) -> std::optional<TokenizerError::Case> {
        try {
            work();
        } catch (const TokenizerError& error) {
            return error.kind;
        }
        return std::nullopt;
    };
    EXPECT_EQ(kindOf([&] { tokenizer.encode(std::string(60, 'a') + "b"); }), TokenizerError::Case::tooLong);
    EXPECT_EQ(kindOf([&] { tokenizer.decode({0}); }), TokenizerError::Case::tooLong);
}

TEST(LlamaPreTrainedTokenizer, MarksTheBeginningAndAddsItsTokens) {
    const char* data = R"({
        "added_tokens": [{"id": 8, "content": "<s>", "special": true}],
        "normalizer": {"type": "Prepend", "prepend": "x"},
        "model": {"merges": ["▁ a"], "vocab": {"▁": 0, "a": 1, "▁a": 2, "x": 3}}})";
    const auto config = [](const char* more) {
        return parsed(
            std::string(R"({"tokenizer_class": "LlamaTokenizer", "bos_token": {"content": "<s>"}, )") + more +
            "}");
    };
    const LlamaPreTrainedTokenizer modern(config(R"("legacy": false, "add_bos_token": true)"), parsed(data));
    EXPECT_EQ(modern.encode("a▁a"), (Ids{8, 2, 2}));
    EXPECT_THAT(modern.tokenize("<s>a"), ElementsAre("<s>", "a"));
    const LlamaPreTrainedTokenizer legacy(config(R"("add_bos_token": false)"), parsed(data));
    EXPECT_EQ(legacy.encode("a"), (Ids{3, 1}));

    try {
        LlamaPreTrainedTokenizer(config(R"("add_eos_token": true)"), parsed(data));
        ADD_FAILURE();
    } catch (const TokenizerError& error) {
        EXPECT_STREQ(error.what(),
                     "Tokenizer configuration mismatch: add_eos_token is True but eos_token is nil");
    }
    EXPECT_EQ(
        maybeUpdatePostProcessor(config(R"("add_bos_token": true)"), parsed(byteLevel)["postProcessor"]),
        std::nullopt);
}

TEST(PreTrainedTokenizer, MatchesTheSpeechModelsExpectedTokens) {
    const auto read = [](const char* name) { return parsed(platform::files::read(speechModel / name)); };
    const PreTrainedTokenizer tokenizer(read("tokenizer_config.json"), read("tokenizer.json"));
    const int endOfText = *tokenizer.convertTokenToId("<|endoftext|>");
    int compared = 0;
    const Config recordings = read("speech/expected.json");
    for (const auto& [name, recording] : *recordings.dictionary())
        for (const Config& segment : *recording["decoded"]["segments"].array()) {
            const std::string text = *segment["text"].string();
            Ids all, spoken;
            for (const Config& token : *segment["tokens"].array())
                all.push_back(static_cast<int>(*token.integer()));
            std::copy_if(all.begin(), all.end(), std::back_inserter(spoken),
                         [&](int id) { return id < endOfText; });
            EXPECT_EQ(tokenizer.encode(text, false), spoken) << text;
            EXPECT_EQ(tokenizer.decode(spoken), text);
            // Timestamps are added tokens too, but not special ones.
            EXPECT_EQ(tokenizer.encode(tokenizer.decode(all), false), all) << name.string();
            EXPECT_NE(tokenizer.decode(all, true).find("<|"), std::string::npos);
            ++compared;
        }
    EXPECT_GT(compared, 10);
    const std::string text =
        "Zażółć e\u0301 gęślą\r\n\t jaźń 👩‍💻 <|0.02|> 中文\u00A0\u0000"s;
    EXPECT_EQ(tokenizer.decode(tokenizer.encode(text, false)), text);
}
