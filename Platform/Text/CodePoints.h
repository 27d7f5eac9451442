#pragma once

/// Properties of single code points, from the Unicode tables.
namespace platform::codepoints {

enum class Category {
    unassigned,
    uppercaseLetter,
    lowercaseLetter,
    titlecaseLetter,
    modifierLetter,
    otherLetter,
    nonspacingMark,
    enclosingMark,
    spacingMark,
    decimalNumber,
    letterNumber,
    otherNumber,
    spaceSeparator,
    lineSeparator,
    paragraphSeparator,
    control,
    format,
    privateUse,
    surrogate,
    dashPunctuation,
    openPunctuation,
    closePunctuation,
    connectorPunctuation,
    otherPunctuation,
    mathSymbol,
    currencySymbol,
    modifierSymbol,
    otherSymbol,
    initialPunctuation,
    finalPunctuation,
};
Category category(char32_t codePoint);

/// These test for a group of categories. "L*" are all categories whose Unicode abbreviation begins with L.
bool isLetter(char32_t codePoint);      ///< categories L*
bool isMark(char32_t codePoint);        ///< categories M*
bool isNumber(char32_t codePoint);      ///< categories N*
bool isPunctuation(char32_t codePoint); ///< categories P*
bool isSymbol(char32_t codePoint);      ///< categories S*
/// Returns whether it's a letter, a mark or a number.
bool isAlphanumeric(char32_t codePoint);
bool isWhiteSpace(char32_t codePoint); ///< the property White_Space
/// Returns whether its script puts no spaces between words, as Japanese and Thai do.
bool isWrittenWithoutSpaces(char32_t codePoint);

} // namespace platform::codepoints
