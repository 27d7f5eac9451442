#pragma once

#include "VantorAudio/Recognition/ASRResult.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// The text of a stream that is recognised window by window: a confirmed part, which usually stays as it is,
/// and an unconfirmed one.
struct LiveTranscript {
    std::string confirmed, unconfirmed;
    std::string separator = " "; ///< text between two windows; empty in languages without spaces

    /// Confirms the whole text so far, and adds `text` as unconfirmed.
    void confirm(std::string_view text);
    /// Adds `text` to the unconfirmed part.
    void append(std::string_view text);
    std::string whole() const;

    /// How the user's vocabulary has changed a window's text.
    struct Rendering {
        std::optional<std::string> lastWord = {};       ///< last word after the change
        std::vector<RescoringResult> replacements = {}; ///< decisions about its words
    };
    /// Removes `text` from the end, because the next window has it again. `last` tells how the vocabulary may
    /// have changed it.
    void retract(const std::string& text, const Rendering& last);

    /// Adds a window's text that begins within the last word. Completes that word and returns the rest. For
    /// example, "scription works" after "tran" completes "transcription" and returns "works".
    ///
    /// `rawText` and `previousRawWord` are the window's text and the last word before the user's vocabulary
    /// was applied.
    std::string joinMidWord(std::string_view text, std::string_view rawText,
                            std::string_view previousRawWord);
};

/// The result of joining two texts within a word: `previous`, with its last word completed, and the text
/// after it.
struct MidWordJoin {
    std::string previous, rest;
    bool operator==(const MidWordJoin&) const = default;
};
/// Does the same as LiveTranscript::joinMidWord, for any text.
MidWordJoin joiningMidWordStart(std::string_view previous, std::string_view windowText,
                                std::string_view rawWindowText, std::string_view previousRawWord);

/// Applies the replacements to a text. Each one is made at the last place where its original words occur.
/// Puts one space between words.
std::string renderingReplacements(std::string_view text, std::span<const RescoringResult> replacements);
/// Returns the last word of a text as the user's vocabulary has written it. Empty for a text without words.
std::optional<std::string> renderedLastWord(std::string_view rawText, std::string_view renderedText,
                                            std::span<const RescoringResult> replacements);

} // namespace vantor
