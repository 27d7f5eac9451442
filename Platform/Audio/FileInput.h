#pragma once

#include "Platform/System/Descriptor.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <cstdint>
#include <exception>

struct AVIOContext;

namespace platform {

/// What the decoding library reads a file through; for the sources of this folder. Unlike the library's own
/// way it gives up when the task is cancelled, doesn't wait for good at a pipe that nobody writes to, and
/// knows a file that was cut while it was read from one that ends there.
class FileInput {
public:
    /// Throws AudioError: fileMissing or fileUnreadable.
    explicit FileInput(const Path& path);
    ~FileInput();
    FileInput(const FileInput&) = delete;
    FileInput& operator=(const FileInput&) = delete;

    AVIOContext* context() const { return context_; }
    bool isCutShort() const; ///< a WAV file that is shorter than it says
    /// The library only tells that reading failed: throws why, if it did.
    void rethrowFailure() const {
        if (failure_) std::rethrow_exception(failure_);
    }

private:
    std::size_t read(std::uint8_t* buffer, std::size_t size);

    Path path_;
    const Descriptor file_;
    std::int64_t size_ = -1; ///< when it was opened; below 0: a pipe
    std::int64_t position_ = 0;
    AVIOContext* context_ = nullptr;
    std::exception_ptr failure_;
};

} // namespace platform
