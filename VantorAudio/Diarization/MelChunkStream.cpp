#include "VantorAudio/Diarization/MelChunkStream.h"

#include <algorithm>
#include <stdexcept>

namespace vantor {
namespace {

constexpr std::int64_t frameRadius = 256; ///< samples on each side of a frame's middle
constexpr std::int64_t window = 400;      ///< samples, 25 ms

} // namespace

MelChunkStream::MelChunkStream(const Settings& settings) : settings_(settings) {
    if (settings.core < 1 || settings.leftContext < 0 || settings.rightContext < 0)
        throw std::invalid_argument("MelChunkStream: lengths");
    reset();
}

void MelChunkStream::reset() {
    converter_.reset();
    // The first frame's middle is the first sample, so silence fills the frame's left half. One more sample
    // is for the pre-emphasis filter, which subtracts from each sample a part of the one before.
    audioStart_ = -frameRadius - 1;
    audio_.assign(std::size_t(frameRadius + 1), 0);
    frames_.clear();
    framesStart_ = framesEnd_ = position_ = nextPosition_ = 0;
    isEnded_ = false;
}

void MelChunkStream::append(std::span<const float> samples, double rate) {
    converter_.convert(samples, rate, audio_);
}

void MelChunkStream::end() {
    converter_.finish(audio_);
    isEnded_ = true;
}

std::int64_t MelChunkStream::frameCount() const {
    const std::int64_t samples = sampleCount();
    // After the end, silence stands in for the samples that the last frames lack.
    if (isEnded_) return samples < 1 ? 0 : (samples + 2 * frameRadius - window) / hopLength + 1;
    return samples < settings_.lookAhead ? 0 : (samples - settings_.lookAhead) / hopLength + 1;
}

std::optional<MelChunkStream::Chunk> MelChunkStream::next(bool isLast) {
    const std::int64_t available = frameCount();
    if (position_ >= available) return std::nullopt;
    if (!isLast && available < position_ + settings_.core + settings_.rightContext) return std::nullopt;
    nextPosition_ = std::min(available, position_ + settings_.core);
    Chunk chunk;
    chunk.leftContext = std::min(position_, settings_.leftContext);
    chunk.rightContext = std::min(available - nextPosition_, settings_.rightContext);
    const std::int64_t first = position_ - chunk.leftContext, end = nextPosition_ + chunk.rightContext;
    chunk.length = end - first;
    computeFrames(end);
    chunk.features = std::span(frames_).subspan(std::size_t((first - framesStart_) * melFeatures),
                                                std::size_t(chunk.length * melFeatures));
    return chunk;
}

std::optional<MelChunkStream::Chunk> MelChunkStream::next(std::span<const float>& recording, double rate) {
    for (;;) {
        if (const auto chunk = next(isEnded_)) return chunk;
        if (recording.empty()) return std::nullopt;
        const auto piece =
            recording.first(std::min(recording.size(), std::size_t(settings_.core * hopLength)));
        append(piece, rate);
        recording = recording.subspan(piece.size());
        if (recording.empty()) end();
    }
}

void MelChunkStream::advance() {
    position_ = nextPosition_;
    const std::int64_t dropped = position_ - settings_.leftContext - framesStart_;
    if (dropped <= 0) return;
    frames_.erase(frames_.begin(), frames_.begin() + dropped * melFeatures);
    framesStart_ += dropped;
}

void MelChunkStream::computeFrames(std::int64_t end) {
    if (end <= framesEnd_) return;
    const std::int64_t first = framesEnd_ * hopLength - frameRadius - audioStart_;
    const std::int64_t last = std::min(std::ssize(audio_), (end - 1) * hopLength + frameRadius - audioStart_);
    // Frames that extend beyond the stream's end are padded with silence.
    const auto flat = spectrogram_.computeFlatTransposed(
        std::span(audio_).subspan(std::size_t(first), std::size_t(last - first)),
        audio_[std::size_t(first - 1)], AudioMelSpectrogram::PaddingMode::prePadded, end - framesEnd_);
    frames_.insert(frames_.end(), flat.mel.begin(), flat.mel.end());
    framesEnd_ = end;

    // Drop the samples that no later frame needs. The one directly before the next frame is kept for the
    // pre-emphasis filter. Wait until half of the buffer can go, because erasing moves all samples that
    // remain.
    const std::int64_t done = std::min(std::ssize(audio_), end * hopLength - frameRadius - 1 - audioStart_);
    if (done < std::ssize(audio_) / 2) return;
    audio_.erase(audio_.begin(), audio_.begin() + done);
    audioStart_ += done;
}

} // namespace vantor
