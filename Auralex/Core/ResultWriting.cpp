#include "Auralex/Core/ResultWriting.h"

#include "Platform/Net/Url.h"
#include "Platform/System/Files.h"
#include "Platform/Text/Numbers.h"

#include <fmt/format.h>

#include <cmath>

namespace auralex {

namespace {

/// Calls `write(start, end, text)` for each word or, in a segment without words, for the whole segment.
template<class Write>
void forEachSubtitle(const TranscriptionResult& result, Write write) {
    for (const TranscriptionSegment& segment : result.segments.get()) {
        if (segment.words && !segment.words->empty())
            for (const WordTiming& word : *segment.words) write(word.start, word.end, word.word);
        else
            write(segment.start, segment.end, segment.text);
    }
}

} // namespace

Outcome<std::string> ResultWriting::write(const TranscriptionResult& result, const std::string& name) const {
    return Outcome<std::string>::of([&] {
        const platform::Path file = std::filesystem::absolute(outputDir / (name + extension()));
        platform::files::write(file, content(result));
        return platform::Url::ofFile(file.string());
    });
}

std::string ResultWriting::formatTime(float seconds, bool alwaysIncludeHours,
                                      std::string_view decimalMarker) {
    const auto whole = [](float value) { return platform::numbers::truncated(value).value_or(0); };
    const std::int64_t hours = whole(seconds / 3600);
    const std::string rest = fmt::format("{:02}:{:02}{}{:03}", whole(std::fmod(seconds, 3600.0f) / 60),
                                         whole(std::fmod(seconds, 60.0f)), decimalMarker,
                                         whole((seconds - std::floor(seconds)) * 1000));
    return alwaysIncludeHours || hours > 0 ? fmt::format("{:02}:{}", hours, rest) : rest;
}

std::string ResultWriting::formatSegment(int index, float start, float end, std::string_view text) {
    return fmt::format("{}\n{} --> {}\n{}\n\n", index, formatTime(start, /*alwaysIncludeHours=*/true, ","),
                       formatTime(end, /*alwaysIncludeHours=*/true, ","), text);
}

std::string ResultWriting::formatTiming(float start, float end, std::string_view text) {
    return fmt::format("{} --> {}\n{}\n\n", formatTime(start, /*alwaysIncludeHours=*/false, "."),
                       formatTime(end, /*alwaysIncludeHours=*/false, "."), text);
}

std::string WriteJSON::content(const TranscriptionResult& result) const {
    return result.toJson().write({.pretty = true});
}

std::string WriteSRT::content(const TranscriptionResult& result) const {
    std::string text;
    int number = 0;
    forEachSubtitle(result, [&](float start, float end, const std::string& words) {
        text += formatSegment(++number, start, end, words);
    });
    return text;
}

std::string WriteVTT::content(const TranscriptionResult& result) const {
    std::string text = "WEBVTT\n\n";
    forEachSubtitle(result, [&](float start, float end, const std::string& words) {
        text += formatTiming(start, end, words);
    });
    return text;
}

} // namespace auralex
