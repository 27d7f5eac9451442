#include "VantorAudio/Recognition/Tokenizer.h"
#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vantor;

TEST(Tokenizer, JoinsPieces) {
    const platform::TemporaryFolder folder;
    // "", "3.0" and " 4" aren't valid ids, so their pieces ("x") are ignored.
    platform::files::write(
        folder / "vocab.json",
        R"({"0":"▁hello","+1":"▁world","002":"s","":"x","3.0":"x"," 4":"x","-5":"\n","6":"▁ "})");
    const Tokenizer tokenizer(folder / "vocab.json");
    EXPECT_EQ(tokenizer.vocabulary().size(), 8u - 3);
    EXPECT_EQ(*tokenizer.piece(1), "▁world");
    EXPECT_EQ(tokenizer.piece(4), nullptr);
    const auto decode = [&](const std::vector<int>& ids) { return tokenizer.decode(ids); };
    EXPECT_EQ(decode({}), "");
    EXPECT_EQ(decode({0, 1}), "hello world");
    EXPECT_EQ(decode({0, /*unknown:*/ 77, 2, 1}), "hellos world");
    EXPECT_EQ(decode({6, 6}), "") << "blanks at the ends are removed";
    EXPECT_EQ(decode({-5, 0, 6, 1, -5}), "\n hello   world\n") << "line breaks are not";
}

TEST(Tokenizer, RejectsOtherFiles) {
    const platform::TemporaryFolder folder;
    const auto file = folder / "vocab.json";
    EXPECT_THROW(Tokenizer{file}, platform::FileError);
    for (const char* content : {R"(["a"])", R"({"0":"a","1":2})", R"({"0":)", "7"}) {
        platform::files::write(file, content);
        EXPECT_THROW(Tokenizer{file}, platform::JsonError) << content;
    }
}
