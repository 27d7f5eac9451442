#include "LavenaCore/Json/JSONValue.h"

#include "Platform/Json/Json.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

using namespace lavena;

namespace {

TEST(JSONValueTests, WritesOneLineWithSortedKeys) {
    const std::pair<JSONValue, std::string> cases[] = {
        {JSONValue::parse(R"( {"b":1,"a":[true,null,2.5,-0.0,"a/b"]} )"),
         R"({"a":[true,null,2.5,0,"a/b"],"b":1})"},
        {JSONValue::object({{"a", 1}, {"a", 2}}), R"({"a":2})"},
        {JSONValue::array({16000, 999999999999999, 1e15, -2.5, 0.1f}),
         "[16000,999999999999999,1e+15,-2.5,0.10000000149011612]"},
        {"ż\"\\\n\x01", R"("ż\"\\\n\u0001")"},
        // JSON has no NaN, so the whole document becomes null.
        {JSONValue::object({{"deep", JSONValue::array({1, std::nan("")})}}), "null"},
        {JSONValue::Array(), "[]"},
        {JSONValue::Object(), "{}"},
    };
    for (const auto& [value, text] : cases) EXPECT_EQ(value.serializedString(), text);
}

TEST(JSONValueTests, DoesNotConvertBetweenTypes) {
    const JSONValue values =
        JSONValue::parse(R"({"true":true,"one":1,"text":"2","big":1e300,"fraction":-2.9})");
    EXPECT_EQ(values.find("true")->boolValue(), true);
    EXPECT_EQ(values.find("true")->doubleValue(), std::nullopt);
    EXPECT_EQ(values.find("one")->boolValue(), std::nullopt);
    EXPECT_EQ(values.find("text")->intValue(), std::nullopt);
    EXPECT_EQ(values.find("big")->intValue(), std::nullopt);
    EXPECT_EQ(values.find("fraction")->intValue(), -2) << "truncated, as all numbers have the same type";
    EXPECT_EQ(JSONValue(std::numeric_limits<double>::infinity()).intValue(), std::nullopt);
    EXPECT_EQ(values.find("none"), nullptr);
    EXPECT_EQ(values.find("text")->find("x"), nullptr);
    EXPECT_EQ(JSONValue(1), JSONValue(1.0));
    EXPECT_NE(JSONValue(1), JSONValue(true));
}

TEST(JSONValueTests, RejectsInvalidJson) {
    for (const char* text : {"", "{", "hello", "1 2", "\"\xff\""})
        EXPECT_THROW(JSONValue::parse(text), platform::JsonError);
    // A repeated key is valid, and its last value counts.
    EXPECT_EQ(JSONValue::parse(R"({"a":1,"a":2})").find("a")->intValue(), 2);
}

} // namespace
