#include "Platform/Models/Float16.h"

#include <immintrin.h>

namespace platform {
namespace {

const bool hasVectorConversion = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("f16c");

// Converts elements in groups of eight and returns how many were converted.
__attribute__((target("avx2,f16c"))) std::size_t convertBlocks(const Float16* from, float* to,
                                                               std::size_t count) {
    std::size_t i = 0;
    for (; i + 8 <= count; i += 8)
        _mm256_storeu_ps(to + i,
                         _mm256_cvtph_ps(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from + i))));
    return i;
}

__attribute__((target("avx2,f16c"))) std::size_t convertBlocks(const float* from, Float16* to,
                                                               std::size_t count) {
    std::size_t i = 0;
    for (; i + 8 <= count; i += 8)
        _mm_storeu_si128(reinterpret_cast<__m128i*>(to + i),
                         _mm256_cvtps_ph(_mm256_loadu_ps(from + i), _MM_FROUND_TO_NEAREST_INT));
    return i;
}

template<typename From, typename To>
void convertAll(const From* from, To* to, std::size_t count) {
    std::size_t i = hasVectorConversion ? convertBlocks(from, to, count) : 0;
    for (; i < count; ++i) to[i] = static_cast<To>(from[i]);
}

} // namespace

void convert(const Float16* from, float* to, std::size_t count) { convertAll(from, to, count); }
void convert(const float* from, Float16* to, std::size_t count) { convertAll(from, to, count); }

} // namespace platform
