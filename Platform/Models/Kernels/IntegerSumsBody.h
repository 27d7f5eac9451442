// The same functions for two widths of registers: IntegerSums.cpp includes this once for each, with
// VECTOR_BYTES, VECTORS_AT_ONCE and ENCODING set.

using Vector = std::int32_t __attribute__((vector_size(VECTOR_BYTES), aligned(4), may_alias));
constexpr std::int64_t lanes = VECTOR_BYTES / 4;

// As text because the compiler would copy each sum from register to register.
[[gnu::always_inline]] inline void addProducts(Vector& sums, const Vector& unsignedOnes,
                                               const Vector& signedOnes, bool areShorts) {
    if (areShorts)
        asm(ENCODING "vpdpwssd %2, %1, %0" : "+v"(sums) : "v"(unsignedOnes), "v"(signedOnes));
    else
        asm(ENCODING "vpdpbusd %2, %1, %0" : "+v"(sums) : "v"(unsignedOnes), "v"(signedOnes));
}

[[gnu::always_inline]] inline void sumTile(const std::int32_t* const* rows, const std::int32_t* columns,
                                           std::int64_t steps, std::int32_t* results, bool areShorts) {
    constexpr std::int64_t tileRows = IntegerUnit::tileRows, tileColumns = IntegerUnit::tileColumns;
    for (std::int64_t first = 0; first < tileColumns; first += VECTORS_AT_ONCE * lanes) {
        Vector sums[tileRows][VECTORS_AT_ONCE] = {};
        for (std::int64_t step = 0; step < steps; ++step) {
            Vector column[VECTORS_AT_ONCE];
#pragma GCC unroll 8
            for (int i = 0; i < VECTORS_AT_ONCE; ++i)
                column[i] =
                    *reinterpret_cast<const Vector*>(columns + step * tileColumns + first + i * lanes);
#pragma GCC unroll 8
            for (int row = 0; row < tileRows; ++row) {
                const Vector numbers = rows[row][step] - Vector{};
#pragma GCC unroll 8
                for (int i = 0; i < VECTORS_AT_ONCE; ++i)
                    addProducts(sums[row][i], column[i], numbers, areShorts);
            }
        }
#pragma GCC unroll 8
        for (int row = 0; row < tileRows; ++row)
#pragma GCC unroll 8
            for (int i = 0; i < VECTORS_AT_ONCE; ++i)
                *reinterpret_cast<Vector*>(results + row * tileColumns + first + i * lanes) = sums[row][i];
    }
}

void bytesTile(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
               std::int32_t* sums) {
    sumTile(rows, columns, steps, sums, false);
}

void shortsTile(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                std::int32_t* sums) {
    sumTile(rows, columns, steps, sums, true);
}

void vectorByRows(const std::int32_t* const* rows, const std::int32_t* high, const std::int32_t* low,
                  std::int64_t steps, std::int64_t* sums) {
    Vector highs[4] = {}, lows[4] = {};
    for (std::int64_t step = 0; step < steps; step += lanes) {
        const Vector highPart = *reinterpret_cast<const Vector*>(high + step),
                     lowPart = *reinterpret_cast<const Vector*>(low + step);
#pragma GCC unroll 4
        for (int row = 0; row < 4; ++row) {
            const Vector numbers = *reinterpret_cast<const Vector*>(rows[row] + step);
            addProducts(highs[row], highPart, numbers, false);
            addProducts(lows[row], lowPart, numbers, false);
        }
    }
    std::int32_t parts[2][4 * lanes];
#pragma GCC unroll 4
    for (int row = 0; row < 4; ++row) {
        *reinterpret_cast<Vector*>(parts[0] + row * lanes) = highs[row];
        *reinterpret_cast<Vector*>(parts[1] + row * lanes) = lows[row];
    }
    for (int row = 0; row < 4; ++row) {
        std::int32_t highSum = 0, lowSum = 0;
        for (std::int64_t i = row * lanes; i < (row + 1) * lanes; ++i) {
            highSum += parts[0][i];
            lowSum += parts[1][i];
        }
        sums[row] = 256 * static_cast<std::int64_t>(highSum) + lowSum;
    }
}

constexpr IntegerUnit unit{bytesTile, shortsTile, vectorByRows};
