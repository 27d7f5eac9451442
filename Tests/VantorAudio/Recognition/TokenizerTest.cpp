#include "VantorAudio/Recognition/Tokenizer.h"
#include "Platform/Json/Json.h"
#include "Platform/System/Files.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace vantor;

TEST(Tokenizer, JoinsPieces) {
    const platform::TemporaryFolder folder;
    platform::files::write(
        folder / "vocab.json",
        R"({"0":"▁hello","+1":"▁world","002":"s","":"x","3.0":"x"," 4":"x","-5":"\n","6":"▁ "})");
    const Tokenizer tokenizer(folder / "vocab.json");
    EXPECT_EQ(tokenizer.vocabulary().size(), 5u);
    EXPECT_EQ(*tokenizer.piece(1), "▁world");
    EXPECT_EQ(tokenizer.piece(4), nullptr);
    struct Case {
        std::vector<int> ids;
        std::string text;
    };
    for (const Case& expected : std::vector<Case>{{{}, ""},
                                                  {{0, 1}, "hello world"},
                                                  {{0, 77, 2, 1}, "hellos world"},
                                                  {{6, 6}, ""},
                                                  {{-5, 0, 6, 1, -5}, "\n hello   world\n"}})
        EXPECT_EQ(tokenizer.decode(expected.ids), expected.text);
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
