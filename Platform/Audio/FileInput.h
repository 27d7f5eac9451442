#pragma once

#include "Platform/System/Descriptor.h"
#include "Platform/System/Path.h"

#include <cstddef>
#include <cstdint>
#include <exception>

struct AVIOContext;

namespace platform {

/// Reads a file for the decoding library. Internal to this folder. Unlike the library's own input, it stops
/// when the task is cancelled, doesn't wait forever for a pipe without a writer, and notices if a file
/// shrinks while it's being read.
class FileInput {
public:
    /// Throws AudioError: fileMissing or fileUnreadable.
    explicit FileInput(const Path& path);
    ~FileInput();
    FileInput(const FileInput&) = delete;
    FileInput& operator=(const FileInput&) = delete;

    AVIOContext* context() const { return context_; }
    bool isTruncated() const; ///< whether it's a WAV file that is shorter than its header says
    /// Throws the exception that made reading fail, if any. The library itself only reports that reading has
    /// failed.
    void rethrowFailure() const {
        if (failure_) std::rethrow_exception(failure_);
    }

private:
    std::size_t read(std::uint8_t* buffer, std::size_t size);

    Path path_;
    const Descriptor file_;
    std::int64_t size_ = -1; ///< in bytes, at the time of opening; negative for a pipe
    std::int64_t position_ = 0;
    AVIOContext* context_ = nullptr;
    std::exception_ptr failure_;
};

} // namespace platform
