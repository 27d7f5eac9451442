#include "LavenaCore/Speakers/SpeakerSection.h"

#include "LavenaCore/Transcripts/TextFolding.h"
#include "Platform/Text/Characters.h"
#include "Platform/Text/CodePoints.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/Regex.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace lavena::SpeakerSection {

namespace {

using platform::text::Space;

constexpr Text heading{"Rozmówcy", "Speakers"};
constexpr Text hint{
    "Wpisz imię po znaku =, zapisz plik. To samo imię przy dwóch numerach łączy ich w jedną osobę.",
    "Type a name after =, then save the file. The same name on two numbers merges them into one person.",
};
constexpr Text utterancesLabel{"wypowiedzi", "utterances"};
constexpr Text aboutLabel{"ok.", "about"};
constexpr Text firstLabel{"pierwsza", "first"};
constexpr Text openQuote{"„", "\""}, closeQuote{"”", "\""};

constexpr std::size_t maxFirstTextCharacters = 80; // of what a speaker says first
constexpr std::size_t maxNameCharacters = 60;

/// Returns whether the line is the section's heading. Accepts it in any language, because the user may have
/// changed theirs since the file was written.
bool isHeading(std::string_view trimmedLine) {
    if (!trimmedLine.starts_with("## ")) return false;
    const std::string title =
        TextFolding::fold(platform::text::trimmed(trimmedLine.substr(3), Space::blanks));
    return std::ranges::any_of(
        allLanguages, [&](Language language) { return title == TextFolding::fold(heading.in(language)); });
}

/// Matches a speaker's entry, such as "- Speaker 2 = Anna", in any language, with or without accents.
/// Japanese and Chinese keyboards produce a full-width "＝".
platform::Regex entryPattern() {
    std::vector<std::string> words;
    for (const Language language : allLanguages) {
        words.emplace_back(speaker.in(language));
        words.push_back(TextFolding::fold(words.back()));
    }
    const std::string anyWord = "(?:" + platform::text::joined(words, "|") + ")";
    return platform::Regex(R"(^(?:[-*+]\s+)?\**)" + anyWord + R"(\s+(\d{1,3})\**\s*[=＝]\s*(.*)$)",
                           {.ignoreCase = true});
}

std::string duration(double seconds) {
    if (seconds < 60) return fmt::format("{:.0f} s", std::max(std::round(seconds), 1.0));
    return fmt::format("{:.0f} min", std::round(seconds / 60));
}

/// Returns whether this is a zero-width joiner or non-joiner. Inside a word, these belong to its spelling, in
/// Persian and Indic names as well as in emojis.
bool isJoiner(char32_t codePoint) { return codePoint == U'\u200C' || codePoint == U'\u200D'; }

/// Removes invisible characters, such as direction marks. Editors insert them, and copied text may contain
/// them.
std::string withoutInvisible(std::string_view line) {
    constexpr char32_t tags = 0xE0000; // characters from here on are kept: they spell some flag emojis
    std::u32string all = platform::utf8::codePoints(line);
    std::erase_if(all, [](char32_t codePoint) {
        return platform::codepoints::category(codePoint) == platform::codepoints::Category::format &&
               !isJoiner(codePoint) && codePoint < tags;
    });
    return platform::utf8::fromCodePoints(all);
}

/// Removes the quotation marks and Markdown emphasis that people put around names.
std::string withoutDecoration(std::string_view text) {
    const auto isDecoration = [](char32_t codePoint) {
        return platform::text::isSpace(codePoint, Space::blanks) ||
               std::u32string_view(U"*_`\"„”“'").find(codePoint) != std::u32string_view::npos;
    };
    const std::u32string all = platform::utf8::codePoints(text);
    // No name begins with a joiner, but Malayalam names, for example, may end with one.
    const auto begin = std::find_if_not(all.begin(), all.end(), [&](char32_t codePoint) {
        return isDecoration(codePoint) || isJoiner(codePoint);
    });
    const auto end = std::find_if_not(all.rbegin(), std::make_reverse_iterator(begin), isDecoration).base();
    return platform::utf8::fromCodePoints(std::u32string_view(begin, end));
}

struct Entry {
    int speaker;
    std::string name; ///< as typed, of any length
};

std::optional<Entry> entryIn(const std::string& line) {
    static const platform::Regex pattern = entryPattern();
    try {
        const auto match = pattern.first(line);
        if (!match) return std::nullopt;
        const auto number = platform::numbers::parseInteger(match->groups[0]->in(line));
        if (!number) return std::nullopt; // digits of another writing system, such as Arabic
        return Entry{static_cast<int>(*number), withoutDecoration(match->groups[1]->in(line))};
    } catch (const platform::RegexError&) {
        return std::nullopt; // the line has several megabytes, so it isn't an entry
    }
}

} // namespace

std::string markdown(const std::vector<MeetingSpeakers::Summary>& summaries,
                     const std::map<int, std::string>& names, Language language) {
    std::string text = fmt::format("## {}\n\n{}\n", heading.in(language), hint.in(language));
    for (const MeetingSpeakers::Summary& summary : summaries) {
        text += fmt::format("\n- {} {} =", speaker.in(language), summary.speaker);
        if (const auto name = names.find(summary.speaker); name != names.end()) text += " " + name->second;
        std::string words = platform::text::joined(platform::text::lines(summary.first), " ");
        if (platform::text::characterCount(words) > maxFirstTextCharacters)
            words = std::string(platform::text::prefix(words, maxFirstTextCharacters - 1)) + "…";
        // For example: utterances: 12 · about 3 min · first: "Good morning."
        text += fmt::format("\n  {}: {} · {} {} · {}: {}{}{}\n", utterancesLabel.in(language), summary.pieces,
                            aboutLabel.in(language), duration(summary.seconds), firstLabel.in(language),
                            openQuote.in(language), words, closeQuote.in(language));
    }
    return text;
}

std::map<int, std::optional<std::string>> names(std::string_view file) {
    std::map<int, std::optional<std::string>> names;
    bool isInSection = false;
    for (const std::string_view whole : platform::text::lines(file)) {
        const std::string_view line = platform::text::trimmed(whole, Space::blanks);
        if (line.starts_with('#')) {
            isInSection = isHeading(line);
            continue;
        }
        if (!isInSection) continue;
        const auto entry = entryIn(withoutInvisible(line));
        if (!entry) continue;
        std::optional<std::string>& name = names[entry->speaker];
        name.reset();
        if (!entry->name.empty()) name = platform::text::prefix(entry->name, maxNameCharacters);
    }
    return names;
}

bool hasNotes(std::string_view file) {
    const auto isHint = [](std::string_view line) {
        return std::ranges::any_of(allLanguages,
                                   [line](Language language) { return line == hint.in(language); });
    };
    const auto isDetails = [](std::string_view line) {
        return std::ranges::any_of(allLanguages, [line](Language language) {
            return line.starts_with(std::string(utterancesLabel.in(language)) + ": ") &&
                   line.ends_with(closeQuote.in(language));
        });
    };
    bool isInSection = false;
    int lastEntry = 0, lastEntryWithDetails = 0; // the speakers' numbers
    for (const std::string_view whole : platform::text::lines(file)) {
        const std::string_view trimmed = platform::text::trimmed(whole, Space::blanks);
        if (isHeading(trimmed)) {
            isInSection = true;
            continue;
        }
        if (!isInSection || trimmed.empty()) continue;
        const std::string line = withoutInvisible(trimmed);
        if (const auto entry = entryIn(line)) {
            // The user has typed more than a name. The end would be lost when the file is written again.
            if (platform::text::characterCount(entry->name) > maxNameCharacters) return true;
            if (entry->speaker <= lastEntry) return true; // a number occurs twice or out of order
            lastEntry = entry->speaker;
        } else if (isDetails(line)) {
            lastEntryWithDetails = lastEntry;
        } else if (!isHint(line)) {
            return true;
        }
    }
    // Lavena writes a line of details below each entry. If all of these lines are missing, the user has only
    // tidied up. But if just the last entry has none, the user has added that entry.
    const bool isTidiedUp = lastEntryWithDetails == 0;
    return !isTidiedUp && lastEntry > lastEntryWithDetails;
}

std::string transcriptPart(std::string_view file) {
    std::vector<std::string_view> lines = platform::text::lines(file);
    const auto heading = std::find_if(lines.begin(), lines.end(), [](std::string_view line) {
        return isHeading(platform::text::trimmed(line, Space::blanks));
    });
    lines.erase(heading, lines.end());
    return std::string(platform::text::trimmed(platform::text::joined(lines, "\n"), Space::blanksAndBreaks));
}

} // namespace lavena::SpeakerSection
