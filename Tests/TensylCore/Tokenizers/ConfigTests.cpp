#include "Tests/TensylCore/Tokenizers/ParsedConfig.h"

#include <gmock/gmock.h>

#include <map>

using namespace tensyl;
using testing::ElementsAre;

TEST(Config, ReadsNumbersAndBooleansOfAFileAsIntegers) {
    const Config config = parsed(R"({"whole": 2.0, "power": 1e3, "half": 0.5, "yes": true, "no": false})");
    EXPECT_EQ(config["whole"].integer(), 2);
    EXPECT_EQ(config["power"].integer(), 1000);
    EXPECT_EQ(config["half"].integer(), std::nullopt);
    EXPECT_EQ(config["half"].floating(), 0.5f);
    EXPECT_EQ(config["yes"].integer(), 1);
    EXPECT_EQ(config["no"].boolean(), false);
}

TEST(Config, FindsTheExactNameBeforeTheSnakeCaseForm) {
    const Config config = parsed(R"({"bos_token": "snake", "bosToken": "camel", "eos_token": "end"})");
    EXPECT_EQ(config["bosToken"].string(), "camel");
    EXPECT_EQ(config["eosToken"].string(), "end");
    EXPECT_TRUE(config["padToken"].isNull());
    EXPECT_TRUE(config["eosToken"]["content"].isNull());
    EXPECT_TRUE(config.member("padToken")->isNull());
    EXPECT_EQ(config["eosToken"].member("content"), std::nullopt) << "a text has no members";
}

TEST(Config, ConvertsNamesToSnakeCase) {
    const std::pair<const char*, const char*> cases[] = {
        {"cleanUpTokenizationSpaces", "clean_up_tokenization_spaces"},
        {"addBOSToken", "add_bostoken"}, // several capitals in a row begin only one word
        {"strRep", "str_rep"},
        {"Type", "type"},
        {"endeÉtat", "ende_état"}};
    for (const auto& [name, snake] : cases) EXPECT_EQ(Config::uncamelCase(name).string(), snake);
}

TEST(Config, ConvertsValues) {
    EXPECT_EQ(Config("T").boolean(), true);
    EXPECT_EQ(Config("FALSE").boolean(), false);
    EXPECT_EQ(Config("yes").boolean(), std::nullopt);
    EXPECT_EQ(Config(2).boolean(), false) << "of all integers, only 1 is true";
    EXPECT_EQ(Config(1.0f).boolean(), std::nullopt);
    EXPECT_EQ(Config(3).floating(), 3.0f);
    EXPECT_EQ(parsed(R"(["</s>", 2])").token(), (Config::Token{2, "</s>"}));
    for (const char* json : {R"([2, "</s>"])", R"(["</s>", -2])", R"(["</s>", 2, 3])"})
        EXPECT_EQ(parsed(json).token(), std::nullopt) << json;
    const auto textsInArray = parsed(R"(["a", 1, "b"])").get();
    EXPECT_THAT(*textsInArray, ElementsAre("a", "b"));
    EXPECT_EQ(Config("a").get(), std::nullopt) << "a text isn't an array of texts";
}

// An integer may equal a float, and a Boolean equals an integer or text that can be converted to it.
TEST(Config, EqualityIsLooseAcrossKinds) {
    const std::pair<Config, Config> equal[] = {{1, 1.0f},
                                               {true, 1},
                                               {true, "T"},
                                               {false, 7}, // only 1 is true
                                               {parsed(R"({"a": [1, 2.5]})"), parsed(R"({"a": [1.0, 2.5]})")},
                                               {Config(), Config()}};
    for (const auto& [a, b] : equal) {
        EXPECT_EQ(a, b);
        EXPECT_EQ(b, a);
    }
    const std::pair<Config, Config> different[] = {{"t", 1},          {true, 1.0f},     {"1", 1},
                                                   {Config(), false}, {"é", "e\u0301"}, {true, "yes"}};
    for (const auto& [a, b] : different) EXPECT_FALSE(a == b || b == a) << a.description() << b.description();
}

TEST(Config, EncodesAndDescribesAllKinds) {
    const Config config =
        Config::array({"x", 2, 3.0f, true, Config(), Config::Token{7, "t"}, Config::array({}),
                       Config::dictionary({{"k", 1}}), Config::Dictionary()});
    // An array is described as [[a, b]], and a dictionary as {[key: value]}, or as {[:]} if it is empty.
    EXPECT_EQ(config.description(), R"([["x", 2, 3.0, true, null, (7, t), [[]], {[k: 1]}, {[:]}]])");
    EXPECT_EQ(Config::decode(config.encode()).description(),
              R"([["x", 2, 3, true, null, (7, t), [[]], {[k: 1]}, {[:]}]])")
        << "only 3.0 becomes an integer";
}

// "é" may be encoded as one character, or as "e" and an accent.
TEST(BinaryDistinctString, DistinguishesEncodingsAndCountsCharacters) {
    const BinaryDistinctString composed("é"), decomposed("e\u0301"), flag("🇵🇱");
    EXPECT_NE(composed, decomposed);
    EXPECT_EQ(composed.count(), 1u);
    EXPECT_EQ(decomposed.count(), 1u);
    EXPECT_EQ(flag.count(), 1u);
    EXPECT_EQ(flag.characters().front().bytes.size(), 4u) << "16-bit units, despite the name";
    EXPECT_LT(BinaryDistinctString("😀"), BinaryDistinctString("\uFFFD")) << "0xD83D 0xDE00 in UTF-16";
    EXPECT_LT(BinaryDistinctString("a"), BinaryDistinctString("ab"));
    EXPECT_EQ(BinaryDistinctString("ae\u0301b").slice(1, 2), decomposed);
    EXPECT_EQ(BinaryDistinctString("ae\u0301").replacingOccurrences("é", "x"), "ax")
        << "unlike a comparison, this treats both encodings as the same";
    EXPECT_THROW(flag.index(/*position=*/0, /*distance=*/2), std::out_of_range);
    EXPECT_EQ(BinaryDistinctString::index(/*position=*/2, /*distance=*/5, /*limit=*/4), std::nullopt);
    EXPECT_EQ(BinaryDistinctCharacter("中").description(),
              R"(BinaryDistinctCharacter('中', bytes: ["0x4E2D"]))");

    std::map<BinaryDistinctString, int> counts = {{"é", 1}};
    merge(counts, std::map<std::string, int>{{"é", 2}, {"e\u0301", 4}}, std::plus<>());
    EXPECT_THAT(counts, ElementsAre(std::pair("e\u0301", 4), std::pair("é", 3)));
}
