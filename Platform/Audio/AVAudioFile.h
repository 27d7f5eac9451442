#pragma once

#include "Platform/Audio/AVAudioFormat.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform {

class AVAudioPCMBuffer;

/// The sound of a file, from front to back: WAV, FLAC, MP3, M4A, OGG, Opus and whatever else the machine
/// decodes, the sound of a video included. It may be a pipe. Cancelling the task ends every wait for it with
/// CancellationError. One thread at a time.
class AVAudioFile {
public:
    /// Throws AudioError: fileMissing, fileUnreadable or fileUnsupported.
    explicit AVAudioFile(const Path& path);
    ~AVAudioFile();
    AVAudioFile(AVAudioFile&&) noexcept;
    AVAudioFile& operator=(AVAudioFile&&) noexcept;

    /// The file's own rate and channel count: what read() delivers.
    const AVAudioFormat& processingFormat() const;

    /// The frames that its header promises: 0 when it says nothing, and anything when it is wrong.
    std::int64_t estimatedLength() const;

    /// The sound tracks in it. One is read: the one that players take.
    std::size_t trackCount() const;

    /// Replaces the buffer's frames by the next `frameCount` ones, fewer when the capacity or the rest of the
    /// file is smaller, and sets its frame length: 0 at the end. The buffer has the processing format. Throws
    /// AudioError when the file cannot be read further, also because it was cut meanwhile; what stands before
    /// that comes first.
    void read(AVAudioPCMBuffer& buffer, std::size_t frameCount = SIZE_MAX);
    /// Leaves the next frames out.
    void skip(std::int64_t frameCount);

    /// Once all is read: the file promised more, as one does that was copied in part. False where nobody can
    /// tell.
    bool isCutShort() const;

private:
    class Decoder;
    std::unique_ptr<Decoder> decoder_;
};

} // namespace platform
