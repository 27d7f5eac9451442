#include "Platform/Text/CodePoints.h"

#include <unicode/uchar.h>
#include <unicode/uscript.h>

#include <cstdint>

namespace platform::codepoints {

// The categories have the same values as in ICU. These samples would reveal a missing or misplaced one.
static_assert(static_cast<int>(Category::unassigned) == U_UNASSIGNED &&
              static_cast<int>(Category::nonspacingMark) == U_NON_SPACING_MARK &&
              static_cast<int>(Category::spacingMark) == U_COMBINING_SPACING_MARK &&
              static_cast<int>(Category::surrogate) == U_SURROGATE &&
              static_cast<int>(Category::openPunctuation) == U_START_PUNCTUATION &&
              static_cast<int>(Category::mathSymbol) == U_MATH_SYMBOL &&
              static_cast<int>(Category::finalPunctuation) == U_FINAL_PUNCTUATION);

namespace {
bool isIn(char32_t codePoint, std::uint32_t mask) {
    return (U_GET_GC_MASK(static_cast<UChar32>(codePoint)) & mask) != 0;
}
} // namespace

Category category(char32_t codePoint) {
    return static_cast<Category>(u_charType(static_cast<UChar32>(codePoint)));
}

bool isLetter(char32_t codePoint) { return isIn(codePoint, U_GC_L_MASK); }
bool isMark(char32_t codePoint) { return isIn(codePoint, U_GC_M_MASK); }
bool isNumber(char32_t codePoint) { return isIn(codePoint, U_GC_N_MASK); }
bool isPunctuation(char32_t codePoint) { return isIn(codePoint, U_GC_P_MASK); }
bool isSymbol(char32_t codePoint) { return isIn(codePoint, U_GC_S_MASK); }
bool isAlphanumeric(char32_t codePoint) { return isIn(codePoint, U_GC_L_MASK | U_GC_M_MASK | U_GC_N_MASK); }
bool isWhiteSpace(char32_t codePoint) { return u_isUWhiteSpace(static_cast<UChar32>(codePoint)); }

bool isWrittenWithoutSpaces(char32_t codePoint) {
    UErrorCode status = U_ZERO_ERROR;
    const UScriptCode script = uscript_getScript(static_cast<UChar32>(codePoint), &status);
    return U_SUCCESS(status) && uscript_breaksBetweenLetters(script);
}

} // namespace platform::codepoints
