#pragma once

#include "Platform/Audio/AVAudioFormat.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <cstdint>
#include <memory>

namespace platform {

class AVAudioPCMBuffer;

/// The sound of a file, for reading: WAV, FLAC, MP3, M4A, OGG, Opus and whatever else the machine decodes,
/// the sound of a video included. One thread at a time.
class AVAudioFile {
public:
    /// Throws AudioError: fileMissing, fileUnreadable or fileUnsupported.
    explicit AVAudioFile(const Path& path);
    ~AVAudioFile();
    AVAudioFile(AVAudioFile&&) noexcept;
    AVAudioFile& operator=(AVAudioFile&&) noexcept;

    /// 32-bit float, one run a channel, at the file's own rate and channel count: what read() delivers.
    const AVAudioFormat& processingFormat() const;

    /// Exactly as many frames as reading from the start delivers. The first call decodes the whole file.
    std::int64_t length();

    /// The frames that its header promises, at no cost: 0 when it says nothing, and anything when it is
    /// wrong.
    std::int64_t estimatedLength() const;

    /// The frame that the next read() starts with.
    std::int64_t framePosition() const;
    /// Any frame of the file, in any order; beyond the end, reads deliver nothing.
    void setFramePosition(std::int64_t frame);

    /// Replaces the buffer's frames by the next `frameCount` ones, fewer when the capacity or the rest of the
    /// file is smaller, and sets its frame length: 0 at the end. The buffer has the processing format. Throws
    /// AudioError when the file cannot be read further.
    void read(AVAudioPCMBuffer& buffer, std::size_t frameCount = SIZE_MAX);

private:
    struct State;
    std::unique_ptr<State> state_;
};

} // namespace platform
