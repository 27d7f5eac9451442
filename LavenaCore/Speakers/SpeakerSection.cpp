#include "LavenaCore/Speakers/SpeakerSection.h"

#include "LavenaCore/Transcripts/TextFolding.h"
#include "Platform/Text/Characters.h"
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

constexpr std::size_t longestFirstText = 80;
constexpr std::size_t longestName = 60;

/// In either language, whichever wrote the file.
bool isHeading(std::string_view trimmedLine) {
    if (!trimmedLine.starts_with("## ")) return false;
    const std::string heading =
        TextFolding::fold(platform::text::trimmed(trimmedLine.substr(3), Space::blanks));
    return heading == "rozmowcy" || heading == "speakers";
}

/// Group 1 is the speaker's number, group 2 what follows "=".
std::optional<platform::Regex::Match> entryIn(std::string_view trimmedLine) {
    static const platform::Regex pattern(
        R"(^(?:[-*+]\s+)?\**(?:rozm[oó]wca|speaker)\s+(\d{1,3})\**\s*=\s*(.*)$)", {.ignoreCase = true});
    try {
        return pattern.first(trimmedLine);
    } catch (const platform::RegexError&) {
        return std::nullopt; // a line of megabytes is no entry, and costs no other line its name
    }
}

std::string duration(double seconds) {
    if (seconds < 60) return fmt::format("{:.0f} s", std::max(std::round(seconds), 1.0));
    return fmt::format("{:.0f} min", std::round(seconds / 60));
}

/// People put names in quotation marks and in bold.
std::string withoutDecoration(std::string_view text) {
    const auto isDecoration = [](char32_t codePoint) {
        return platform::text::isSpace(codePoint, Space::blanks) ||
               std::u32string_view(U"*_`\"„”“'").find(codePoint) != std::u32string_view::npos;
    };
    const std::u32string all = platform::utf8::codePoints(text);
    const auto begin = std::find_if_not(all.begin(), all.end(), isDecoration);
    const auto end = std::find_if_not(all.rbegin(), std::make_reverse_iterator(begin), isDecoration).base();
    return platform::utf8::fromCodePoints(std::u32string_view(begin, end));
}

} // namespace

const Labels& Labels::polish() {
    static const Labels labels{
        "Rozmówcy",
        "Rozmówca",
        "Wpisz imię po znaku =, zapisz plik. To samo imię przy dwóch numerach łączy ich w jedną osobę.",
        "wypowiedzi",
        "ok.",
        "pierwsza",
        "„",
        "”",
    };
    return labels;
}

const Labels& Labels::english() {
    static const Labels labels{
        "Speakers",
        "Speaker",
        "Type a name after =, then save the file. The same name on two numbers merges them into one person.",
        "utterances",
        "about",
        "first",
        "\"",
        "\"",
    };
    return labels;
}

std::string markdown(const std::vector<MeetingSpeakers::Summary>& summaries,
                     const std::map<int, std::string>& names, const Labels& labels) {
    std::string text = "## " + labels.heading + "\n\n" + labels.hint + "\n";
    for (const MeetingSpeakers::Summary& summary : summaries) {
        text += fmt::format("\n- {} {} =", labels.speaker, summary.speaker);
        if (const auto name = names.find(summary.speaker); name != names.end()) text += " " + name->second;
        std::string first = platform::text::joined(platform::text::lines(summary.first), " ");
        if (platform::text::characterCount(first) > longestFirstText)
            first = std::string(platform::text::prefix(first, longestFirstText - 1)) + "…";
        text +=
            fmt::format("\n  {}: {} · {} {} · {}: {}{}{}\n", labels.utterances, summary.pieces, labels.about,
                        duration(summary.seconds), labels.first, labels.openQuote, first, labels.closeQuote);
    }
    return text;
}

std::map<int, std::optional<std::string>> names(std::string_view file) {
    std::map<int, std::optional<std::string>> names;
    bool isInside = false;
    for (const std::string_view whole : platform::text::lines(file)) {
        const std::string_view line = platform::text::trimmed(whole, Space::blanks);
        if (line.starts_with('#')) {
            isInside = isHeading(line);
            continue;
        }
        if (!isInside) continue;
        const auto match = entryIn(line);
        if (!match) continue;
        const auto number = platform::numbers::parseInteger(match->groups[0]->in(line));
        if (!number) continue; // digits of another script
        const std::string name = withoutDecoration(match->groups[1]->in(line));
        std::optional<std::string>& known = names[static_cast<int>(*number)];
        known.reset();
        if (!name.empty()) known = platform::text::prefix(name, longestName);
    }
    return names;
}

bool hasNotes(std::string_view file) {
    const auto isWritten = [](std::string_view line, const Labels& labels) {
        return line == labels.hint || line.starts_with(labels.utterances + ": ");
    };
    bool isInside = false;
    for (const std::string_view whole : platform::text::lines(file)) {
        const std::string_view line = platform::text::trimmed(whole, Space::blanks);
        if (isHeading(line))
            isInside = true;
        else if (isInside && !line.empty() && !isWritten(line, Labels::polish()) &&
                 !isWritten(line, Labels::english()) && !entryIn(line))
            return true;
    }
    return false;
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
