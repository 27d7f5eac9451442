#pragma once

#include "Auralex/Models/TranscriptionResult.h"
#include "Platform/System/Path.h"

#include <string>
#include <string_view>
#include <utility>

namespace auralex {

/// Saves transcription results as files in a folder, which must exist. Each subclass writes one format.
class ResultWriting {
public:
    explicit ResultWriting(platform::Path outputDir) : outputDir(std::move(outputDir)) {}
    virtual ~ResultWriting() = default;

    /// Writes or replaces the file `name` plus the format's extension. Returns the file's URL; never throws.
    Outcome<std::string> write(const TranscriptionResult& result, const std::string& name) const;

    /// Formats a time as "01:02:05,250". Times below one hour become "02:05,250", unless `alwaysIncludeHours`
    /// is true. Never rounds up.
    static std::string formatTime(float seconds, bool alwaysIncludeHours, std::string_view decimalMarker);
    /// Returns a complete subtitle in SRT format: its number, its times and its text.
    static std::string formatSegment(int index, float start, float end, std::string_view text);
    /// Returns a complete subtitle in WebVTT format, despite the name: its times and its text.
    static std::string formatTiming(float start, float end, std::string_view text);

    const platform::Path outputDir;

protected:
    virtual std::string extension() const = 0;
    virtual std::string content(const TranscriptionResult& result) const = 0;
};

/// Writes the whole result as JSON.
class WriteJSON : public ResultWriting {
public:
    using ResultWriting::ResultWriting;

protected:
    std::string extension() const override { return ".json"; }
    std::string content(const TranscriptionResult& result) const override;
};

/// Writes SRT subtitles: one for each word if words have times, otherwise one for each segment.
class WriteSRT : public ResultWriting {
public:
    using ResultWriting::ResultWriting;

protected:
    std::string extension() const override { return ".srt"; }
    std::string content(const TranscriptionResult& result) const override;
};

/// Writes WebVTT subtitles: one for each word if words have times, otherwise one for each segment.
class WriteVTT : public ResultWriting {
public:
    using ResultWriting::ResultWriting;

protected:
    std::string extension() const override { return ".vtt"; }
    std::string content(const TranscriptionResult& result) const override;
};

} // namespace auralex
