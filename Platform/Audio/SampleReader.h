#pragma once

#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/SampleConverter.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

namespace platform {

/// Reads a sound file, or a part of it, from start to end, as mono with the given sample rate. Holds at most
/// half a minute in memory, whatever the header says. Not thread-safe.
class SampleReader {
public:
    /// Mixes a piece down to one channel.
    using Mix = std::function<std::vector<float>(const AVAudioPCMBuffer&)>;

    /// Throws AudioError.
    SampleReader(const Path& path, double sampleRate, Mix mix = &AVAudioPCMBuffer::mean,
                 double startSeconds = 0, std::optional<double> endSeconds = std::nullopt);

    /// Appends the next piece. Throws AudioError if the file cannot be read further, or CancellationError.
    void read(std::vector<float>& samples);
    bool isAtEnd() const { return isAtEnd_; }
    /// At the end: whether the file is incomplete; see AVAudioFile.
    bool isTruncated() const { return isAtEnd_ && framesLeft_ > 0 && file_.isTruncated(); }
    /// Reads the rest.
    std::vector<float> readAll();

    const AVAudioFile& file() const { return file_; }

private:
    AVAudioFile file_;
    Mix mix_;
    SampleConverter converter_;
    std::int64_t framesToSkip_, framesLeft_;
    bool isAtEnd_ = false;
};

} // namespace platform
