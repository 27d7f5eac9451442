#pragma once

#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/SampleConverter.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

namespace platform {

/// Reads a sound file, or its part between two times, as one channel at one rate, from front to back. Half a
/// minute of it at most is in memory, whatever it says of itself. One thread at a time.
class SampleReader {
public:
    /// Makes one channel of a piece with several.
    using Mix = std::function<std::vector<float>(const AVAudioPCMBuffer&)>;

    /// Throws AudioError.
    SampleReader(const Path& path, double sampleRate, Mix mix = &AVAudioPCMBuffer::mean,
                 double startSeconds = 0, std::optional<double> endSeconds = std::nullopt);

    /// Appends the next piece. Throws AudioError when the file cannot be read further, and CancellationError.
    void read(std::vector<float>& samples);
    bool isAtEnd() const { return isAtEnd_; }
    /// At the end: the file breaks off before its sound does; see AVAudioFile.
    bool isCutShort() const { return isAtEnd_ && framesLeft_ > 0 && file_.isCutShort(); }
    /// All that is left.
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
