#pragma once

#include "Platform/Audio/AVAudioFormat.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform {

class AVAudioPCMBuffer;

/// Decodes the audio of a file from start to end: WAV, FLAC, MP3, M4A, OGG, Opus and whatever else the
/// machine can decode, including the audio of a video. The file may be a pipe. Cancelling the task ends any
/// wait for the file with CancellationError. Not thread-safe.
class AVAudioFile {
public:
    /// Throws AudioError: fileMissing, fileUnreadable or fileUnsupported.
    explicit AVAudioFile(const Path& path);
    ~AVAudioFile();
    AVAudioFile(AVAudioFile&&) noexcept;
    AVAudioFile& operator=(AVAudioFile&&) noexcept;

    /// The file's own rate and channel count, in which read() delivers the frames.
    const AVAudioFormat& processingFormat() const;

    /// The number of frames according to the header: 0 if unknown, and possibly wrong.
    std::int64_t estimatedLength() const;

    /// The number of audio tracks. Only one is read: the one that players choose.
    std::size_t trackCount() const;

    /// Replaces the buffer's contents with the next `frameCount` frames, or fewer if its capacity or the rest
    /// of the file is smaller, and sets its frame length: 0 at the end. The buffer must have the processing
    /// format. Throws AudioError if the file cannot be read further, for example because it has since been
    /// truncated, but returns the frames before the failure first.
    void read(AVAudioPCMBuffer& buffer, std::size_t frameCount = SIZE_MAX);
    /// Skips the next frames.
    void skip(std::int64_t frameCount);

    /// After everything has been read: whether the file promised more, as an incomplete copy does. False if
    /// that cannot be determined.
    bool isTruncated() const;

private:
    class Decoder;
    std::unique_ptr<Decoder> decoder_;
};

} // namespace platform
