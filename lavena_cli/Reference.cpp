#include "lavena_cli/Reference.h"

#include "Platform/System/Files.h"
#include "Platform/Text/Numbers.h"
#include "Platform/Text/Utf8.h"
#include "Platform/Text/WhiteSpace.h"

namespace lavena::cli {

Reference parseReference(std::string_view text) {
    using platform::numbers::parseDecimal, platform::text::split;
    constexpr std::string_view byteOrderMark = "\xEF\xBB\xBF";
    if (text.starts_with(byteOrderMark)) text.remove_prefix(byteOrderMark.size());
    Reference reference;
    for (std::string_view line : split(text, "\n")) {
        if (line.starts_with('#')) continue;
        if (line.ends_with('\r')) line.remove_suffix(1);
        auto fields = split(line, " ");
        std::erase(fields, "");
        if (fields.size() < 3) continue;
        const auto start = parseDecimal(fields[0], /*allowPlus=*/true);
        const auto end = parseDecimal(fields[1], /*allowPlus=*/true);
        if (start && end) reference.push_back({*start, *end, std::string(fields[2])});
    }
    return reference;
}

std::optional<Reference> readReference(const platform::Path& file) {
    try {
        const std::string text = platform::files::read(file);
        return platform::utf8::isValid(text) ? std::optional(parseReference(text)) : std::nullopt;
    } catch (const platform::FileError&) {
        return std::nullopt;
    }
}

std::string_view soleSpeaker(const Reference& reference, double seconds) {
    std::string_view speaker;
    for (const LabelledSegment& entry : reference) {
        if (seconds < entry.start || seconds >= entry.end || entry.label == speaker) continue;
        if (!speaker.empty()) return "";
        speaker = entry.label;
    }
    return speaker;
}

} // namespace lavena::cli
