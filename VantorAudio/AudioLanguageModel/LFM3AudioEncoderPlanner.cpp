#include "VantorAudio/AudioLanguageModel/LFM3AudioEncoderPlanner.h"

#include <algorithm>

namespace vantor {

std::vector<LFM3AudioEncoderCall> LFM3AudioEncoderPlanner::push(const LFM3AudioMelBuffer& mel, bool isFinal) {
    if (isFinished_) return {};
    isFinished_ = isFinal;
    pending_.append(mel);
    const std::int64_t framesPerCall = framesPerToken * tokensPerCall_;
    std::vector<LFM3AudioEncoderCall> calls;
    std::int64_t done = 0;
    for (; pending_.frames - done >= framesPerCall; done += framesPerCall)
        calls.push_back(makeCall(pending_.columns(done, done + framesPerCall)));
    pending_ = pending_.columns(done, pending_.frames);
    // The last push returns at least one call, even without audio.
    if (isFinal && (pending_.frames > 0 || calls.empty())) calls.push_back(makeCall(pending_));
    return calls;
}

LFM3AudioEncoderCall LFM3AudioEncoderPlanner::makeCall(const LFM3AudioMelBuffer& mel) {
    LFM3AudioEncoderCall call;
    const std::int64_t frames = contextFrames + framesPerToken * tokensPerCall_;
    call.mel.resize(std::size_t(LFM3AudioMelBuffer::bands * frames));
    for (std::int64_t i = 0; i < LFM3AudioMelBuffer::bands; ++i) {
        const auto band = call.mel.begin() + i * frames;
        std::copy_n(context_.band(i).begin(), context_.frames, band);
        std::copy_n(mel.band(i).begin(), mel.frames, band + contextFrames);
    }
    // The encoder halves the number of frames several times. It needs one mask after the first halving, and
    // another after the second.
    call.m1 = audioMask(/*framesPerMaskValue=*/2, mel.frames);
    call.m2 = audioMask(/*framesPerMaskValue=*/4, mel.frames);

    // The attention mask has a line for each new token. Its columns stand for the 31 tokens before the call,
    // followed by the new ones. The encoder looks at the token itself and the 31 tokens before it.
    constexpr float visible = 0;
    constexpr float ignored = -30000;            // any large negative number that half precision can store
    constexpr std::int64_t earlierTokens = fifo; // the length of the encoder's queue
    const std::int64_t columns = earlierTokens + tokensPerCall_;
    const std::int64_t emptyColumns = std::max<std::int64_t>(earlierTokens - tokenCount_, 0); // at the start
    call.mask.assign(std::size_t(tokensPerCall_ * columns), ignored);
    for (std::int64_t token = 0; token < tokensPerCall_; ++token) {
        const auto line = call.mask.begin() + token * columns;
        const std::int64_t ownColumn = earlierTokens + token;
        const std::int64_t firstVisible = std::max(emptyColumns, ownColumn - earlierTokens);
        std::fill(line + firstVisible, line + ownColumn + 1, visible);
    }

    call.outputRows = (mel.frames + framesPerToken - 1) / framesPerToken;
    tokenCount_ += call.outputRows;
    if (mel.frames >= contextFrames) // otherwise this was the last call
        context_ = mel.columns(mel.frames - contextFrames, mel.frames);
    return call;
}

std::vector<float> LFM3AudioEncoderPlanner::audioMask(std::int64_t framesPerMaskValue,
                                                      std::int64_t newFrames) const {
    std::vector<float> mask(
        std::size_t((contextFrames + framesPerToken * tokensPerCall_) / framesPerMaskValue));
    // The first call has no earlier frames, and begins with padding.
    const std::int64_t firstAudio = (contextFrames - context_.frames) / framesPerMaskValue;
    const std::int64_t audioFrames = context_.frames + newFrames;
    std::fill_n(mask.begin() + firstAudio, (audioFrames + framesPerMaskValue - 1) / framesPerMaskValue, 1.0f);
    return mask;
}

} // namespace vantor
