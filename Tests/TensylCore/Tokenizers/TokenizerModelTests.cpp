#include "TensylCore/Tokenizers/BPETokenizer.h"
#include "TensylCore/Tokenizers/BertTokenizer.h"
#include "TensylCore/Tokenizers/TokenLattice.h"
#include "TensylCore/Tokenizers/UnigramTokenizer.h"
#include "Tests/TensylCore/Tokenizers/ParsedConfig.h"

#include <gmock/gmock.h>

using namespace tensyl;
using testing::ElementsAre;

namespace {

template<class Model>
TokenizerError::Case failure(const char* data) {
    try {
        Model(Config(), parsed(data), {});
    } catch (const TokenizerError& error) {
        return error.kind;
    }
    return TokenizerError::Case::tooLong; // which no model reports
}

/// Returns a model whose vocabulary has "?" for unknown tokens, and an invalid id for "x". The added token
/// "ab" replaces that of the vocabulary.
BPETokenizer smallModel() {
    return BPETokenizer(
        parsed(R"({"unk_token": {"content": "?"}, "eos_token": "b"})"),
        parsed(R"({"model": {"merges": ["a b"], "vocab": {"ab": 1, "?": 2, "b": 3, "x": 0.5}}})"),
        /*addedTokens=*/{{"ab", 9}});
}

} // namespace

TEST(BPETokenizer, MergesTheLowestRankFirst) {
    const struct {
        const char *merges, *token;
        const char* expected; ///< the pieces that remain, with spaces between them
    } cases[] = {
        {R"(["b c", "a b"])", "abc", "a bc"},
        {R"(["a b", "ab c"])", "abcabc", "abc abc"},
        {R"([["a", "a"], "aa a"])", "aaaaa", "aa aaa"},
        // All pairs "a b" merge at once. After that, no "ab" is followed by "a" any more.
        {R"(["ab a", "a b"])", "abab", "ab ab"},
        {R"(["é x"])", "e\u0301x", "e\u0301x"}, // merges, although this "é" consists of "e" and an accent
        {R"(["a  b"])", "ab", "a b"},           // a merge with two spaces has no effect
        {R"([])", "a", "a"},
        {R"([])", "", ""},
    };
    for (const auto& [merges, token, expected] : cases) {
        const Config data = Config::dictionary(
            {{"model", Config::dictionary({{"merges", parsed(merges)}, {"vocab", Config::Dictionary()}})}});
        EXPECT_EQ(BPETokenizer(Config(), data, {}).bpe(token), expected) << merges;
    }
}

TEST(BPETokenizer, EncodesTextOutsideTheVocabularyAsBytes) {
    const BPETokenizer model = smallModel();
    EXPECT_THAT(model.tokenize("ab é?\n"), ElementsAre("ab", "<0xC3>", "<0xA9>", "<0x3F>", "<0x0A>"))
        << "the space is dropped, and the token ? stands for unknown tokens, not for a question mark";
    EXPECT_THAT(model.tokenize("b \u0301b"), ElementsAre("b", "<0x20>", "<0xCC>", "<0x81>", "b"))
        << "a space with an accent, U+0301, counts as a character";
}

TEST(BPETokenizer, FindsTokensAndTheirIds) {
    const BPETokenizer model = smallModel();
    EXPECT_EQ(model.convertTokenToId("ab"), 9) << "an added token replaces that of the vocabulary";
    EXPECT_EQ(model.convertIdToToken(9), "ab");
    EXPECT_EQ(model.convertIdToToken(1), std::nullopt);
    EXPECT_EQ(model.convertTokenToId("x"), 2) << "0.5 is no id, so the token is unknown";
    EXPECT_EQ(model.eosTokenId(), 3);
    EXPECT_EQ(model.bosTokenId(), std::nullopt);
}

TEST(BertTokenizer, CutsWordsIntoTheLongestPieces) {
    const char* data =
        R"({"model": {"vocab": {"[UNK]": 0, "un": 1, "##aff": 2, "##able": 3, "hello": 4, ",": 5,
        "##a": 6, "中": 7, "文": 8, "a": 9, "$": 10}}, "added_tokens": [{"id": 20, "content": "[MASK]"}]})";
    const BertTokenizer model(Config(), parsed(data), /*addedTokens=*/{{"[MASK]", 21}});
    EXPECT_THAT(model.tokenize("Héllo, unaffable"), ElementsAre("hello", ",", "un", "##aff", "##able"));
    EXPECT_THAT(model.tokenize("unaffx a$a"), ElementsAre("[UNK]", "a", "$", "a"));
    EXPECT_THAT(model.tokenize("中文 [MASK] [mask]"),
                ElementsAre("中", "文", "[MASK]", "[UNK]", "[UNK]", "[UNK]"))
        << "without capitals, it is a word between brackets";
    EXPECT_THAT(model.tokenize("a\na"), ElementsAre("[UNK]")) << "only spaces and tabs separate words";
    EXPECT_EQ(model.tokenize(std::string(100, 'a')).size(), 100u);
    EXPECT_THAT(model.tokenize(std::string(101, 'a')), ElementsAre("[UNK]")) << "too long for a word";
    EXPECT_EQ(model.convertTokenToId("[MASK]"), 21) << "an added token replaces that of the file";
    EXPECT_EQ(model.convertTokenToId("missing"), 0);

    const BertTokenizer plain(parsed(R"({"handle_chinese_chars": false, "do_lower_case": false})"),
                              parsed(data), {});
    EXPECT_THAT(plain.tokenize("中文 hello Hello"), ElementsAre("[UNK]", "hello", "[UNK]"));
}

TEST(UnigramTokenizer, TakesThePathWithTheHighestScore) {
    // The score of a path is the sum of its pieces' scores.
    const auto tokenize = [](const std::string& vocabulary, std::string_view text) {
        return UnigramTokenizer(
                   Config(),
                   parsed(R"({"model": {"unk_id": 0, "vocab": [["<unk>", 0], )" + vocabulary + "]}}"), {})
            .tokenize(text);
    };
    EXPECT_THAT(tokenize(R"(["a", -1], ["b", -1], ["ab", -1.5])", "ab"), ElementsAre("ab"));
    EXPECT_THAT(tokenize(R"(["a", -1], ["b", -1], ["ab", -2])", "ab"), ElementsAre("ab"));
    EXPECT_THAT(tokenize(R"(["a", -1], ["b", -1], ["ab", -2.5])", "ab"), ElementsAre("a", "b"));
    EXPECT_THAT(tokenize(R"(["ab", -0.5], ["bc", -1])", "abcé"), ElementsAre("ab", "c", "é"));
    EXPECT_THAT(tokenize(R"(["a", -1])", ""), ElementsAre());
}

TEST(UnigramTokenizer, FindsSpecialTokensAndTheirIds) {
    const Config data =
        parsed(R"({"model": {"unk_id": 1, "vocab": [[" ", -1], ["<unk>", -12], ["a", 3], ["a", -2]]}})");
    const UnigramTokenizer model(parsed(R"({"eos_token": "a"})"), data, /*addedTokens=*/{{"added", 7}});
    EXPECT_EQ(model.bosToken(), " ") << "always the space";
    EXPECT_EQ(model.bosTokenId(), 0);
    EXPECT_EQ(model.eosTokenId(), 2) << "the first of two";
    EXPECT_EQ(model.unknownToken(), "<unk>");
    EXPECT_EQ(model.convertTokenToId("added"), 1) << "unknown, as this model ignores added tokens";
    EXPECT_EQ(model.convertIdToToken(4), std::nullopt);
}

TEST(TokenLatticeNode, DescribesItself) {
    EXPECT_EQ((TokenLatticeNode{.tokenId = 5, .startOffset = 2, .length = 1, .score = -3.5f}.description()),
              "TokenLatticeNode(tokenId: 5, startOffset: 2, length: 1, score: -3.5, prev: false, "
              "backtraceScore: 0.0)");
}

TEST(TokenizerModels, RejectFilesWithoutAVocabulary) {
    using enum TokenizerError::Case;
    EXPECT_EQ(failure<BPETokenizer>(R"({"model": {}})"), unusableConfig);
    EXPECT_EQ(failure<BPETokenizer>(R"({"model": {"merges": []}})"), missingVocab);
    EXPECT_EQ(failure<BertTokenizer>(R"({"model": {"vocab": []}})"), missingVocab);
    EXPECT_EQ(failure<UnigramTokenizer>(R"({"model": {"vocab": {}}})"), missingVocab);
    // Each entry needs a text and a score, and "unk_id" must be the position of one.
    for (const char* data :
         {R"({"model": {"unk_id": 0, "vocab": [["a"]]}})", R"({"model": {"vocab": [["a", 1]]}})",
          R"({"model": {"unk_id": 1, "vocab": [["a", 1]]}})", R"({"model": {"unk_id": 0, "vocab": [[]]}})"})
        EXPECT_EQ(failure<UnigramTokenizer>(data), malformedVocab) << data;
}
