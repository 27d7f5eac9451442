#include "Platform/Json/Json.h"

#include "Tests/Support/PolishLocale.h"

#include <gmock/gmock.h>

#include <cmath>
#include <limits>

using namespace std::string_literals;
using platform::Json;
using platform::JsonError;
using platform::JsonRecord;

namespace {

std::string nested(int levels) { return std::string(levels, '[') + std::string(levels, ']'); }

/// Returns the kind and the path of the action's error, to compare with expected().
template<class Action>
std::string failure(Action action) {
    try {
        action();
    } catch (const JsonError& error) {
        return std::to_string(static_cast<int>(error.kind)) + " " + error.path;
    }
    return "";
}

std::string expected(JsonError::Case kind, const std::string& path) {
    return std::to_string(static_cast<int>(kind)) + " " + path;
}

TEST(JsonTests, AcceptsRepeatedKeysOnlyOnRequest) {
    const std::string text = R"([{"a":1,"a":2}])";
    EXPECT_THROW(Json::parse(text), JsonError);
    EXPECT_EQ(*(*Json::parse(text, Json::RepeatedKeys::allowed).array())[0].find("a")->integer(), 1);
}

TEST(JsonTests, DistinguishesTypes) {
    const Json json =
        Json::parse(" {\"a\" : [true, null, 12, -0.5, 12.0, 1e3], \"b\":{}, \"c\":9223372036854775808}\n");
    const Json::Array& values = *json.find("a")->array();
    EXPECT_TRUE(*values[0].boolean());
    EXPECT_FALSE(values[0].number());
    EXPECT_TRUE(values[1].isNull());
    EXPECT_EQ(*values[2].integer(), 12);
    EXPECT_EQ(*values[3].fraction(), -0.5);
    EXPECT_FALSE(values[3].wholeNumber());
    EXPECT_FALSE(values[4].integer()); // written as 12.0, so it is stored as a fraction
    EXPECT_EQ(values[4].wholeNumber(), 12);
    EXPECT_EQ(values[5].wholeNumber(), 1000);
    EXPECT_EQ(json.find("c")->number(), 0x1p63);
    EXPECT_FALSE(json.find("c")->wholeNumber());
    EXPECT_EQ(json.find("d"), nullptr);
    EXPECT_EQ(Json::parse("1e-999").number(), 0.0);
}

TEST(JsonTests, ParsesStrings) {
    EXPECT_EQ(*Json::parse(R"("\"\\\/\b\f\n\r\t\u0105\ud83d\ude00 ą\u0000")").string(),
              "\"\\/\b\f\n\r\tą😀 ą\0"s);
    EXPECT_EQ(*Json::parse("\uFEFF\"\uFEFFa\"").string(), "\uFEFFa"); // the first byte order mark is no text
}

TEST(JsonTests, RejectsInvalidJson) {
    const std::vector<std::string> structures{
        "",           " ",     "{",     "[1",  "[1,]", "[,]",     R"({"a":1,})", R"({"a"})",
        R"({"a" 1})", "{a:1}", "{1:1}", "1 2", "[1]]", "// a\n1", "1\0"s,        "\0"s};
    const std::vector<std::string> numbers{"01",  "-",    "-01", "+1",  ".5",       "1.",   "1e",
                                           "1e+", "1.e2", "0x1", "NaN", "Infinity", "-inf", "1e999"};
    const std::vector<std::string> words{"tru", "True", "nulll"};
    const std::vector<std::string> strings{R"("a)",       R"("\)",       R"("\x")",     R"("\u12")",
                                           R"("\u+123")", R"("\u12g4")", R"("\ud83d")", R"("\ud83d\u0041")",
                                           R"("\ude00")", "\"a\nb\"",    "'a'",         "\"\xFF\"",
                                           "\"\xC0\xAF\""};
    for (const auto& texts : {structures, numbers, words, strings})
        for (const std::string& text : texts) EXPECT_THROW(Json::parse(text), JsonError) << text;
    EXPECT_THROW(Json::parse(R"({"a":1,"b":2,"\u0061":3})"), JsonError); // "\u0061" is "a" again
    EXPECT_THROW(Json::parse(nested(513)), JsonError);
    EXPECT_NO_THROW(Json::parse(nested(512)));

    Json::Object many;
    for (int i = 0; i < 1000; ++i) many.emplace_back("key" + std::to_string(i), i);
    EXPECT_EQ(Json::parse(Json(many).write()), Json(many));
    many.emplace_back("key500", 1);
    EXPECT_THROW(Json::parse(Json(many).write()), JsonError);
}

TEST(JsonTests, WritesValidJson) {
    const Json json = Json::object({{"b", Json::array({1, 2.5, 3.0, 0.1f, 1e15, 1e-7, true, nullptr})},
                                    {"a/", "\"\\/\n\x01\x1F ą\x7F"},
                                    {"c", Json::object({{"x", Json::Array()}, {"y", Json::Object()}})}});
    EXPECT_EQ(json.write(),
              "{\"b\":[1,2.5,3,0.1,1e+15,1e-07,true,null],\"a/\":\"\\\"\\\\/\\n\\u0001\\u001f ą\x7F\","
              "\"c\":{\"x\":[],\"y\":{}}}");
    EXPECT_EQ(Json::parse(json.write()).write(), json.write());
    EXPECT_EQ(Json::object({{"b", "a/b"}, {"a", Json::array({1, 2})}})
                  .write({.pretty = true, .sortedKeys = true, .escapeSlashes = true}),
              "{\n  \"a\" : [\n    1,\n    2\n  ],\n  \"b\" : \"a\\/b\"\n}");
    EXPECT_EQ(Json("a\xFF").write(), "\"a\uFFFD\"");
    EXPECT_EQ(Json(std::vector<std::string>{"a", "b"}).write(), "[\"a\",\"b\"]");
    EXPECT_EQ(Json(std::numeric_limits<std::uint64_t>::max()).number(), 0x1p64);
    for (double value : {std::nan(""), std::numeric_limits<double>::infinity()})
        EXPECT_EQ(failure([&] { Json::array({value}).write(); }), expected(JsonError::Case::notFinite, ""));
    EXPECT_THROW(Json(std::nanf("")).write(), JsonError);
}

TEST(JsonTests, FractionsHaveAPointInEveryLocale) {
    test::PolishLocale locale;
    EXPECT_EQ(Json::parse("[0.5,1234567]").write(), "[0.5,1234567]");
}

TEST(JsonTests, ObjectsAreEqualInAnyOrder) {
    EXPECT_EQ(Json::parse(R"({"a":1,"b":[{"c":2,"d":3}]})"), Json::parse(R"({"b":[{"d":3,"c":2}],"a":1})"));
    EXPECT_NE(Json::parse(R"({"a":1})"), Json::parse(R"({"b":1})"));
    EXPECT_NE(Json::parse("[1,2]"), Json::parse("[2,1]"));
    Json json;
    json.set("a", 1);
    json.set("b", 2);
    json.set("a", "x");
    EXPECT_EQ(json.write(), R"({"a":"x","b":2})");
}

TEST(JsonRecordTests, DistinguishesFailures) {
    const Json json = Json::parse(R"({
        "whole": 480, "point zero": 480.0, "fraction": 480.5, "big": 3e9, "huge": 1e300,
        "text": "480", "boolean": true, "null": null, "list": [1, "a"], "floats": [1, 0.5],
        "models": [{"name": "a"}, {"name": null}]
    })");
    const JsonRecord record(json);
    EXPECT_EQ(record.required<int>("whole"), 480);
    EXPECT_EQ(record.required<int>("point zero"), 480);
    EXPECT_EQ(record.required<double>("whole"), 480.0);
    EXPECT_EQ(record.required<std::int64_t>("big"), 3'000'000'000);
    EXPECT_EQ(record.valueOr("null", 7), 7);
    EXPECT_EQ(record.valueOr("none", std::string("x")), "x");
    EXPECT_EQ(record.valueOr("boolean", false), true);
    EXPECT_EQ(record.required<std::vector<float>>("floats"), (std::vector<float>{1, 0.5f}));
    EXPECT_EQ(record.records("models")[0].required<std::string>("name"), "a");

    using Case = JsonError::Case;
    EXPECT_EQ(failure([&] { record.required<int>("none"); }), expected(Case::missingKey, "none"));
    EXPECT_EQ(failure([&] { record.required<int>("null"); }), expected(Case::nullValue, "null"));
    EXPECT_EQ(failure([&] { record.required<int>("fraction"); }), expected(Case::wrongType, "fraction"));
    EXPECT_EQ(failure([&] { record.required<int>("big"); }), expected(Case::wrongType, "big"));
    EXPECT_EQ(failure([&] { record.required<float>("huge"); }), expected(Case::wrongType, "huge"));
    EXPECT_EQ(failure([&] { record.valueOr("text", 1); }), expected(Case::wrongType, "text"));
    EXPECT_EQ(failure([&] { record.valueOr("boolean", 1.0); }), expected(Case::wrongType, "boolean"));
    EXPECT_EQ(failure([&] { record.valueOr("whole", true); }), expected(Case::wrongType, "whole"));
    EXPECT_EQ(failure([&] { record.required<std::vector<int>>("list"); }),
              expected(Case::wrongType, "list[1]"));
    EXPECT_EQ(failure([&] { record.records("models")[1].required<std::string>("name"); }),
              expected(Case::nullValue, "models[1].name"));
    EXPECT_EQ(failure([&] { record.record("whole"); }), expected(Case::wrongType, "whole"));
    EXPECT_EQ(failure([&] { JsonRecord{*json.find("whole")}; }), expected(Case::wrongType, ""));
}

} // namespace
