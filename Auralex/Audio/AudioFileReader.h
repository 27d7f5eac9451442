#pragma once

#include "Auralex/Audio/AudioInputOptions.h"
#include "Auralex/Audio/SampleConverter.h"
#include "Platform/Audio/AVAudioFile.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

namespace auralex {

/// A sound file, or its part between two times in seconds, as 16 kHz mono samples from front to back. Has
/// half a minute of the file in memory while it reads. One thread at a time.
class AudioFileReader {
public:
    /// Throws AudioError when the file can't be opened.
    explicit AudioFileReader(const platform::Path& path, AudioInputOptions::ChannelMode channelMode = {},
                             double startTime = 0, std::optional<double> endTime = std::nullopt);

    /// Appends at least the next `count` samples, or all that are left. Throws WhisperError when the file
    /// can't be read further.
    void read(std::vector<float>& samples, std::size_t count);
    bool isAtEnd() const { return isAtEnd_; }

    /// How many samples there are, if the file's header is right.
    std::size_t estimatedCount() const;

private:
    void readPiece(std::vector<float>& samples);

    platform::AVAudioFile file_;
    AudioInputOptions::ChannelMode channelMode_;
    std::int64_t framesLeft_;
    SampleConverter converter_;
    bool isAtEnd_ = false;
};

} // namespace auralex
