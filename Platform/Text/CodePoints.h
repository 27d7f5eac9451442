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

bool isLetter(char32_t codePoint);      ///< L*
bool isMark(char32_t codePoint);        ///< M*
bool isNumber(char32_t codePoint);      ///< N*
bool isPunctuation(char32_t codePoint); ///< P*
bool isSymbol(char32_t codePoint);      ///< S*
/// Letters, marks and numbers.
bool isAlphanumeric(char32_t codePoint);
bool isWhiteSpace(char32_t codePoint); ///< the property White_Space
/// Whether its script puts no spaces between words, as Japanese and Thai do.
bool isWrittenWithoutSpaces(char32_t codePoint);

} // namespace platform::codepoints
