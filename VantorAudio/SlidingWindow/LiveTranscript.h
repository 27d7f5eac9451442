#pragma once

#include "VantorAudio/Recognition/ASRResult.h"

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vantor {

/// The text of overlapping windows: what is confirmed, and what may still be heard otherwise. Words are what
/// stands between spaces.
struct LiveTranscript {
    std::string confirmed, unconfirmed;
    std::string separator = " "; ///< between windows; none in languages without spaces

    /// The text so far becomes certain; the new one isn't yet.
    void confirm(std::string_view text);
    void append(std::string_view text);
    std::string whole() const;

    /// How a window's text reads after the user's vocabulary had its say.
    struct Rendering {
        std::optional<std::string> lastWord = {};
        std::vector<RescoringResult> replacements = {}; ///< those that were made
    };
    /// Removes from the end what the next window heard again. `last` tells how it may read now.
    void takeBack(const std::string& text, const Rendering& last);

    /// Of a window that goes on with the last word, adds the rest of that word to it, and returns what
    /// follows. `rawText` is the window's text before the vocabulary had its say, `previousRawWord` that of
    /// the last word.
    std::string joinMidWord(std::string_view text, std::string_view rawText,
                            std::string_view previousRawWord);
};

/// The same on any text.
struct MidWordJoin {
    std::string previous, rest;
    bool operator==(const MidWordJoin&) const = default;
};
MidWordJoin joiningMidWordStart(std::string_view previous, std::string_view windowText,
                                std::string_view rawWindowText, std::string_view previousRawWord);

/// Each replacement again, where its words stand last. One space between words.
std::string renderingReplacements(std::string_view text, std::span<const RescoringResult> replacements);
/// The last word as the vocabulary has written it; nothing for a text without words.
std::optional<std::string> renderedLastWord(std::string_view rawText, std::string_view renderedText,
                                            std::span<const RescoringResult> replacements);

} // namespace vantor
