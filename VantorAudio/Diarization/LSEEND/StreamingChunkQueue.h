#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// Cuts a stream of frames into chunks that overlap by their context. The first left context is silence.
class StreamingChunkQueue {
public:
    /// Lengths count frames of `stride` floats. The right context may be negative, but not the sum of both.
    StreamingChunkQueue(std::int64_t chunkLength, std::int64_t leftContextLength,
                        std::int64_t rightContextLength, std::int64_t stride)
        : chunkFloats_(std::size_t(chunkLength * stride)),
          contextFloats_(std::size_t((leftContextLength + rightContextLength) * stride)),
          leftContextFloats_(std::size_t(leftContextLength * stride)) {
        buffer_.reserve(2 * (chunkFloats_ + contextFloats_));
        reset();
    }

    std::size_t unreadFloats() const { return buffer_.size() - head_; }
    std::size_t readyChunks() const {
        return unreadFloats() < contextFloats_ ? 0 : (unreadFloats() - contextFloats_) / chunkFloats_;
    }

    void append(std::span<const float> values) {
        makeRoom(values.size());
        buffer_.insert(buffer_.end(), values.begin(), values.end());
    }
    void appendSilence(std::size_t count) {
        makeRoom(count);
        buffer_.resize(buffer_.size() + count);
    }
    /// Pads the last chunk.
    void completeWithSilence() {
        const std::size_t beyond = unreadFloats() - std::min(unreadFloats(), contextFloats_);
        appendSilence((chunkFloats_ - beyond % chunkFloats_) % chunkFloats_);
    }

    /// Returns the next chunk with its context, or nothing if it isn't complete. `advance` consumes it. Valid
    /// until something is appended.
    std::span<const float> nextChunk() const { return run(std::min<std::size_t>(readyChunks(), 1)); }
    void advance(std::size_t chunks = 1) { head_ += chunks * chunkFloats_; }
    /// Returns all complete chunks as one, with the first one's left and the last one's right context.
    std::span<const float> popAllChunks() {
        const std::size_t chunks = readyChunks();
        const auto all = run(chunks);
        advance(chunks);
        return all;
    }

    void reset() {
        head_ = 0;
        buffer_.assign(leftContextFloats_, 0);
    }

private:
    /// Moves the unread floats to the front, but only if the buffer would have to grow otherwise.
    void makeRoom(std::size_t count) {
        if (buffer_.capacity() - buffer_.size() >= count) return;
        buffer_.erase(buffer_.begin(), buffer_.begin() + std::ptrdiff_t(head_));
        head_ = 0;
    }
    std::span<const float> run(std::size_t chunks) const {
        if (chunks == 0) return {};
        return std::span(buffer_).subspan(head_, chunks * chunkFloats_ + contextFloats_);
    }

    std::size_t chunkFloats_, contextFloats_, leftContextFloats_;
    std::size_t head_ = 0; ///< the first unread float
    std::vector<float> buffer_;
};

} // namespace vantor
