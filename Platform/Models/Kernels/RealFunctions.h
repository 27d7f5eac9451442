#pragma once

#include <bit>
#include <cmath>
#include <cstdint>
#include <limits>

/// Mathematical functions in single precision. They have no branches or calls, so the compiler can vectorise
/// loops over them. Results are accurate to a few units in the last place, but exponentials below 2^-125 are
/// 0. NaN and infinities behave as in the C library, except in `nearest` and `bounded`. The hyperbolic
/// tangent never quite reaches 1.
namespace platform::network {

/// Returns the nearest integer, for numbers between -2^22 and 2^22.
inline std::int32_t nearest(float x) {
    constexpr float magic = 12582912; // 1.5 * 2^23: adding it leaves the integer in the low bits
    return std::bit_cast<std::int32_t>(x + magic) - std::bit_cast<std::int32_t>(magic);
}

/// Returns x, limited to the range from `lowest` to `highest`. NaN becomes `lowest`.
inline float bounded(float x, float lowest, float highest) {
    const float raised = x > lowest ? x : lowest;
    return raised < highest ? raised : highest;
}

/// ln 2, rounded up so that its products with small integers are exact, and by how much it is too large.
constexpr float roundedLn2 = 0.693359375f, ln2RoundingError = 2.12194440e-4f;

/// Returns e^x, computed as 2^n · e^r. n is x / ln 2, rounded to an integer, and r is the rest, for which
/// there is a polynomial.
inline float exponential(float x) {
    constexpr float magic = 12582912; // 1.5 * 2^23: adding it rounds to an integer, kept in the low bits
    constexpr float least = -86.9f;   // e^x is near the smallest normal number
    // Numbers from 88.7 to `greatest` below are treated like 88.7. Their result is up to 2.3 % too small.
    const float clamped = x < least ? least : x > 88.7f ? 88.7f : x;
    // 1.44269504 is 1 / ln 2.
    const float shifted = clamped * 1.44269504f + magic;
    const float n = shifted - magic;
    const float r = clamped - n * roundedLn2 + n * ln2RoundingError;
    float p = 1.9875691500e-4f;
    p = p * r + 1.3981999507e-3f;
    p = p * r + 8.3334519073e-3f;
    p = p * r + 4.1665795894e-2f;
    p = p * r + 1.6666665459e-1f;
    p = p * r + 5.0000001201e-1f;
    p = p * r * r + r + 1;
    // Multiplies by 2 and by 2^(n - 1), because 2^128 itself can't be represented. A `float` stores its
    // exponent plus 127, which is n - 1 + 127 = n + 126 here.
    const std::uint32_t exponentBits = std::bit_cast<std::uint32_t>(shifted) << 23; // n
    const float result = p * 2 * std::bit_cast<float>(exponentBits + (std::uint32_t{126} << 23));
    constexpr float greatest = 88.7228f; // e^x just fits single precision
    return x < least ? 0 : x > greatest ? std::numeric_limits<float>::infinity() : result;
}

/// Returns the natural logarithm. For x = (1 + m) · 2^e, it is e · ln 2 plus the logarithm of 1 + m, for
/// which there is a polynomial. Numbers below the normal range are multiplied by 2^23 first.
inline float logarithm(float x) {
    constexpr float smallestNormal = std::numeric_limits<float>::min();
    const bool isTiny = x < smallestNormal;
    const float scaled = isTiny ? x * 8388608 : x;
    const auto bits = std::bit_cast<std::uint32_t>(scaled);
    // Finds the exponent for which 1 + m is from sqrt(1/2) to sqrt(2). 0x3F3504F3 are the bits of sqrt(1/2),
    // and they grow by 2^23 whenever the number doubles.
    const std::int32_t exponent = static_cast<std::int32_t>(bits - 0x3F3504F3) >> 23;
    const float m = std::bit_cast<float>(bits - (static_cast<std::uint32_t>(exponent) << 23)) - 1;
    const float e = static_cast<float>(exponent) - (isTiny ? 23.0f : 0.0f);
    float p = 7.0376836292e-2f;
    p = p * m - 1.1514610310e-1f;
    p = p * m + 1.1676998740e-1f;
    p = p * m - 1.2420140846e-1f;
    p = p * m + 1.4249322787e-1f;
    p = p * m - 1.6668057665e-1f;
    p = p * m + 2.0000714765e-1f;
    p = p * m - 2.4999993993e-1f;
    p = p * m + 3.3333331174e-1f;
    const float square = m * m;
    // The logarithm of 1 + m is m - m² / 2 + p · m³. The smallest terms are added first.
    const float result = p * m * square - ln2RoundingError * e - 0.5f * square + m + roundedLn2 * e;
    const float atEdge = x == 0  ? -std::numeric_limits<float>::infinity()
                         : x < 0 ? std::numeric_limits<float>::quiet_NaN()
                                 : x;
    return x > 0 && x <= std::numeric_limits<float>::max() ? result : atEdge;
}

/// Returns the hyperbolic tangent, approximated by a quotient of two polynomials. Beyond ±7.90531, the result
/// hardly changes.
inline float hyperbolicTangent(float value) {
    const float x = value < -7.90531f ? -7.90531f : value > 7.90531f ? 7.90531f : value;
    const float s = x * x;
    float p = -2.76076847742355e-16f;
    p = p * s + 2.00018790482477e-13f;
    p = p * s - 8.60467152213735e-11f;
    p = p * s + 5.12229709037114e-08f;
    p = p * s + 1.48572235717979e-05f;
    p = p * s + 6.37261928875436e-04f;
    p = p * s + 4.89352455891786e-03f;
    float q = 1.19825839466702e-06f;
    q = q * s + 1.18534705686654e-04f;
    q = q * s + 2.26843463243900e-03f;
    q = q * s + 4.89352518554385e-03f;
    return x * p / q;
}

/// Returns the error function, approximated by a quotient of two polynomials. Beyond ±4, it is ±1 in single
/// precision.
inline float errorFunction(float value) {
    const float x = value < -4 ? -4 : value > 4 ? 4 : value;
    const float s = x * x;
    float p = -2.72614225801306e-10f;
    p = p * s + 2.77068142495902e-08f;
    p = p * s - 2.10102402082508e-06f;
    p = p * s - 5.69250639462346e-05f;
    p = p * s - 7.34990630326855e-04f;
    p = p * s - 2.95459980854025e-03f;
    p = p * s - 1.60960333262415e-02f;
    float q = -1.45660718464996e-05f;
    q = q * s - 2.13374055278905e-04f;
    q = q * s - 1.68282697438203e-03f;
    q = q * s - 7.37332916720468e-03f;
    q = q * s - 1.42647390514189e-02f;
    return x * p / q;
}

inline float logistic(float x) { return 1 / (1 + exponential(-x)); }

namespace detail {

/// Returns sin(x + quarters · π/2). x is reduced to a quarter of a turn, for which there are polynomials.
/// This is done in double precision, because the phase of an oscillator spans many turns.
inline float sineFrom(float x, std::int32_t quarters) {
    constexpr double magic = 6755399441055744; // 1.5 * 2^52: adding it rounds to an integer
    // Divides x by π/2 and rounds the quotient; r is the rest.
    const double shifted = static_cast<double>(x) * 0.63661977236758134308 + magic;
    const auto r = static_cast<float>(static_cast<double>(x) - (shifted - magic) * 1.57079632679489661923);
    // The low bits of `shifted` are the rounded quotient.
    const auto quarter = static_cast<std::int32_t>(std::bit_cast<std::int64_t>(shifted)) + quarters;
    const float s = r * r;
    const float sine = ((-1.9515295891e-4f * s + 8.3321608736e-3f) * s - 1.6666654611e-1f) * s * r + r;
    const float cosine =
        ((2.443315711809948e-5f * s - 1.388731625493765e-3f) * s + 4.166664568298827e-2f) * s * s - 0.5f * s +
        1;
    const float result = (quarter & 1) != 0 ? cosine : sine;
    return (quarter & 2) != 0 ? -result : result;
}

} // namespace detail

inline float sine(float x) { return detail::sineFrom(x, 0); }
inline float cosine(float x) { return detail::sineFrom(x, 1); }

} // namespace platform::network
