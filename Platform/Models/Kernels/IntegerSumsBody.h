// The functions of `IntegerFunctions`. IntegerSums.cpp includes this file three times: for registers of 64
// bytes, for registers of 32 bytes, and for older processors, which need several steps to add up products.
// Before each time, it defines these macros: VECTOR_BYTES is the size of a register, and VECTORS_AT_ONCE is
// the number of registers that hold columns. ENCODING is a prefix of the instructions. HAS_SUMS_OF_PRODUCTS
// is 0 for older processors.

using Vector = std::int32_t __attribute__((vector_size(VECTOR_BYTES), aligned(4), may_alias));
constexpr std::int64_t lanes = VECTOR_BYTES / 4;

#if HAS_SUMS_OF_PRODUCTS
// Adds the products of small integers to the sums. This is in assembly, because the compiler would copy each
// sum from register to register.
[[gnu::always_inline]] inline void addProducts(Vector& sums, const Vector& unsignedNumbers,
                                               const Vector& signedNumbers, bool areShorts) {
    if (areShorts)
        asm(ENCODING "vpdpwssd %2, %1, %0" : "+v"(sums) : "v"(unsignedNumbers), "v"(signedNumbers));
    else
        asm(ENCODING "vpdpbusd %2, %1, %0" : "+v"(sums) : "v"(unsignedNumbers), "v"(signedNumbers));
}

/// Calls visit(row, first column, sums) for every vector of the tile.
template<typename Visit>
[[gnu::always_inline]] inline void sumTile(const std::int32_t* const* rows, const std::int32_t* columns,
                                           std::int64_t steps, bool areShorts, const Visit& visit) {
    constexpr std::int64_t tileRows = IntegerFunctions::tileRows, tileColumns = IntegerFunctions::tileColumns;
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
                const Vector numbers = rows[row][step] - Vector{}; // the same in every lane
#pragma GCC unroll 8
                for (int i = 0; i < VECTORS_AT_ONCE; ++i)
                    addProducts(sums[row][i], column[i], numbers, areShorts);
            }
        }
#pragma GCC unroll 8
        for (int row = 0; row < tileRows; ++row)
#pragma GCC unroll 8
            for (int i = 0; i < VECTORS_AT_ONCE; ++i) visit(row, first + i * lanes, sums[row][i]);
    }
}
#else
using Shorts = std::int16_t __attribute__((vector_size(VECTOR_BYTES)));
using UnsignedShorts = std::uint16_t __attribute__((vector_size(VECTOR_BYTES)));

/// These widen every other byte to 16 bits: bytes 0, 2, 4... or 1, 3, 5...
template<typename Type>
[[gnu::always_inline]] inline Vector evenBytes(const Vector& bytes) {
    return Vector((Type(bytes) << 8) >> 8);
}
template<typename Type>
[[gnu::always_inline]] inline Vector oddBytes(const Vector& bytes) {
    return Vector(Type(bytes) >> 8);
}

// Adds the products of 8-bit integers to the sums. They are widened to 16 bits first, because the older
// instruction for 8-bit products can overflow.
[[gnu::always_inline]] inline void addProducts(Vector& sums, const Vector& unsignedNumbers,
                                               const Vector& signedNumbers, bool) {
    const auto add = [&](const Vector& a, const Vector& b) {
        Vector products;
        asm("vpmaddwd %2, %1, %0" : "=x"(products) : "x"(a), "x"(b));
        sums += products;
    };
    add(evenBytes<UnsignedShorts>(unsignedNumbers), evenBytes<Shorts>(signedNumbers));
    add(oddBytes<UnsignedShorts>(unsignedNumbers), oddBytes<Shorts>(signedNumbers));
}

// Multiplies `a` and `b` by the same pair of 16-bit numbers and adds the products to two sums. This is a
// single block of assembly, because the compiler would need more registers than there are.
[[gnu::always_inline]] inline void addShorts(Vector* sums, const Vector& a, const Vector& b,
                                             const std::int32_t& pair) {
    Vector pairs, products;
    asm volatile("vpbroadcastd %6, %2\n\t"
                 "vpmaddwd %2, %4, %3\n\t"
                 "vpmaddwd %2, %5, %2\n\t"
                 "vpaddd %3, %0, %0\n\t"
                 "vpaddd %2, %1, %1"
                 : "+x"(sums[0]), "+x"(sums[1]), "=&x"(pairs), "=&x"(products)
                 : "x"(a), "x"(b), "m"(pair));
}

/// Calls visit(row, first column, sums) for every vector of the tile.
template<typename Visit>
[[gnu::always_inline]] inline void sumTile(const std::int32_t* const* rows, const std::int32_t* columns,
                                           std::int64_t steps, bool areShorts, const Visit& visit) {
    constexpr std::int64_t tileRows = IntegerFunctions::tileRows, tileColumns = IntegerFunctions::tileColumns;
    // Widens the bytes of the rows to 16 bits, once for all columns.
    constexpr std::int64_t maxSteps = IntegerFunctions::maxRowBytes / 4;
    std::int32_t even[tileRows][maxSteps], odd[tileRows][maxSteps];
    if (!areShorts)
        for (int row = 0; row < tileRows; ++row)
            for (std::int64_t step = 0; step < steps; step += lanes) {
                const Vector four = *reinterpret_cast<const Vector*>(rows[row] + step);
                *reinterpret_cast<Vector*>(even[row] + step) = evenBytes<Shorts>(four);
                *reinterpret_cast<Vector*>(odd[row] + step) = oddBytes<Shorts>(four);
            }
    for (std::int64_t first = 0; first < tileColumns; first += 2 * lanes) {
        Vector sums[tileRows][2] = {};
        for (std::int64_t step = 0; step < steps; ++step) {
            const auto* const column = reinterpret_cast<const Vector*>(columns + step * tileColumns + first);
            const auto add = [&](const Vector& a, const Vector& b, const auto& numbers) {
#pragma GCC unroll 8
                for (int row = 0; row < tileRows; ++row) addShorts(sums[row], a, b, numbers[row][step]);
            };
            if (areShorts) {
                add(column[0], column[1], rows);
            } else {
                add(evenBytes<UnsignedShorts>(column[0]), evenBytes<UnsignedShorts>(column[1]), even);
                add(oddBytes<UnsignedShorts>(column[0]), oddBytes<UnsignedShorts>(column[1]), odd);
            }
        }
#pragma GCC unroll 8
        for (int row = 0; row < tileRows; ++row)
            for (int i = 0; i < 2; ++i) visit(row, first + i * lanes, sums[row][i]);
    }
}
#endif

// See `IntegerFunctions::addByteProducts`. The sums stay in registers until they have been scaled.
void addByteProductsTile(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                         const IntegerFunctions::Scales& scales, float* results) {
    using Reals = float __attribute__((vector_size(VECTOR_BYTES), aligned(4), may_alias));
    constexpr bool areShorts = false;
    sumTile(rows, columns, steps, areShorts, [&](int row, std::int64_t column, const Vector& sums) {
        auto& result = *reinterpret_cast<Reals*>(results + row * IntegerFunctions::tileColumns + column);
        result +=
            __builtin_convertvector(sums, Reals) *
                (*reinterpret_cast<const Reals*>(scales.columnScales + column) * scales.rowScales[row]) +
            *reinterpret_cast<const Reals*>(scales.offsets + column) * scales.rowSums[row];
    });
}

void multiplyShortsTile(const std::int32_t* const* rows, const std::int32_t* columns, std::int64_t steps,
                        std::int32_t* sums) {
    constexpr bool areShorts = true;
    sumTile(rows, columns, steps, areShorts, [&](int row, std::int64_t column, const Vector& values) {
        *reinterpret_cast<Vector*>(sums + row * IntegerFunctions::tileColumns + column) = values;
    });
}

// Looks up a vector of numbers in a table. Sixteen bytes hold the table indices of 32 numbers: the first half
// in their low bits, the second half in the high bits.
[[gnu::always_inline]] inline Vector lookedUp(const std::int8_t* indices, const Vector& table) {
    // Repeats every 16 bytes: the first copy is for the low bits, the second for the high bits.
    Vector order, shifts;
    for (int i = 0; i < lanes; ++i) {
        order[i] = i / 8 * 4 + i % 4;
        shifts[i] = i % 8 < 4 ? 0 : 4;
    }
    const Vector pairs = __builtin_shuffle(*reinterpret_cast<const Vector*>(indices), order);
    const Vector place = pairs >> shifts & 0x0F0F0F0F;
    Vector numbers;
    asm("vpshufb %2, %1, %0" : "=v"(numbers) : "v"(table), "v"(place));
    return numbers;
}

/// Fills a vector with copies of a table of 16 numbers. Reads a whole vector from `table`.
[[gnu::always_inline]] inline Vector repeated(const std::int8_t* table) {
    Vector order;
    for (int i = 0; i < lanes; ++i) order[i] = i % 4;
    return __builtin_shuffle(*reinterpret_cast<const Vector*>(table), order);
}

template<bool haveTables>
[[gnu::always_inline]] inline void multiplyRows(const IntegerFunctions::Rows& rows,
                                                const IntegerFunctions::Vector& vector, float* result) {
    using Reals = float __attribute__((vector_size(VECTOR_BYTES)));
    using Four = float __attribute__((vector_size(16)));
    Vector tables[4] = {};
    if (haveTables)
        for (int row = 0; row < 4; ++row) tables[row] = repeated(rows.tables + 16 * row);
    Reals sums[4] = {};
    for (std::int64_t part = 0; part < rows.parts; ++part) {
        const std::int8_t* const numbers = rows.numbers + part * rows.partStep;
        const std::uint8_t* const high = vector.high + part * vector.partLength;
        const std::uint8_t* const low = vector.low + part * vector.partLength;
        Vector highs[4] = {}, lows[4] = {};
        for (std::int64_t first = 0; first < vector.partLength; first += VECTOR_BYTES) {
            const Vector highPart = *reinterpret_cast<const Vector*>(high + first),
                         lowPart = *reinterpret_cast<const Vector*>(low + first);
#pragma GCC unroll 4
            for (int row = 0; row < 4; ++row) {
                const std::int8_t* const rowNumbers =
                    numbers + row * rows.rowStep + (haveTables ? first / 2 : first);
                // Prefetches the group of rows after the next. The processor can't predict it, because other
                // parts are read in between.
                __builtin_prefetch(rowNumbers + 8 * rows.rowStep);
                const Vector values = haveTables ? lookedUp(rowNumbers, tables[row])
                                                 : *reinterpret_cast<const Vector*>(rowNumbers);
                addProducts(highs[row], highPart, values, /*areShorts*/ false);
                addProducts(lows[row], lowPart, values, /*areShorts*/ false);
            }
        }
#pragma GCC unroll 4
        for (int row = 0; row < 4; ++row)
            sums[row] += __builtin_convertvector((highs[row] << 8) + lows[row], Reals) *
                         (vector.scales[part] * rows.scales[part * rows.scaleStep + row]);
    }
    // Adds up the numbers within each row's register: first to four partial sums, then to a single one.
    Four partialSums[4] = {};
    for (int row = 0; row < 4; ++row)
        for (int i = 0; i < lanes; i += 4)
            partialSums[row] += Four{sums[row][i], sums[row][i + 1], sums[row][i + 2], sums[row][i + 3]};
    using Order = std::int32_t __attribute__((vector_size(16)));
    // Returns a0 + a2, b0 + b2, a1 + a3, b1 + b3.
    const auto addHalves = [](const Four& a, const Four& b) {
        return __builtin_shuffle(a, b, Order{0, 4, 1, 5}) + __builtin_shuffle(a, b, Order{2, 6, 3, 7});
    };
    const Four rowSums = addHalves(addHalves(partialSums[0], partialSums[2]),  // half sums of rows 0, 2, 0, 2
                                   addHalves(partialSums[1], partialSums[3])); // half sums of rows 1, 3, 1, 3
    for (int row = 0; row < 4; ++row) result[row] = rowSums[row];
}

void multiplyVector(const IntegerFunctions::Rows& rows, const IntegerFunctions::Vector& vector,
                    float* result) {
    if (rows.tables) // `rows.numbers` then holds indices of 4 bits
        multiplyRows</*haveTables=*/true>(rows, vector, result);
    else
        multiplyRows</*haveTables=*/false>(rows, vector, result);
}

void lookUp(const std::int8_t* indices, const std::int8_t* table, std::int64_t count, std::int8_t* to) {
    const Vector numbers = repeated(table);
    for (std::int64_t i = 0; i < count; i += VECTOR_BYTES)
        *reinterpret_cast<Vector*>(to + i) = lookedUp(indices + i / 2, numbers); // two indices per byte
}

constexpr IntegerFunctions functions{addByteProductsTile, multiplyShortsTile, multiplyVector, lookUp};
