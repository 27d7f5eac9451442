#pragma once

#include "Platform/Audio/AVAudioFormat.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform {

class AVAudioPCMBuffer;

/// Reads the audio of a sound or video file from start to end. Supports WAV, FLAC, MP3, M4A, OGG, Opus and
/// whatever else the machine can decode. Most kinds of files may come through a pipe. Cancelling the task
/// ends any wait for the file with CancellationError. Not thread-safe.
class AVAudioFile {
public:
    /// Throws AudioError: fileMissing, fileUnreadable or fileUnsupported.
    explicit AVAudioFile(const Path& path);
    ~AVAudioFile();
    AVAudioFile(AVAudioFile&&) noexcept;
    AVAudioFile& operator=(AVAudioFile&&) noexcept;

    /// Returns the format in which read() delivers the frames: the file's own rate and channel count.
    const AVAudioFormat& processingFormat() const;

    /// Returns the number of frames according to the file's header. It's 0 if unknown, and may be wrong.
    std::int64_t estimatedLength() const;

    /// Returns the number of audio tracks. Only one is read: the one that players choose.
    std::size_t trackCount() const;

    /// Fills the buffer with the next `frameCount` frames, or fewer if its capacity or the rest of the file
    /// is smaller. Sets its frame length, which is 0 at the end of the file. The buffer must have the
    /// processing format. If the file can't be read further, first returns the frames before the failure. The
    /// next call then throws AudioError.
    void read(AVAudioPCMBuffer& buffer, std::size_t frameCount = SIZE_MAX);
    /// Skips the next frames.
    void skip(std::int64_t frameCount);

    /// Returns whether the file is shorter than its header says, like an incomplete copy. Call this after
    /// reading everything. Returns false if it can't be determined.
    bool isTruncated() const;

private:
    class Decoder;
    std::unique_ptr<Decoder> decoder_;
};

} // namespace platform
