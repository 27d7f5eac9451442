#pragma once

#include "VantorAudio/Recognition/ASRResult.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// The text of overlapping windows: a confirmed part, and one that may still change. Spaces separate words.
struct LiveTranscript {
    std::string confirmed, unconfirmed;
    std::string separator = " "; ///< between windows; none in languages without spaces

    /// Confirms the text so far and adds `text` as unconfirmed.
    void confirm(std::string_view text);
    void append(std::string_view text);
    std::string whole() const;

    /// How the user's vocabulary has changed a window's text.
    struct Rendering {
        std::optional<std::string> lastWord = {};
        std::vector<RescoringResult> replacements = {}; ///< those that were made
    };
    /// Removes `text` from the end, because the next window has it again. `last` tells how it may read now.
    void retract(const std::string& text, const Rendering& last);

    /// If a window begins within the last word, completes that word and returns the text after it. `rawText`
    /// and `previousRawWord` are the window's text and the last word before the vocabulary was applied.
    std::string joinMidWord(std::string_view text, std::string_view rawText,
                            std::string_view previousRawWord);
};

/// The same for any text.
struct MidWordJoin {
    std::string previous, rest;
    bool operator==(const MidWordJoin&) const = default;
};
MidWordJoin joiningMidWordStart(std::string_view previous, std::string_view windowText,
                                std::string_view rawWindowText, std::string_view previousRawWord);

/// Applies each replacement again, at the last place where its words occur. Puts one space between words.
std::string renderingReplacements(std::string_view text, std::span<const RescoringResult> replacements);
/// Returns the last word as the vocabulary has written it. Empty for a text without words.
std::optional<std::string> renderedLastWord(std::string_view rawText, std::string_view renderedText,
                                            std::span<const RescoringResult> replacements);

} // namespace vantor
