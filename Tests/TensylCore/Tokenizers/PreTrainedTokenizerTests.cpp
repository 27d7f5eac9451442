#include "Platform/System/Files.h"
#include "TensylCore/Tokenizers/PreTrainedTokenizer.h"
#include "Tests/Support/Failure.h"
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

/// The added token "@" has no valid id.
const char* byteLevel = R"({
    "added_tokens": [{"id": 7, "content": "<|x|>", "special": true}, {"id": "?", "content": "@"}],
    "pre_tokenizer": {"type": "ByteLevel"},
    "decoder": {"type": "ByteLevel"},
    "post_processor": {"type": "TemplateProcessing", "pair": [],
        "single": [{"SpecialToken": {"id": "<|x|>"}}, {"Sequence": {"id": "A"}}]},
    "model": {"merges": ["a b", "Ġ ab"], "vocab": {"a": 0, "b": 1, "ab": 2, "Ġ": 3, "Ġab": 4, ".": 5}}})";

std::string failure(const char* config, const char* data, bool strict = true) {
    return test::failure<TokenizerError>([&] { PreTrainedTokenizer(parsed(config), parsed(data), strict); });
}

} // namespace

TEST(PreTrainedTokenizer, EncodesAndDecodes) {
    const PreTrainedTokenizer tokenizer(parsed(R"({"tokenizer_class": "GPT2TokenizerFast"})"),
                                        parsed(byteLevel));
    const Ids ids = tokenizer.encode("ab ab<|x|> ba .");
    EXPECT_EQ(ids, (Ids{7, 2, 4, 7, 3, 1, 0, 3, 5})); // <|x|> ab Ġab <|x|> Ġ b a Ġ .
    EXPECT_EQ(tokenizer.decode(ids), "<|x|>ab ab<|x|> ba.") << "spaces before full stops are removed";
    EXPECT_EQ(tokenizer.decode(ids, /*skipSpecialTokens=*/true), "ab ab ba.");
    EXPECT_EQ(tokenizer.decode({2, 99, 4}), "ab ab") << "there is no token 99";
    EXPECT_EQ(tokenizer.encode("ab", /*addSpecialTokens=*/false), Ids{2});
    // The added token "@" has no valid id, so it only splits the text. The model turns "@" into the byte
    // token <0x40>, which isn't in the vocabulary and is therefore left out of the ids.
    EXPECT_THAT(tokenizer.tokenize("a@b"), ElementsAre("a", "<0x40>", "b"));
    EXPECT_EQ(tokenizer.encode("a@b", /*addSpecialTokens=*/false), (Ids{0, 1}));
}

TEST(PreTrainedTokenizer, EncodesAMillionSpaces) {
    const PreTrainedTokenizer tokenizer(parsed(R"({"tokenizer_class": "GPT2Tokenizer"})"), parsed(byteLevel));
    const std::string text = std::string(1'000'000, ' ') + "a";
    EXPECT_EQ(tokenizer.encode(text, /*addSpecialTokens=*/false).size(), text.size());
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
    EXPECT_EQ(tokenizer.encode("a xyz b"), (Ids{2, 1, 0, 1, 3})); // ▁a ▁ <unk> ▁ b
    EXPECT_EQ(tokenizer.decode({2, 1, 3}), "a b");
}

TEST(PreTrainedTokenizer, ReportsUnsupportedConfigurations) {
    EXPECT_EQ(failure("{}", byteLevel), "The tokenizer class is not specified in the configuration.");
    EXPECT_EQ(failure(R"({"tokenizer_class": "OtherTokenizerFast"})", byteLevel),
              "The tokenizer type 'OtherTokenizer' is not supported.");
    EXPECT_EQ(failure(R"({"tokenizer_class": "BertTokenizer"})", R"({"decoder": {"type": "X"}})"),
              "Unsupported Decoder type: X");

    testing::internal::CaptureStdout();
    EXPECT_EQ(failure(R"({"tokenizer_class": "OtherTokenizer"})", byteLevel, /*strict=*/false), "");
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "Warning: Tokenizer model class OtherTokenizer is not "
              "registered, falling back to a standard BPE implementation.\n");
}

TEST(PreTrainedTokenizer, GivesUpOnCatastrophicBacktracking) {
    const PreTrainedTokenizer tokenizer(parsed(R"({"tokenizer_class": "GPT2Tokenizer"})"), parsed(R"({
        "pre_tokenizer": {"type": "Split", "pattern": {"Regex": "(a|aa)+$"}},
        "decoder": {"type": "Replace", "pattern": {"Regex": "(a|aa)+$"}, "content": ""},
        "model": {"merges": [], "vocab": {"aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaab": 0}}})"));
    // `tooLong` means that a regular expression needs too much time.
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

namespace {

/// A vocabulary in which "▁" marks the beginning of a word. The normalizer puts an x before the text.
const char* llamaData = R"({
    "added_tokens": [{"id": 8, "content": "<s>", "special": true}],
    "normalizer": {"type": "Prepend", "prepend": "x"},
    "model": {"merges": ["▁ a"], "vocab": {"▁": 0, "a": 1, "▁a": 2, "x": 3}}})";

Config llamaConfig(const std::string& settings) {
    return parsed(R"({"tokenizer_class": "LlamaTokenizer", "bos_token": {"content": "<s>"}, )" + settings +
                  "}");
}

} // namespace

TEST(LlamaPreTrainedTokenizer, MarksTheBeginningsOfWordsUnlessItIsALegacyOne) {
    const LlamaPreTrainedTokenizer modern(llamaConfig(R"("legacy": false, "add_bos_token": true)"),
                                          parsed(llamaData));
    EXPECT_EQ(modern.encode("a▁a"), (Ids{8, 2, 2})); // <s> ▁a ▁a: the start of the text gets a mark, too
    EXPECT_THAT(modern.tokenize("<s>a"), ElementsAre("<s>", "a")) << "no space precedes this word";
    const LlamaPreTrainedTokenizer legacy(llamaConfig(R"("add_bos_token": false)"), parsed(llamaData));
    EXPECT_EQ(legacy.encode("a"), (Ids{3, 1})) << "x and a: only a legacy tokenizer uses the normalizer";
}

TEST(LlamaPreTrainedTokenizer, RejectsARequestedEndTokenThatIsNotDefined) {
    const Config withoutEndToken = llamaConfig(R"("add_eos_token": true)");
    EXPECT_EQ(
        test::failure<TokenizerError>([&] { LlamaPreTrainedTokenizer(withoutEndToken, parsed(llamaData)); }),
        "Tokenizer configuration mismatch: add_eos_token is True but eos_token is nil");
}

TEST(LlamaPreTrainedTokenizer, KeepsAnExistingTemplate) {
    const Config templateProcessor = parsed(byteLevel)["postProcessor"];
    EXPECT_EQ(maybeUpdatePostProcessor(llamaConfig(R"("add_bos_token": true)"), templateProcessor),
              std::nullopt)
        << "a template already says where the special tokens belong";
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
            EXPECT_EQ(tokenizer.encode(text, /*addSpecialTokens=*/false), spoken) << text;
            EXPECT_EQ(tokenizer.decode(spoken), text);
            EXPECT_EQ(tokenizer.encode(tokenizer.decode(all), /*addSpecialTokens=*/false), all)
                << name.string();
            // Timestamps are added tokens, but not special ones, so they stay.
            EXPECT_NE(tokenizer.decode(all, /*skipSpecialTokens=*/true).find("<|"), std::string::npos);
            ++compared;
        }
    EXPECT_GT(compared, 10);
    const std::string text =
        "Zażółć e\u0301 gęślą\r\n\t jaźń 👩‍💻 <|0.02|> 中文\u00A0\u0000"s;
    EXPECT_EQ(tokenizer.decode(tokenizer.encode(text, /*addSpecialTokens=*/false)), text);
}
