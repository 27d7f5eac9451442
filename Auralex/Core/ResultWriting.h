#pragma once

#include "Auralex/Models/TranscriptionResult.h"
#include "Platform/System/Path.h"

#include <string>
#include <string_view>
#include <utility>

namespace auralex {

/// Saves results in a folder, which must exist.
class ResultWriting {
public:
    explicit ResultWriting(platform::Path outputDir) : outputDir(std::move(outputDir)) {}
    virtual ~ResultWriting() = default;

    /// Writes or replaces the file `name` with the format's own extension. The value is the file's address;
    /// never throws.
    Outcome<std::string> write(const TranscriptionResult& result, const std::string& name) const;

    /// "01:02:05,250"; without hours below one, unless they are always wanted. Milliseconds are cut off.
    static std::string formatTime(float seconds, bool alwaysIncludeHours, std::string_view decimalMarker);
    /// One subtitle, numbered, as SRT files have it.
    static std::string formatSegment(int index, float start, float end, std::string_view text);
    /// The same as WebVTT files have it.
    static std::string formatTiming(float start, float end, std::string_view text);

    const platform::Path outputDir;

protected:
    virtual std::string extension() const = 0;
    virtual std::string content(const TranscriptionResult& result) const = 0;
};

class WriteJSON : public ResultWriting {
public:
    using ResultWriting::ResultWriting;

protected:
    std::string extension() const override { return ".json"; }
    std::string content(const TranscriptionResult& result) const override;
};

/// Subtitles: a block for each word where words have times, else for each segment.
class WriteSRT : public ResultWriting {
public:
    using ResultWriting::ResultWriting;

protected:
    std::string extension() const override { return ".srt"; }
    std::string content(const TranscriptionResult& result) const override;
};

/// The same for the web.
class WriteVTT : public ResultWriting {
public:
    using ResultWriting::ResultWriting;

protected:
    std::string extension() const override { return ".vtt"; }
    std::string content(const TranscriptionResult& result) const override;
};

} // namespace auralex
