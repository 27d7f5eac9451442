#include "Auralex/Models/WhisperTokenizerWrapper.h"

#include "Auralex/Models/Constants.h"
#include "Platform/Text/Utf8.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

using namespace auralex;
using testing::ElementsAre;

namespace {

/// Token i is pieces[i], which may be part of a character. Special texts have the ids in `special`.
class PiecewiseTokenizer : public tensyl::Tokenizer {
public:
    std::vector<std::string> pieces;
    std::map<std::string, int> special;

    std::optional<int> convertTokenToId(std::string_view token) const override {
        const auto found = special.find(std::string(token));
        return found == special.end() ? std::nullopt : std::optional(found->second);
    }
    std::optional<std::string> convertIdToToken(int) const override { return std::nullopt; }
    std::vector<std::string> tokenize(std::string_view) const override { return {}; }
    std::vector<int> encode(std::string_view, bool) const override { return {}; }
    std::string decode(const std::vector<int>& tokens, bool) const override {
        std::string bytes;
        for (const int token : tokens) {
            if (token < static_cast<int>(pieces.size())) bytes += pieces[token];
            for (const auto& [text, id] : special)
                if (id == token) bytes += text;
        }
        return platform::utf8::repaired(bytes);
    }
};

WhisperTokenizerWrapper wrapper(std::vector<std::string> pieces, std::map<std::string, int> special = {}) {
    auto tokenizer = std::make_shared<PiecewiseTokenizer>();
    tokenizer->pieces = std::move(pieces);
    tokenizer->special = std::move(special);
    return WhisperTokenizerWrapper(tokenizer);
}

using Ids = std::vector<int>;

} // namespace

TEST(WhisperTokenizerTest, ReadsSpecialTokensFromTheVocabulary) {
    const auto tokenizer =
        wrapper({}, {{" ", 5}, {"<|en|>", 90}, {"<|endoftext|>", 100}, {"<|pl|>", 103}, {"<|0.00|>", 120}});
    SpecialTokens expected;
    expected.endToken = expected.specialTokenBegin = 100;
    expected.englishToken = 90;
    expected.timeTokenBegin = 120;
    expected.whitespaceToken = 5;
    EXPECT_EQ(tokenizer.specialTokens(), expected);
    EXPECT_THAT(tokenizer.allLanguageTokens(), ElementsAre(103))
        << "without <|en|>, as ids below that of the end token belong to ordinary text";
}

TEST(WhisperTokenizerTest, KnowsAHundredLanguages) { EXPECT_EQ(Constants::languageCodes().size(), 100u); }

TEST(WhisperTokenizerTest, SplitsIntoWords) {
    struct {
        const char* what;
        std::vector<std::string> pieces;
        Ids ids;
        std::vector<std::string> words;
        std::vector<Ids> wordTokens;
    } const cases[] = {
        {"nothing", {}, {}, {}, {}},
        {"a single mark stands alone",
         {" Hel", "lo", ",", " you", "."},
         {0, 1, 2, 3, 4},
         {" Hello", ",", " you", "."},
         {{0, 1}, {2}, {3}, {4}}},
        {"a token with two marks doesn't", {" Oh", "?!", "\""}, {0, 1, 2}, {" Oh?!", "\""}, {{0, 1}, {2}}},
        {"special tokens stand alone",
         {" a", "b"},
         {1000, 0, 1, 1001},
         {"<|x|>", " ab", "<|y|>"},
         {{1000}, {0, 1}, {1001}}},
        {"a character in two tokens", {" mi\xC4", "\x99so"}, {0, 1}, {" mięso"}, {{0, 1}}},
        {"half a character", {" a", " b\xC4"}, {0, 1, 0}, {" a", " b�", " a"}, {{0}, {1}, {0}}},
        {"no blanks in Japanese",
         {"会", "議\xE3\x82", "\x92", "です"},
         {1000, 0, 1, 2, 3},
         {"<|x|>", "会", "議を", "です"},
         {{1000}, {0}, {1, 2}, {3}}},
        {"blanks in Korean", {"회", "의", " 시작"}, {0, 1, 2}, {"회의", " 시작"}, {{0, 1}, {2}}},
    };
    for (const auto& c : cases) {
        const auto split = wrapper(c.pieces, {{"<|endoftext|>", 999}, {"<|x|>", 1000}, {"<|y|>", 1001}})
                               .splitToWordTokens(c.ids);
        EXPECT_EQ(split.words, c.words) << c.what;
        EXPECT_EQ(split.wordTokens, c.wordTokens) << c.what;
    }
}
