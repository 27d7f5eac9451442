#include "TensylCore/Tokenizers/AddedTokenSplitter.h"

#include "Platform/Text/Characters.h"
#include "Platform/Text/Regex.h"
#include "TensylCore/Tokenizers/StringSplitting.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <random>

using namespace tensyl;
using testing::ElementsAre;

TEST(AddedTokenSplitter, PrefersTheLongerToken) {
    // White space before (lstrip) and after (rstrip) the last of these tokens is removed.
    const AddedTokenSplitter splitter(
        {{"<|a|>"}, {"<|a|>b"}, {.content = "<m>", .lstrip = true, .rstrip = true}});
    EXPECT_THAT(splitter.split("x<|a|>by"), ElementsAre("x", "<|a|>b", "y"));
    EXPECT_THAT(splitter.split("x \u00A0<m>\n y <|a|>"), ElementsAre("x", "<m>", "y ", "<|a|>"));
    EXPECT_THAT(splitter.split(""), ElementsAre());
}

/// The slow reference implementation: a single expression with one group per token.
static std::vector<std::string_view> splitByExpression(std::vector<AddedTokenSplitter::Token> tokens,
                                                       std::string_view text) {
    std::stable_sort(tokens.begin(), tokens.end(), [](const auto& a, const auto& b) {
        return platform::text::characterCount(a.content) > platform::text::characterCount(b.content);
    });
    std::string pattern;
    for (const auto& [content, lstrip, rstrip] : tokens)
        pattern += std::string(pattern.empty() ? "" : "|") + (lstrip ? "\\s*" : "") + "(\\Q" + content +
                   "\\E)" + (rstrip ? "\\s*" : "");
    return split(text, platform::Regex(pattern));
}

TEST(AddedTokenSplitter, SplitsLikeTheRegularExpression) {
    std::mt19937 random(7);
    const std::vector<std::string> alphabet = {"a", "b", "<", " ", "\n", "é", "\u3000", "e\u0301", "."};
    const auto text = [&](std::size_t maxLength) {
        std::string result;
        for (std::size_t length = 1 + random() % maxLength; length > 0; --length)
            result += alphabet[random() % alphabet.size()];
        return result;
    };
    for (int round = 0; round < 3000; ++round) {
        std::vector<AddedTokenSplitter::Token> tokens;
        for (std::size_t count = 1 + random() % 5; count > 0; --count)
            tokens.push_back({.content = text(3), .lstrip = random() % 3 == 0, .rstrip = random() % 3 == 0});
        const std::string sentence = text(30);
        ASSERT_EQ(AddedTokenSplitter(tokens).split(sentence), splitByExpression(tokens, sentence))
            << sentence;
    }
}
