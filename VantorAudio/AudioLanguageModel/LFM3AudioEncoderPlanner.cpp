#include "VantorAudio/AudioLanguageModel/LFM3AudioEncoderPlanner.h"

#include <algorithm>

namespace vantor {

std::vector<LFM3AudioEncoderCall> LFM3AudioEncoderPlanner::push(const LFM3AudioMelBuffer& mel, bool isFinal) {
    if (isFinished_) return {};
    isFinished_ = isFinal;
    pending_.append(mel);
    const std::int64_t perCall = framesPerRow * tokensPerCall_;
    std::vector<LFM3AudioEncoderCall> calls;
    std::int64_t done = 0;
    // In the final push, the last call is created below, even if its frames fill it exactly.
    for (; pending_.frames - done >= perCall + (isFinal ? 1 : 0); done += perCall)
        calls.push_back(makeCall(pending_.columns(done, done + perCall)));
    pending_ = pending_.columns(done, pending_.frames);
    if (isFinal && (pending_.frames > 0 || calls.empty())) calls.push_back(makeCall(pending_));
    return calls;
}

LFM3AudioEncoderCall LFM3AudioEncoderPlanner::makeCall(const LFM3AudioMelBuffer& mel) {
    LFM3AudioEncoderCall call;
    const std::int64_t frames = framesPerRow * (tokensPerCall_ + 1);
    call.mel.resize(std::size_t(LFM3AudioMelBuffer::bands * frames));
    for (std::int64_t i = 0; i < LFM3AudioMelBuffer::bands; ++i) {
        const auto row = call.mel.begin() + i * frames;
        std::copy_n(context_.band(i).begin(), context_.frames, row);
        std::copy_n(mel.band(i).begin(), mel.frames, row + framesPerRow);
    }
    call.m1 = stageMask(2, mel.frames);
    call.m2 = stageMask(4, mel.frames);

    // Each new row has a line in the mask. Its columns stand for the 31 earlier rows, followed by the new
    // ones. A row attends to itself and the 31 rows before it. -30000 is so low that the encoder ignores a
    // row.
    constexpr float masked = -30000;
    const std::int64_t columns = fifo + tokensPerCall_, cached = std::min(fifo, rowCount_);
    call.mask.assign(std::size_t(tokensPerCall_ * columns), masked);
    for (std::int64_t row = 0; row < tokensPerCall_; ++row) {
        const auto start = call.mask.begin() + row * columns;
        std::fill(start + std::max(fifo - cached, row), start + fifo + row + 1, 0.0f);
    }

    call.outputRows = (mel.frames + framesPerRow - 1) / framesPerRow;
    rowCount_ += call.outputRows;
    if (mel.frames >= framesPerRow) // otherwise this was the last call
        context_ = mel.columns(mel.frames - framesPerRow, mel.frames);
    return call;
}

/// Returns a mask for the encoder: one value per `framesPerStep` frames, 1 for audio and 0 for padding. It
/// begins with the 8 frames before the call.
std::vector<float> LFM3AudioEncoderPlanner::stageMask(std::int64_t framesPerStep, std::int64_t frames) const {
    std::vector<float> mask(std::size_t(framesPerRow * (tokensPerCall_ + 1) / framesPerStep));
    const std::int64_t start = (framesPerRow - context_.frames) / framesPerStep;
    std::fill_n(mask.begin() + start, (context_.frames + frames + framesPerStep - 1) / framesPerStep, 1.0f);
    return mask;
}

} // namespace vantor
