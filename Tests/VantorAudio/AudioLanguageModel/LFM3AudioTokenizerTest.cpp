#include "VantorAudio/AudioLanguageModel/LFM3AudioTokenizer.h"

#include "Platform/System/Files.h"
#include "Tests/Support/Failure.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioConfig.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioError.h"
#include "VantorAudio/AudioLanguageModel/LFM3AudioPackConfig.h"

#include <gmock/gmock.h>

using namespace vantor;
using testing::ElementsAre;
using Ids = std::vector<std::int32_t>;

namespace {

class LFM3AudioTokenizerTest : public testing::Test {
protected:
    LFM3AudioTokenizer tokenizer(const std::string& json) const {
        platform::files::write(folder_ / "tokenizer.json", json);
        return LFM3AudioTokenizer(folder_ / "tokenizer.json");
    }

private:
    const platform::TemporaryFolder folder_;
};

/// In this vocabulary, Ġ stands for a blank, Ċ for a line break, and Ã and © for the two bytes of é.
constexpr auto vocabulary =
    R"("vocab": {"Ġ": 1, "a": 2, "Ġa": 3, "b": 4, "ab": 5, "aba": 6, "Ã": 7, "©": 8, "Ċ": 9, "Ġab": 10})";

TEST_F(LFM3AudioTokenizerTest, MergesPairsByTheirRank) {
    // Files have either notation for the same pairs.
    const std::string merges[] = {R"(["Ġ a", "a b", "ab a"])", R"([["Ġ", "a"], ["a", "b"], ["ab", "a"]])"};
    for (const std::string& list : merges) {
        auto plain = tokenizer(R"({"model": {)" + std::string(vocabulary) + R"(, "merges": )" + list + "}}");
        EXPECT_EQ(plain.encode("a a"), (Ids{2, 3}));   // "a", " a"
        EXPECT_EQ(plain.encode("ababa"), (Ids{5, 6})); // first "ab", "ab", "a", then "ab", "aba"
        EXPECT_EQ(plain.encode(" ab"), (Ids{3, 4}));   // " a", "b": the pair " a" is listed before "ab"
        EXPECT_EQ(plain.encode(" ab"), (Ids{3, 4})) << "now from the cache";
        EXPECT_EQ(plain.encode("é?"), (Ids{7, 8, 0})) << "0 for unknown text";
        EXPECT_TRUE(plain.encode("").empty());
        EXPECT_EQ(plain.decode(Ids{3, 99, 7, 8, 7}, /*skipSpecial=*/false), " aé\uFFFD")
            << "without the unknown token 99, and with half of an é";
    }
    // With this setting, words that are tokens aren't split. The merge of three parts is ignored.
    auto whole = tokenizer(R"({"model": {"ignore_merges": true, )" + std::string(vocabulary) +
                           R"(, "merges": [["a", "b", "a"], ["a", "b"], ["Ġ", "a"]]}})");
    EXPECT_EQ(whole.encode(" ab a"), (Ids{10, 3})); // " ab", " a"
}

TEST_F(LFM3AudioTokenizerTest, FindsAddedTokensAnywhere) {
    auto added = tokenizer(R"({"model": {)" + std::string(vocabulary) + R"(},
        "pre_tokenizer": {"pretokenizers": [{"type": "Split", "pattern": {"Regex": "[^b]"}}]},
        "added_tokens": [{"content": "<x", "id": 20}, {"content": "<x>", "id": 21, "special": true},
                         {"content": "", "id": 22}, {"id": 23}, {"content": "x>", "id": 24}]})");
    EXPECT_EQ(added.encode("a<x>a<xa"), (Ids{2, 21, 2, 20, 2})); // "a" is 2
    EXPECT_EQ(added.encode("ba"), (Ids{2})) << "the pattern matches everything but b, which is dropped";
    EXPECT_EQ(added.decode(Ids{2, 21, 20}, /*skipSpecial=*/true), "a<x");
    EXPECT_EQ(added.decode(Ids{2, 21, 20}, /*skipSpecial=*/false), "a<x><x");
    for (const char* broken :
         {"[]", "{}", R"({"model": {"vocab": []}})", R"({"model": {"vocab": {"a": "b"}}})"})
        EXPECT_EQ(test::failure<LFM3AudioError>([&] { tokenizer(broken); }),
                  "Invalid LFM3-Audio model: tokenizer.json is not a BPE tokenizer.json")
            << broken;
}

TEST(LFM3AudioPromptTest, NamesTheLanguageIfGiven) {
    EXPECT_EQ(LFM3AudioConfig::asrPrompt({}).prefix,
              "<|startoftext|><|im_start|>system\nPerform ASR.<|im_end|>\n<|im_start|>user\n");
    EXPECT_THAT(LFM3AudioConfig::asrPrompt("French").prefix, testing::HasSubstr("\nPerform ASR in French.<"));
    EXPECT_THAT(LFM3AudioConfig::asrPrompt("").prefix, testing::HasSubstr("\nPerform ASR in .<"))
        << "an empty name is a name, too";
}

TEST(LFM3AudioPackConfigTest, PlansCallsFromTheLastStage) {
    const platform::TemporaryFolder folder;
    const platform::Path file = folder / "config.json";
    // Each function of the last stage adds a plan, which calls the functions of this name in all stages,
    // unless "calls" names others. But "again" calls the same ones as "d", and "no" has no valid role.
    const std::string text = R"({"hidden_size": 2048, "vocab_size": 9, "head_dim": 64, "cache_len": 4160,
        "fifo_len": 31, "sliding_window": 32, "other": null,
        "rope": {"full": {"theta": 1e6, "pairs": 16}, "sliding": {"theta": 10000.5, "pairs": 32}},
        "embedding": {"file": "e.bin", "shape": [9, 2048]},
        "stages": [{"package": "A.mlpackage", "functions": [{"name": "x", "q": 7, "role": "decode"}]},
                   {"package": "B.mlpackage", "functions": [
                       {"name": "d", "q": 1, "role": "decode"}, {"name": "p", "q": 16, "span": 64, "role": "prefill"},
                       {"name": "again", "q": 2, "role": "prefill", "calls": ["d", "d"]},
                       {"name": "mixed", "q": 8, "role": "prefill", "calls": ["d", "p"]},
                       {"name": "no", "q": 3, "role": "Decode"}]}],
        "prefill": {"buckets": [16, 8], "pad_first": true}, "head": {"package": "H.mlpackage"}})";
    platform::files::write(file, text);
    const LFM3AudioPackConfig config = LFM3AudioPackConfig::load(file);
    // A plan names a function of each stage, which together read `q` rows at once.
    using Plan = LFM3AudioPackConfig::CallPlan;
    EXPECT_THAT(config.callPlans(), ElementsAre(Plan{.q = 1, .span = 4160, .calls = {"d", "d"}},
                                                Plan{.q = 16, .span = 64, .calls = {"p", "p"}},
                                                Plan{.q = 8, .span = 4160, .calls = {"d", "p"}}));
    platform::Json json = platform::Json::parse(text);
    std::erase_if(*json.object(), [](const auto& member) { return member.first == "other"; });
    EXPECT_EQ(config.json(), json);

    const std::pair<const char*, platform::Json> wrong[] = {
        {"hidden_size", 1024},
        {"stages", platform::Json::Array{}},
        {"rope", platform::Json::object({{"full", *json.find("rope")->find("full")}})},
    };
    for (const auto& [key, value] : wrong) {
        platform::Json other = json;
        other.set(key, value);
        platform::files::write(file, other.write());
        EXPECT_THROW(LFM3AudioPackConfig::load(file), LFM3AudioError) << key;
    }
    EXPECT_THROW(LFM3AudioPackConfig::load(folder / "none.json"), LFM3AudioError);
}

} // namespace
