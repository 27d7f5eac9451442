#pragma once

#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/Audio/SampleConverter.h"

#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

namespace platform {

/// Reads a sound file, or a part of it, from start to end, as mono with the given sample rate. Reads pieces
/// of at most half a minute, to save memory. Not thread-safe.
class SampleReader {
public:
    /// Mixes a piece down to one channel.
    using Mix = std::function<std::vector<float>(const AVAudioPCMBuffer&)>;

    /// Reads from `startSeconds` to `endSeconds`; by default, the whole file. Throws AudioError.
    SampleReader(const Path& path, double sampleRate, Mix mix = &AVAudioPCMBuffer::mean,
                 double startSeconds = 0, std::optional<double> endSeconds = std::nullopt);

    /// Appends the next piece. Throws AudioError if the file cannot be read further, or CancellationError.
    void read(std::vector<float>& samples);
    bool isAtEnd() const { return isAtEnd_; }
    /// Returns whether the file is incomplete, once everything has been read; see AVAudioFile.
    bool isTruncated() const {
        const bool endedEarly = isAtEnd_ && framesToRead_ > 0;
        return endedEarly && file_.isTruncated();
    }
    /// Returns everything that hasn't been read yet.
    std::vector<float> readAll();

    const AVAudioFile& file() const { return file_; }

private:
    AVAudioFile file_;
    Mix mix_;
    SampleConverter converter_;
    std::int64_t framesToSkip_; ///< before the first frame to be read
    std::int64_t framesToRead_; ///< as many as were asked for, even if the file has fewer
    bool isAtEnd_ = false;
};

} // namespace platform
