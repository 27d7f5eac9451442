#include "Platform/Models/Kernels/IntegerSums.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

// The sums equal those of plain loops, whatever the width of the registers.

namespace platform::network {
namespace {

// Half as wide as this processor's vectors: what older processors do, apart from the instructions' encoding.
#define VECTOR_BYTES 32
#define VECTORS_AT_ONCE 2
#define ENCODING ""
#pragma GCC push_options
#pragma GCC target("avx512f,avx512bw,avx512vl,avx512vnni")
#define HAS_SUMS_OF_PRODUCTS 1
namespace half {
#include "Platform/Models/Kernels/IntegerSumsBody.h"
}
#undef HAS_SUMS_OF_PRODUCTS
#pragma GCC pop_options
#pragma GCC push_options
#pragma GCC target("avx2")
#define HAS_SUMS_OF_PRODUCTS 0
namespace older {
#include "Platform/Models/Kernels/IntegerSumsBody.h"
}
#pragma GCC pop_options

std::vector<const IntegerFunctions*> units() {
    std::vector<const IntegerFunctions*> units;
    if (integerFunctions()) units.push_back(integerFunctions());
    if (__builtin_cpu_supports("avx512vnni") && __builtin_cpu_supports("avx512vl"))
        units.push_back(&half::functions);
    if (__builtin_cpu_supports("avx2")) units.push_back(&older::functions);
    return units;
}

template<typename T>
std::vector<T> numbers(std::size_t count, int lowest, int highest) {
    std::mt19937 random(7);
    std::vector<T> all(count);
    for (T& one : all) one = static_cast<T>(std::uniform_int_distribution(lowest, highest)(random));
    return all;
}

template<typename Number, typename Tile, typename Row, typename Column>
void expectTile(const Tile& tile, const std::vector<Row>& rows, const std::vector<Column>& columns) {
    constexpr std::int64_t tileRows = IntegerFunctions::tileRows, tileColumns = IntegerFunctions::tileColumns,
                           inFour = 4 / sizeof(Row);
    const std::int64_t depth = static_cast<std::int64_t>(rows.size()) / tileRows;
    const std::int32_t* starts[tileRows];
    for (std::int64_t row = 0; row < tileRows; ++row)
        starts[row] = reinterpret_cast<const std::int32_t*>(rows.data() + row * depth);
    std::vector<Number> sums(tileRows * tileColumns, 0), expected(sums);
    tile(starts, reinterpret_cast<const std::int32_t*>(columns.data()), depth / inFour, sums.data());
    for (std::int64_t row = 0; row < tileRows; ++row)
        for (std::int64_t column = 0; column < tileColumns; ++column)
            for (std::int64_t i = 0; i < depth; ++i)
                expected[static_cast<std::size_t>(row * tileColumns + column)] +=
                    static_cast<Number>(rows[static_cast<std::size_t>(row * depth + i)] *
                                        columns[static_cast<std::size_t>(
                                            (i / inFour * tileColumns + column) * inFour + i % inFour)]);
    EXPECT_EQ(sums, expected);
}

} // namespace

TEST(IntegerSums, AreExactInTiles) {
    for (const IntegerFunctions* functions : units()) {
        // With scales of 1 the results are the sums themselves, which single precision holds exactly.
        const std::vector<float> ones(64, 1), zeros(64, 0);
        const auto addByteProducts = [&](const auto* rows, const auto* columns, std::int64_t steps,
                                         float* results) {
            functions->addByteProducts(rows, columns, steps,
                                       {ones.data(), ones.data(), ones.data(), zeros.data()}, results);
        };
        expectTile<float>(addByteProducts, numbers<std::int8_t>(6 * 320, -127, 127),
                          numbers<std::uint8_t>(64 * 320, 0, 255));
        expectTile<std::int32_t>(functions->multiplyShorts, numbers<std::int16_t>(6 * 64, -5000, 5000),
                                 numbers<std::int16_t>(64 * 64, -5000, 5000));
    }
}

TEST(IntegerSums, MultiplyVectorsWithAndWithoutTables) {
    constexpr std::int64_t depth = 192, parts = 3;
    const auto high = numbers<std::uint8_t>(parts * depth, 0, 255),
               low = numbers<std::uint8_t>(parts * depth, 3, 250);
    const auto bytes = numbers<std::int8_t>(5 * parts * depth, -127, 127),
               tables = numbers<std::int8_t>(4 * 16 + 48, -127, 127);
    const std::vector<float> rowScales{1, 2, 3, 4, 0.5f, 6, 7, 8, 9, 1, 0.25f, 3}, scales{1, 0.5f, 3};
    for (const IntegerFunctions* functions : units())
        for (const bool haveTables : {false, true}) {
            const std::int64_t rowBytes = haveTables ? depth / 2 : depth;
            const IntegerFunctions::Rows rows{
                bytes.data(),     rowBytes, 4 * rowBytes, haveTables ? tables.data() : nullptr,
                rowScales.data(), 4,        parts};
            float result[4];
            functions->multiplyVector(rows, {high.data(), low.data(), depth, scales.data()}, result);
            for (std::int64_t row = 0; row < 4; ++row) {
                double expected = 0, size = 0;
                for (std::int64_t i = 0; i < parts * depth; ++i) {
                    const std::int64_t part = i / depth, at = i % depth;
                    const std::int8_t* const held = bytes.data() + (part * 4 + row) * rowBytes;
                    int number = held[haveTables ? at / 32 * 16 + at % 16 : at];
                    if (haveTables)
                        number = tables[static_cast<std::size_t>(
                            row * 16 + (at % 32 < 16 ? number & 15 : number >> 4 & 15))];
                    const auto place = static_cast<std::size_t>(i);
                    const double product = number * (256.0 * high[place] + low[place]) *
                                           scales[static_cast<std::size_t>(part)] *
                                           rowScales[static_cast<std::size_t>(part * 4 + row)];
                    expected += product;
                    size += std::abs(product);
                }
                EXPECT_NEAR(result[row], expected, size * 1e-6);
            }
        }
}

} // namespace platform::network
