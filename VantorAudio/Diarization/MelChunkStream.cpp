#include "VantorAudio/Diarization/MelChunkStream.h"

#include <algorithm>
#include <stdexcept>

namespace vantor {
namespace {

constexpr std::int64_t frameRadius = 256;  ///< samples on each side of a frame's middle
constexpr std::int64_t windowLength = 400; ///< samples in a frame's centre; the others are multiplied by 0

} // namespace

MelChunkStream::MelChunkStream(const Settings& settings) : settings_(settings) {
    if (settings.core < 1 || settings.leftContext < 0 || settings.rightContext < 0)
        throw std::invalid_argument("MelChunkStream: invalid lengths");
    reset();
}

void MelChunkStream::reset() {
    converter_.reset();
    // The first frame's middle is the first sample, so silence fills the frame's left half. One more sample
    // is for the pre-emphasis filter, which subtracts from each sample a part of the one before.
    audioStart_ = -frameRadius - 1;
    audio_.assign(std::size_t(frameRadius + 1), 0);
    frames_.clear();
    framesStart_ = framesEnd_ = coreStart_ = nextCoreStart_ = 0;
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
    if (isEnded_) {
        const std::int64_t padded = samples + 2 * frameRadius; // with the silence before and after the stream
        return samples < 1 ? 0 : (padded - windowLength) / hopLength + 1;
    }
    const std::int64_t needed = settings_.samplesAfterFrameMiddle;
    return samples < needed ? 0 : (samples - needed) / hopLength + 1;
}

std::optional<MelChunkStream::Chunk> MelChunkStream::next(bool allowIncomplete) {
    const std::int64_t available = frameCount();
    if (coreStart_ >= available) return std::nullopt;
    const bool isComplete = available >= coreStart_ + settings_.core + settings_.rightContext;
    if (!isComplete && !allowIncomplete) return std::nullopt;
    nextCoreStart_ = std::min(available, coreStart_ + settings_.core); // `advance` moves on to it
    Chunk chunk;
    chunk.leftContext = std::min(coreStart_, settings_.leftContext);
    chunk.rightContext = std::min(available - nextCoreStart_, settings_.rightContext);
    const std::int64_t first = coreStart_ - chunk.leftContext, end = nextCoreStart_ + chunk.rightContext;
    chunk.length = end - first;
    computeFrames(end);
    chunk.features = std::span(frames_).subspan(std::size_t((first - framesStart_) * melFeatures),
                                                std::size_t(chunk.length * melFeatures));
    return chunk;
}

std::optional<MelChunkStream::Chunk> MelChunkStream::next(std::span<const float>& recording, double rate) {
    auto chunk = next(/*allowIncomplete=*/isEnded_);
    while (!chunk && !recording.empty()) {
        const auto coreSamples = std::size_t(settings_.core * hopLength); // a chunk without its contexts
        const auto piece = recording.first(std::min(recording.size(), coreSamples));
        append(piece, rate);
        recording = recording.subspan(piece.size());
        if (recording.empty()) end(); // that was the last piece
        chunk = next(/*allowIncomplete=*/isEnded_);
    }
    return chunk;
}

void MelChunkStream::advance() {
    coreStart_ = nextCoreStart_;
    const std::int64_t dropped = coreStart_ - settings_.leftContext - framesStart_;
    if (dropped <= 0) return;
    frames_.erase(frames_.begin(), frames_.begin() + dropped * melFeatures);
    framesStart_ += dropped;
}

void MelChunkStream::computeFrames(std::int64_t end) {
    if (end <= framesEnd_) return;
    // Returns where a frame begins in `audio_`.
    const auto startOf = [&](std::int64_t frame) { return frame * hopLength - frameRadius - audioStart_; };
    const std::int64_t first = startOf(framesEnd_);
    const std::int64_t last = std::min(std::ssize(audio_), startOf(end - 1) + 2 * frameRadius);
    const float sampleBefore = audio_[std::size_t(first - 1)]; // for the pre-emphasis filter
    // `audio_` already has the silence before the stream. Silence after its end is added if frames need it.
    const auto flat = spectrogram_.computeFlatTransposed(
        std::span(audio_).subspan(std::size_t(first), std::size_t(last - first)), sampleBefore,
        AudioMelSpectrogram::PaddingMode::prePadded, end - framesEnd_);
    frames_.insert(frames_.end(), flat.mel.begin(), flat.mel.end());
    framesEnd_ = end;

    // Drop the samples that no later frame needs, except the last one for the pre-emphasis filter. Wait until
    // half of the buffer can go, because erasing moves the rest.
    const std::int64_t done = std::min(std::ssize(audio_), startOf(end) - 1);
    if (done < std::ssize(audio_) / 2) return;
    audio_.erase(audio_.begin(), audio_.begin() + done);
    audioStart_ += done;
}

} // namespace vantor
