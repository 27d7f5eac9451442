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

    /// Confirms the whole text so far.
    void confirm();
    /// Adds `text` to the unconfirmed part.
    void append(std::string_view text);
    std::string whole() const;

    /// How the terms of the user's vocabulary have corrected a window's text.
    struct Corrections {
        std::optional<std::string> lastWord = {};       ///< the window's last word, as corrected
        std::vector<RescoringResult> replacements = {}; ///< those with `shouldReplace` were made
    };
    /// Removes a text from the end, because the next window has it again. `text` is as it was recognised; in
    /// the transcript, `corrections` may have changed it.
    void retract(const std::string& text, const Corrections& corrections);

    /// Completes the transcript's last word with the beginning of a window's text, and returns the rest of
    /// that text. For example, "scription works" after "tran" completes "transcription" and returns "works".
    ///
    /// `text` may have been corrected with the user's vocabulary. The raw texts are as they were recognised:
    /// `rawText` is the same text, and `previousRawWord` the last word before it.
    std::string completeLastWord(std::string_view text, std::string_view rawText,
                                 std::string_view previousRawWord);
};

/// The result of joining two texts within a word: `previous`, with its last word completed, and the text
/// after it.
struct MidWordJoin {
    std::string previous, rest;
    bool operator==(const MidWordJoin&) const = default;
};
/// Does the same as LiveTranscript::completeLastWord, for any text.
MidWordJoin joiningMidWordStart(std::string_view previous, std::string_view windowText,
                                std::string_view rawWindowText, std::string_view previousRawWord);

/// Returns the text with the replacements, and with one space between words. Each replacement is made only at
/// the last place where its original words occur.
std::string renderingReplacements(std::string_view text, std::span<const RescoringResult> replacements);
/// Returns what the last word of `rawText` has become in `correctedText`, the text after the replacements. A
/// single word may have become several. Returns nothing for a text without words.
std::optional<std::string> renderedLastWord(std::string_view rawText, std::string_view correctedText,
                                            std::span<const RescoringResult> replacements);

} // namespace vantor
