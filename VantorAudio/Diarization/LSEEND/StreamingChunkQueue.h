#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace vantor {

/// Cuts a stream of frames into chunks. Each chunk comes with a context on both sides, which repeats frames
/// of its neighbours. Silence serves as the left context of the first chunk.
class StreamingChunkQueue {
public:
    /// Lengths are in frames, which have `stride` floats each. If the caller doesn't need the last frames of
    /// a chunk, the right context is negative: minus the number of frames to leave out. Both contexts
    /// together must not have a negative length.
    StreamingChunkQueue(std::int64_t chunkLength, std::int64_t leftContextLength,
                        std::int64_t rightContextLength, std::int64_t stride)
        : chunkFloats_(std::size_t(chunkLength * stride)),
          bothContextsFloats_(std::size_t((leftContextLength + rightContextLength) * stride)),
          leftContextFloats_(std::size_t(leftContextLength * stride)) {
        buffer_.reserve(2 * (chunkFloats_ + bothContextsFloats_));
        reset();
    }

    std::size_t unreadFloats() const { return buffer_.size() - head_; }
    std::size_t readyChunks() const { return unreadWithoutContext() / chunkFloats_; }

    void append(std::span<const float> values) {
        makeRoom(values.size());
        buffer_.insert(buffer_.end(), values.begin(), values.end());
    }
    void appendSilence(std::size_t count) {
        makeRoom(count);
        buffer_.resize(buffer_.size() + count);
    }
    /// Appends silence until the last chunk is complete.
    void completeWithSilence() {
        const std::size_t incomplete = unreadWithoutContext() % chunkFloats_;
        if (incomplete > 0) appendSilence(chunkFloats_ - incomplete);
    }

    /// Returns the next chunk with its context, or nothing if it isn't complete. The result is valid until
    /// something is appended. `advance` moves on to the following chunk.
    std::span<const float> nextChunk() const { return joinedChunks(std::min<std::size_t>(readyChunks(), 1)); }
    void advance(std::size_t chunks = 1) { head_ += chunks * chunkFloats_; }
    /// Removes and returns all complete chunks as one, with the left context of the first and the right
    /// context of the last one.
    std::span<const float> popAllChunks() {
        const std::size_t chunks = readyChunks();
        const auto all = joinedChunks(chunks);
        advance(chunks);
        return all;
    }

    void reset() {
        head_ = 0;
        buffer_.assign(leftContextFloats_, 0);
    }

private:
    std::size_t unreadWithoutContext() const {
        return unreadFloats() < bothContextsFloats_ ? 0 : unreadFloats() - bothContextsFloats_;
    }
    /// Moves the unread floats to the front, but only if the buffer would have to grow otherwise.
    void makeRoom(std::size_t count) {
        if (buffer_.capacity() - buffer_.size() >= count) return;
        buffer_.erase(buffer_.begin(), buffer_.begin() + std::ptrdiff_t(head_));
        head_ = 0;
    }
    /// Returns the next `count` chunks as one, with the context around them.
    std::span<const float> joinedChunks(std::size_t count) const {
        if (count == 0) return {};
        return std::span(buffer_).subspan(head_, count * chunkFloats_ + bothContextsFloats_);
    }

    std::size_t chunkFloats_, bothContextsFloats_, leftContextFloats_;
    std::size_t head_ = 0; ///< the first unread float
    std::vector<float> buffer_;
};

} // namespace vantor
