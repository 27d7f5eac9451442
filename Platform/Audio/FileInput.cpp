#include "Platform/Audio/FileInput.h"

#include "Platform/Audio/AudioError.h"
#include "Platform/Audio/WavLength.h"
#include "Platform/System/Date.h"
#include "Platform/System/Files.h"
#include "Platform/Tasks/Cancellation.h"

#include <array>
#include <cerrno>
#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

extern "C" {
#include <libavformat/avformat.h>
}

namespace platform {

namespace {

constexpr int bufferSize = 1 << 15;
constexpr double patience = 10; ///< seconds to wait for a pipe's writer

AudioError unreadable(const Path& path, int number) {
    if (number == ENOENT) return {AudioError::Case::fileMissing, "There is no file " + path.string() + "."};
    return {AudioError::Case::fileUnreadable, FileError("read", path, number).what()};
}

} // namespace

FileInput::FileInput(const Path& path)
    : path_(path), file_(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)) {
    struct stat status {};
    if (file_.get() < 0 || fstat(file_.get(), &status) != 0) throw unreadable(path, errno);
    if (S_ISDIR(status.st_mode)) throw unreadable(path, EISDIR);
    if (S_ISREG(status.st_mode)) size_ = status.st_size;

    const auto readPacket = [](void* self, std::uint8_t* buffer, int size) {
        auto& input = *static_cast<FileInput*>(self);
        try {
            const auto count = static_cast<int>(input.read(buffer, static_cast<std::size_t>(size)));
            return count > 0 ? count : AVERROR_EOF;
        } catch (...) {
            input.failure_ = std::current_exception();
            return AVERROR_EXIT;
        }
    };
    const auto seek = [](void* self, std::int64_t offset, int whence) {
        auto& input = *static_cast<FileInput*>(self);
        if (whence & AVSEEK_SIZE) return input.size_;
        const std::int64_t position = lseek(input.file_.get(), offset, whence & ~AVSEEK_FORCE);
        if (position < 0) return std::int64_t{AVERROR(errno)};
        input.position_ = position;
        return position;
    };
    // Without a function to seek, the library knows that it's a pipe.
    context_ = avio_alloc_context(static_cast<unsigned char*>(av_malloc(bufferSize)), bufferSize, 0, this,
                                  readPacket, nullptr, size_ < 0 ? nullptr : +seek);
}

FileInput::~FileInput() {
    av_freep(&context_->buffer);
    avio_context_free(&context_);
}

bool FileInput::isTruncated() const {
    std::array<char, 8> head{};
    return size_ >= 0 && pread(file_.get(), head.data(), head.size(), 0) == std::ssize(head) &&
           isWavTruncated({head.data(), head.size()}, static_cast<std::uint64_t>(size_));
}

std::size_t FileInput::read(std::uint8_t* buffer, std::size_t size) {
    for (const double start = clocks::steadySeconds();;) {
        checkCancellation();
        const ssize_t count = ::read(file_.get(), buffer, size);
        if (count > 0) {
            position_ += count;
            return static_cast<std::size_t>(count);
        }
        if (count < 0 && errno != EAGAIN && errno != EINTR) throw unreadable(path_, errno);
        if (count == 0 && position_ < size_)
            throw AudioError(AudioError::Case::fileUnreadable,
                             path_.string() + " was truncated while it was being read.");
        const bool isPipe = size_ < 0;
        if (count == 0 && (!isPipe || position_ > 0)) return 0;

        // This is a pipe without data. Until another program opens it for writing, read() returns 0, as at
        // the end. So wait up to 100 ms, and end only if the writer has closed the pipe.
        pollfd pipe{file_.get(), POLLIN, 0};
        if (poll(&pipe, 1, 100) > 0 && !(pipe.revents & POLLIN)) return 0;
        if (count == 0 && clocks::steadySeconds() - start > patience)
            throw AudioError(AudioError::Case::fileUnreadable,
                             "No program is writing to the pipe " + path_.string() + ".");
    }
}

} // namespace platform
