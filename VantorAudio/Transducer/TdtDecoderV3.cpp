#include "VantorAudio/Transducer/TdtDecoderV3.h"

#include "Platform/Tasks/Cancellation.h"
#include "VantorAudio/Transducer/TdtModelInference.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace vantor {
namespace {

/// Returns the probability, limited to the range from 0 to 1. NaN and infinities count as 0.
float confidenceOf(float probability) {
    return std::isfinite(probability) ? std::clamp(probability, 0.0f, 1.0f) : 0;
}

/// Returns the first frame to decode. Those before it are context, or were covered by the last window.
int firstFrame(const TdtWindowPlacement& placement, std::optional<int> timeJump) {
    if (placement.initialTimeIndexOverride) return *placement.initialTimeIndexOverride;
    if (!timeJump) return placement.contextFrameAdjustment;
    // The last window was read exactly to its end, so this one begins with the standard overlap.
    if (*timeJump == 0 && placement.contextFrameAdjustment == 0) return ASRConstants::standardOverlapFrames;
    return std::max(0, *timeJump + placement.contextFrameAdjustment);
}

/// The state of one call of the decoder.
class Decoding {
public:
    Decoding(const TdtConfig& config, const TdtWindowPlacement& placement, const TokenPieces* vocabulary,
             const EncoderFrameView& frames, int length, TdtModelInference& networks,
             std::optional<int> lastToken)
        : config_(config),
          placement_(placement),
          vocabulary_(placement.language ? vocabulary : nullptr),
          frames_(frames),
          length_(length),
          networks_(networks) {
        hypothesis_.lastToken = lastToken;
    }

    /// Tells that the joint network already has the prediction network's latest output.
    void reusePrediction() { isPredictionCurrent_ = true; }
    void feed(int token) {
        networks_.runDecoder(token);
        isPredictionCurrent_ = true;
    }

    /// Decodes the frames from `time` on. Returns the next frame to read, which is usually beyond the window.
    int decode(int time) {
        int tokenCount = 0, tokensAtFrame = 0, lastFrame = -1;
        for (;;) {
            Token token = nextToken(time);
            // A token with the duration 0 is followed by another one at the same frame. The second one always
            // moves on.
            if (token.id != config_.blankId && token.duration == 0 && time == lastFrame && tokensAtFrame > 0)
                token.duration = 1;
            int next = time + token.duration;
            // A blank token stands for no text, so the prediction network needn't follow it.
            while (token.id == config_.blankId && next < length_) {
                time = next;
                token = read(time);
                next = time + token.duration;
            }
            if (next >= length_ || ++tokenCount > config_.maxTokensPerChunk) return next;
            add(token, time);

            tokensAtFrame = time == lastFrame ? tokensAtFrame + 1 : 1;
            lastFrame = time;
            // Too many tokens in one frame are a sign of a loop. Skip a frame to leave it.
            if (tokensAtFrame >= config_.maxSymbolsPerStep) {
                tokensAtFrame = 0;
                lastFrame = -1;
                next = std::min(length_ - 1, next + 1);
            }
            time = next;
        }
    }

    /// Searches the last frames again for tokens that were missed: the final flush. Tries up to three frames
    /// in turn.
    void flush(int time) {
        const int frameCount = int(frames_.count());
        for (int attempt = 0, blanks = 0;
             attempt < config_.maxSymbolsPerStep && blanks < config_.consecutiveBlankLimit; ++attempt) {
            const std::array candidates{time, length_ - 1, std::max(0, length_ - 2)};
            const Token token =
                nextToken(std::min(frameCount - 1, candidates[std::size_t(attempt) % 3]), /*filtered=*/false);
            if (token.id == config_.blankId) {
                ++blanks;
            } else {
                blanks = 0;
                add(token, std::min(length_ - 1, time));
            }
            time = std::min(length_, time + std::max(1, token.duration));
        }
    }

    TdtHypothesis& hypothesis() { return hypothesis_; }

private:
    struct Token {
        int id;
        float confidence;
        int duration; ///< at least 1 for a blank
    };

    /// Returns the likeliest token in a frame. If the last token is from an earlier window, the prediction
    /// network gets it again first, each time until a new token is found.
    Token nextToken(int frame, bool filtered = true) {
        if (!isPredictionCurrent_) networks_.runDecoder(hypothesis_.lastToken.value_or(config_.blankId));
        return read(frame, filtered);
    }

    Token read(int frame, bool filtered = true) {
        platform::checkCancellation();
        const TdtJointDecision decision = networks_.runJoint(frames_, frame, placement_.language.has_value());
        Token token{decision.tokenId, confidenceOf(decision.probability),
                    TdtDurationMapping::mapDurationBin(decision.durationBin, config_.durationBins)};
        if (filtered && vocabulary_) enforceLanguage(token, decision);
        if (token.id == config_.blankId) token.duration = std::max(1, token.duration);
        return token;
    }

    /// Replaces a token that doesn't fit the language with the next likeliest one that does, if there is one.
    void enforceLanguage(Token& token, const TdtJointDecision& decision) const {
        const auto replace = [&](const std::optional<TokenLanguageFilter::Choice>& choice) {
            if (!choice) return;
            token.id = choice->tokenId;
            token.confidence = choice->probability;
        };
        const auto piece = vocabulary_->find(token.id);
        const Script script = languageInfo(*placement_.language).script;
        if (token.id != config_.blankId && piece != vocabulary_->end() &&
            !TokenLanguageFilter::matches(piece->second, script))
            replace(
                TokenLanguageFilter::filterTopK(decision.topKIds, decision.topKLogits, *vocabulary_, script));
        if (placement_.language == Language::french)
            replace(TokenLanguageFilter::replaceEnglish(token.id, decision.topKIds, decision.topKLogits,
                                                        *vocabulary_, config_.blankId));
    }

    /// Records a token, and passes it to the prediction network.
    void add(const Token& token, int frame) {
        const int globalFrame = placement_.globalFrameOffset + frame;
        if (!placement_.emitTokensAfterGlobalFrame || globalFrame >= *placement_.emitTokensAfterGlobalFrame) {
            hypothesis_.ySequence.push_back(token.id);
            hypothesis_.timestamps.push_back(globalFrame);
            hypothesis_.tokenConfidences.push_back(token.confidence);
            hypothesis_.tokenDurations.push_back(token.duration);
            hypothesis_.score += token.confidence;
        } else {
            hypothesis_.suppressedTokens.push_back(token.id);
            hypothesis_.suppressedTimestamps.push_back(globalFrame);
        }
        hypothesis_.lastToken = token.id;
        feed(token.id);
    }

    const TdtConfig& config_;
    const TdtWindowPlacement& placement_;
    const TokenPieces* const vocabulary_; ///< null if any language is accepted
    const EncoderFrameView& frames_;
    const int length_; ///< frames with sound
    TdtModelInference& networks_;
    TdtHypothesis hypothesis_;
    bool isPredictionCurrent_ = false;
};

} // namespace

TdtHypothesis TdtDecoderV3::decodeWithTimings(const EncodedWindow& window,
                                              const TdtWindowPlacement& placement, TdtDecoderState& state,
                                              const TokenPieces* vocabulary,
                                              const std::set<int>& punctuationTokenIds) const {
    TdtHypothesis nothing;
    nothing.decState = state;
    if (window.encoderSequenceLength < 2) return nothing;
    const EncoderFrameView frames(window.encoderOutput, window.encoderSequenceLength,
                                  config_.encoderHiddenSize);
    const int start = firstFrame(placement, state.timeJump);
    const int length = std::min(window.actualAudioFrames, window.encoderSequenceLength);
    if (start >= length) return nothing;

    const TdtConfig& config = config_.tdtConfig;
    TdtModelInference networks(decoder_, joint_, config_.encoderHiddenSize, state);
    Decoding decoding(config, placement, vocabulary, frames, length, networks, state.lastToken);
    if (state.predictorOutput) {
        networks.normalizeDecoderProjection(*state.predictorOutput);
        decoding.reusePrediction();
    } else if (!state.lastToken) {
        state.hiddenState.fill(0);
        state.cellState.fill(0);
        decoding.feed(config.blankId);
    }
    const int end = decoding.decode(start);
    if (placement.isLastChunk) decoding.flush(end);

    TdtHypothesis hypothesis = std::move(decoding.hypothesis());
    hypothesis.decState = state;
    state.lastToken = hypothesis.lastToken;
    if (state.lastToken && punctuationTokenIds.contains(*state.lastToken)) state.predictorOutput.reset();
    state.timeJump = placement.isLastChunk ? std::nullopt : std::optional(end - length);
    return hypothesis;
}

} // namespace vantor
