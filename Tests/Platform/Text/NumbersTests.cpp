#include "Platform/Text/Numbers.h"

#include "Tests/Support/PolishLocale.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <limits>
#include <random>

using namespace platform;

namespace {

TEST(NumbersTests, FormatsIndependentlyOfTheLocale) {
    test::PolishLocale locale;
    struct Row {
        double value;
        const char *text, *keepsPointZero;
    };
    const double infinity = std::numeric_limits<double>::infinity();
    for (const Row& row :
         {Row{0.1, "0.1", "0.1"}, Row{480, "480", "480.0"}, Row{-0.0, "-0", "-0.0"},
          Row{100000, "100000", "100000.0"}, Row{999999999999999, "999999999999999", "999999999999999.0"},
          Row{1e15, "1e+15", "1e+15"}, Row{1.5e20, "1.5e+20", "1.5e+20"}, Row{0.0001, "0.0001", "0.0001"},
          Row{0.00001, "1e-05", "1e-05"}, Row{infinity, "inf", "inf"}, Row{-infinity, "-inf", "-inf"},
          Row{std::copysign(std::nan(""), -1), "nan", "nan"}}) {
        EXPECT_EQ(numbers::toText(row.value), row.text);
        EXPECT_EQ(numbers::toText(row.value, /*keepsPointZero=*/true), row.keepsPointZero);
    }
    EXPECT_EQ(numbers::toText(0.1f), "0.1");
    EXPECT_EQ(numbers::toText(0x1p24f, /*keepsPointZero=*/true), "16777216.0");
    EXPECT_EQ(numbers::toText(0x1p24f + 2, /*keepsPointZero=*/true),
              "1.6777218e+07"); // floats above 2^24 have an exponent

    struct FixedRow {
        double value;
        int decimals;
        const char* text;
    };
    for (const FixedRow& row :
         {FixedRow{0.125, 2, "0.12"}, FixedRow{0.375, 2, "0.38"}, FixedRow{2.675, 2, "2.67"},
          FixedRow{1234567.891, 1, "1234567.9"}, FixedRow{2.5, 0, "2"}, FixedRow{-0.001, 2, "-0.00"},
          FixedRow{3, 3, "3.000"}, FixedRow{-std::nan(""), 2, "nan"}})
        EXPECT_EQ(numbers::fixed(row.value, row.decimals), row.text);
    // A sign, 309 digits, the point and 20 decimals.
    EXPECT_EQ(numbers::fixed(-std::numeric_limits<double>::max(), 20).size(), 1u + 309 + 1 + 20);
}

TEST(NumbersTests, ParsesStrictlyAndIndependentlyOfTheLocale) {
    test::PolishLocale locale;
    for (const char* text : {"", " 1", "1 ", "+1", "1.0", "1e3", "0x10", "--1", "9223372036854775808", "1,5"})
        EXPECT_FALSE(numbers::parseInteger(text)) << text;
    for (const char* text : {"+-1", "+", "++1"})
        EXPECT_FALSE(numbers::parseInteger(text, /*allowPlus=*/true)) << text;
    EXPECT_EQ(numbers::parseInteger("-9223372036854775808"), std::numeric_limits<std::int64_t>::min());
    EXPECT_EQ(numbers::parseInteger("+007", /*allowPlus=*/true), 7);

    for (const char* text : {"", "1,5", " 1.5", "1.5 ", "+1.5", "inf", "nan", "infinity", "0x1p3", "1e", "e1",
                             ".", "1.5.2", "1e999"})
        EXPECT_FALSE(numbers::parseDecimal(text)) << text;
    EXPECT_EQ(numbers::parseDecimal("+1.5", /*allowPlus=*/true), 1.5);
    EXPECT_EQ(numbers::parseDecimal("-1.25e-2"), -0.0125);
    EXPECT_EQ(numbers::parseDecimal("1e-999"), 0.0);

    std::mt19937_64 random(1);
    for (int i = 0; i < 20000; ++i) {
        const auto value = std::bit_cast<double>(random());
        if (std::isfinite(value)) {
            ASSERT_EQ(numbers::parseDecimal(numbers::toText(value)), value);
        }
        const auto small = std::bit_cast<float>(static_cast<std::uint32_t>(random()));
        if (std::isfinite(small)) {
            ASSERT_EQ(static_cast<float>(*numbers::parseDecimal(numbers::toText(small))), small);
        }
    }
}

TEST(NumbersTests, TurnsFractionsIntoWholeNumbersSafely) {
    EXPECT_EQ(numbers::truncated(-2.9), -2);
    EXPECT_EQ(numbers::truncated(-0x1p63), std::numeric_limits<std::int64_t>::min());
    for (double value :
         {0x1p63, -0x1.0000000000001p63, std::nan(""), std::numeric_limits<double>::infinity()})
        EXPECT_FALSE(numbers::truncated(value));
    EXPECT_EQ(numbers::equalInteger(480.0), 480);
    EXPECT_FALSE(numbers::equalInteger(480.5));
}

} // namespace
