#include "Platform/Models/Kernels/IntegerSums.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

// Sums of products equal those of plain loops, whichever instructions the processor has for them.

namespace platform::network {
namespace {

// `integerFunctions()` returns the implementation for this processor. The following are those for simpler
// ones: with registers of 32 instead of 64 bytes, and also without an instruction for sums of products.
#define VECTOR_BYTES 32
#define VECTORS_AT_ONCE 2
#define ENCODING "" // no prefix for the instructions
#pragma GCC push_options
#pragma GCC target("avx512f,avx512bw,avx512vl,avx512vnni")
#define HAS_SUMS_OF_PRODUCTS 1
namespace registersOf32Bytes {
#include "Platform/Models/Kernels/IntegerSumsBody.h"
}
#undef HAS_SUMS_OF_PRODUCTS
#pragma GCC pop_options
#pragma GCC push_options
#pragma GCC target("avx2")
#define HAS_SUMS_OF_PRODUCTS 0
namespace withoutSumsOfProducts {
#include "Platform/Models/Kernels/IntegerSumsBody.h"
}
#pragma GCC pop_options

std::vector<const IntegerFunctions*> implementationsForThisProcessor() {
    std::vector<const IntegerFunctions*> found;
    if (integerFunctions()) found.push_back(integerFunctions());
    if (__builtin_cpu_supports("avx512vnni") && __builtin_cpu_supports("avx512vl"))
        found.push_back(&registersOf32Bytes::functions);
    if (__builtin_cpu_supports("avx2")) found.push_back(&withoutSumsOfProducts::functions);
    return found;
}

template<typename T>
std::vector<T> randomNumbers(std::size_t count, int lowest, int highest) {
    static std::mt19937 random;
    std::vector<T> numbers(count);
    for (T& number : numbers) number = static_cast<T>(std::uniform_int_distribution(lowest, highest)(random));
    return numbers;
}

constexpr std::int64_t tileRows = IntegerFunctions::tileRows, tileColumns = IntegerFunctions::tileColumns;

/// Multiplies each of a few rows by each of a few columns and compares the sums with those of a plain loop.
template<typename Sum, typename Multiply, typename RowElement, typename ColumnElement>
void expectExactTile(const Multiply& multiply, const std::vector<RowElement>& rows,
                     const std::vector<ColumnElement>& columns) {
    const std::int64_t depth = static_cast<std::int64_t>(rows.size()) / tileRows;
    const std::int32_t* rowStarts[tileRows];
    for (std::int64_t row = 0; row < tileRows; ++row)
        rowStarts[row] = reinterpret_cast<const std::int32_t*>(rows.data() + row * depth);
    // Several elements share a 32-bit integer. `columns` has the first integer of every column, then the
    // second of every column, and so on.
    constexpr std::int64_t perInteger = sizeof(std::int32_t) / sizeof(RowElement);
    const auto columnElement = [&](std::int64_t column, std::int64_t i) {
        const std::int64_t integer = i / perInteger * tileColumns + column;
        return columns[integer * perInteger + i % perInteger];
    };
    std::vector<Sum> sums(tileRows * tileColumns, 0), expected(sums);
    multiply(rowStarts, reinterpret_cast<const std::int32_t*>(columns.data()), depth / perInteger,
             sums.data());
    for (std::int64_t row = 0; row < tileRows; ++row)
        for (std::int64_t column = 0; column < tileColumns; ++column)
            for (std::int64_t i = 0; i < depth; ++i)
                expected[row * tileColumns + column] +=
                    static_cast<Sum>(rows[row * depth + i] * columnElement(column, i));
    EXPECT_EQ(sums, expected);
}

} // namespace

TEST(IntegerSums, OfBytesAreExact) {
    constexpr std::int64_t depth = IntegerFunctions::maxRowBytes;
    // Scales of 1 and offsets of 0 leave the sums as they are. Single precision holds them exactly. `rowSums`
    // may have any values, because they are multiplied by the offsets.
    const std::vector<float> ones(tileColumns, 1), zeros(tileColumns, 0);
    const IntegerFunctions::Scales scales{.rowScales = ones.data(),
                                          .rowSums = ones.data(),
                                          .columnScales = ones.data(),
                                          .offsets = zeros.data()};
    for (const IntegerFunctions* functions : implementationsForThisProcessor()) {
        const auto multiply = [&](const auto* rows, const auto* columns, std::int64_t steps, float* results) {
            functions->addByteProducts(rows, columns, steps, scales, results);
        };
        expectExactTile<float>(multiply, randomNumbers<std::int8_t>(tileRows * depth, -127, 127),
                               randomNumbers<std::uint8_t>(tileColumns * depth, 0, 255));
    }
}

TEST(IntegerSums, OfShortsAreExact) {
    constexpr std::int64_t depth = 64;
    for (const IntegerFunctions* functions : implementationsForThisProcessor())
        expectExactTile<std::int32_t>(functions->multiplyShorts,
                                      randomNumbers<std::int16_t>(tileRows * depth, -5000, 5000),
                                      randomNumbers<std::int16_t>(tileColumns * depth, -5000, 5000));
}

// The rows and the vector consist of three parts, each with scales of its own. A row's numbers are either
// stored themselves or, in half the space, as indices into a table.
TEST(IntegerSums, MultiplyVectorsWithAndWithoutTables) {
    constexpr std::int64_t rowCount = 4, parts = 3, partDepth = 192;
    // From the start of each table, 64 bytes are read at once, so other bytes must follow the last table.
    constexpr std::int64_t tableSize = 16, bytesReadAtOnce = 64;
    const auto stored = randomNumbers<std::int8_t>(parts * rowCount * partDepth, -127, 127),
               tables = randomNumbers<std::int8_t>((rowCount - 1) * tableSize + bytesReadAtOnce, -127, 127);
    // The vector's 16-bit numbers are stored as high and low bytes.
    const auto high = randomNumbers<std::uint8_t>(parts * partDepth, 0, 255),
               low = randomNumbers<std::uint8_t>(parts * partDepth, 0, 255);
    const std::vector<float> rowScales{1, 2, 3, 4, 0.5f, 6, 7, 8, 9, 1, 0.25f, 3}, vectorScales{1, 0.5f, 3};
    for (const IntegerFunctions* functions : implementationsForThisProcessor())
        for (const bool haveTables : {false, true}) {
            const std::int64_t rowBytes = haveTables ? partDepth / 2 : partDepth;
            const IntegerFunctions::Rows rows{.numbers = stored.data(),
                                              .rowStep = rowBytes,
                                              .partStep = rowCount * rowBytes,
                                              .tables = haveTables ? tables.data() : nullptr,
                                              .scales = rowScales.data(),
                                              .scaleStep = rowCount,
                                              .parts = parts};
            // 16 bytes hold 32 table indices: the first 16 in their low bits, the others in the high bits.
            const auto numberAt = [&](std::int64_t part, std::int64_t row, std::int64_t i) -> int {
                const std::int8_t* const bytes = stored.data() + (part * rowCount + row) * rowBytes;
                if (!haveTables) return bytes[i];
                const int pair = bytes[i / 32 * 16 + i % 16],
                          index = i % 32 < 16 ? pair & 15 : pair >> 4 & 15;
                return tables[row * tableSize + index];
            };
            float result[rowCount];
            functions->multiplyVector(rows, {high.data(), low.data(), partDepth, vectorScales.data()},
                                      result);
            for (std::int64_t row = 0; row < rowCount; ++row) {
                double expected = 0, magnitude = 0;
                for (std::int64_t i = 0; i < parts * partDepth; ++i) {
                    const std::int64_t part = i / partDepth;
                    const double product = numberAt(part, row, i % partDepth) * (256.0 * high[i] + low[i]) *
                                           vectorScales[part] * rowScales[part * rowCount + row];
                    expected += product;
                    magnitude += std::abs(product);
                }
                EXPECT_NEAR(result[row], expected, magnitude * 1e-6);
            }
        }
}

} // namespace platform::network
