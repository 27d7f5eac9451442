#pragma once

#include "Auralex/Audio/AudioInputOptions.h"
#include "Platform/Audio/AVAudioConverter.h"
#include "Platform/Audio/AVAudioFile.h"
#include "Platform/Audio/AVAudioPCMBuffer.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

namespace auralex {

/// A sound file, or its part between two times in seconds, as 16 kHz mono samples from front to back. It is
/// one conversion: there are no seams between the reads. Keeps half a minute of the file in memory. One
/// thread at a time.
class AudioFileReader {
public:
    /// Throws AudioError when the file can't be opened.
    explicit AudioFileReader(const platform::Path& path, AudioInputOptions::ChannelMode channelMode = {},
                             double startTime = 0, std::optional<double> endTime = std::nullopt);

    /// Appends the next samples, fewer than `count` only at the end. Throws WhisperError when the file can't
    /// be read further.
    void read(std::vector<float>& samples, std::size_t count);
    bool isAtEnd() const { return isAtEnd_; }

    /// How many samples there are, if the file's header is right.
    std::size_t estimatedCount() const;

private:
    platform::AVAudioConverter::Input nextPiece();

    platform::AVAudioFile file_;
    AudioInputOptions::ChannelMode channelMode_;
    std::int64_t framesLeft_;
    std::optional<platform::AVAudioPCMBuffer> piece_; ///< what the converter is reading
    platform::AVAudioConverter converter_;
    bool isAtEnd_ = false;
};

} // namespace auralex
