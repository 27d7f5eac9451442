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

/// Returns the first frame to decode. Those before it are mel context, or were in the previous window, too.
int firstFrame(const TdtWindowOptions& options, std::optional<int> timeJump) {
    if (options.initialTimeIndexOverride) return *options.initialTimeIndexOverride;
    const int contextFrames = options.contextFrameAdjustment;
    if (!timeJump) return contextFrames;
    // `timeJump` is how far decoding went beyond the end of the previous window. If it ended exactly there,
    // and this window has no mel context, the windows are assumed to overlap by the standard length.
    if (*timeJump == 0 && contextFrames == 0) return ASRConstants::standardOverlapFrames;
    return std::max(0, contextFrames + *timeJump);
}

/// The state of one call of the decoder.
class Decoding {
public:
    /// Frames from `length` on aren't decoded.
    Decoding(const TdtConfig& config, const TdtWindowOptions& options, const TokenPieces* vocabulary,
             const EncoderFrameView& frames, int length, TdtModelInference& networks,
             std::optional<int> lastToken)
        : config_(config),
          options_(options),
          vocabulary_(vocabulary),
          frames_(frames),
          length_(length),
          networks_(networks) {
        hypothesis_.lastToken = lastToken;
    }

    /// Call this if the joint network already has the prediction network's latest output.
    void reusePrediction() { isPredictionCurrent_ = true; }
    /// Passes a token to the prediction network, whose output helps to find the next one.
    void feed(int token) {
        networks_.runDecoder(token);
        isPredictionCurrent_ = true;
    }

    /// Decodes the frames from `frame` on. Returns the next frame to read, usually one beyond the window.
    int decode(int frame) {
        int tokenCount = 0, tokensAtFrame = 0, previousTokenFrame = -1;
        for (;;) {
            preparePrediction();
            Token token = tokenAt(frame);
            // A token with the duration 0 is followed by another one at the same frame. The second one always
            // moves on.
            if (token.id != config_.blankId && token.duration == 0 && frame == previousTokenFrame)
                token.duration = 1;
            int nextFrame = frame + token.duration;
            // Skip blank tokens, which stand for no text and last at least one frame.
            while (token.id == config_.blankId && nextFrame < length_) {
                frame = nextFrame;
                token = tokenAt(frame);
                nextFrame = frame + token.duration;
            }
            // A token that lasts until the window's end isn't added. The next window, which overlaps this
            // one, finds it again, or else the final flush does.
            if (nextFrame >= length_) return nextFrame;
            if (++tokenCount > config_.maxTokensPerChunk) return nextFrame;
            add(token, frame);

            tokensAtFrame = frame == previousTokenFrame ? tokensAtFrame + 1 : 1;
            previousTokenFrame = frame;
            // Too many tokens in one frame are a sign of a loop. Skip a frame to leave it.
            if (tokensAtFrame >= config_.maxSymbolsPerStep) {
                previousTokenFrame = -1;
                nextFrame = std::min(length_ - 1, nextFrame + 1);
            }
            frame = nextFrame;
        }
    }

    /// Searches the last frames again for tokens that were missed (the final flush). Tries three frames in
    /// turn, but counts each token as said at `tokenFrame`, so that the tokens stay in order.
    void flush(int tokenFrame) {
        const int frameCount = int(frames_.count());
        const int maxAttempts = config_.maxSymbolsPerStep; // this setting limits the flush, too
        int blanks = 0;                                    // in a row
        for (int attempt = 0; attempt < maxAttempts && blanks < config_.consecutiveBlankLimit; ++attempt) {
            const std::array searchedFrames{tokenFrame, length_ - 1, std::max(0, length_ - 2)};
            const int frame = std::min(frameCount - 1, searchedFrames[std::size_t(attempt) % 3]);
            preparePrediction();
            const Token token = tokenAt(frame, /*anyLanguage=*/true);
            if (token.id == config_.blankId) {
                ++blanks;
            } else {
                blanks = 0;
                add(token, std::min(length_ - 1, tokenFrame));
            }
            tokenFrame = std::min(length_, tokenFrame + std::max(1, token.duration));
        }
    }

    TdtHypothesis& hypothesis() { return hypothesis_; }

private:
    struct Token {
        int id;
        float confidence;
        int duration; ///< at least 1 for a blank
    };

    /// Passes the previous window's last token to the prediction network, again with each call. Does nothing
    /// after `feed`, which each new token calls, or `reusePrediction`.
    void preparePrediction() {
        if (!isPredictionCurrent_) networks_.runDecoder(hypothesis_.lastToken.value_or(config_.blankId));
    }

    /// Returns the likeliest token in a frame, given the tokens before it.
    Token tokenAt(int frame, bool anyLanguage = false) {
        platform::checkCancellation();
        const TdtJointDecision decision = networks_.runJoint(frames_, frame, options_.language.has_value());
        Token token{decision.tokenId, confidenceOf(decision.probability),
                    TdtDurationMapping::mapDurationBin(decision.durationBin, config_.durationBins)};
        if (options_.language && vocabulary_ && !anyLanguage) enforceLanguage(token, decision);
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
        const TokenPieces& vocabulary = *vocabulary_;
        const auto piece = vocabulary.find(token.id);
        const Script script = languageInfo(*options_.language).script;
        if (token.id != config_.blankId && piece != vocabulary.end() &&
            !TokenLanguageFilter::matches(piece->second, script))
            replace(
                TokenLanguageFilter::filterTopK(decision.topKIds, decision.topKLogits, vocabulary, script));
        // In French, the model also writes English words.
        if (options_.language == Language::french)
            replace(TokenLanguageFilter::replaceEnglish(token.id, decision.topKIds, decision.topKLogits,
                                                        vocabulary, config_.blankId));
    }

    /// Records a token, and passes it to the prediction network.
    void add(const Token& token, int frame) {
        const int globalFrame = options_.globalFrameOffset + frame;
        const auto firstWantedFrame = options_.emitTokensAfterGlobalFrame; // included, despite "after"
        if (!firstWantedFrame || globalFrame >= *firstWantedFrame) {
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
    const TdtWindowOptions& options_;
    const TokenPieces* const vocabulary_; ///< to check the tokens' language; if null, any is accepted
    const EncoderFrameView& frames_;
    const int length_; ///< frames with sound; later ones aren't decoded
    TdtModelInference& networks_;
    TdtHypothesis hypothesis_;
    bool isPredictionCurrent_ = false;
};

} // namespace

TdtHypothesis TdtDecoderV3::decodeWithTimings(const EncodedWindow& window, const TdtWindowOptions& options,
                                              TdtDecoderState& state, const TokenPieces* vocabulary,
                                              const std::set<int>& punctuationTokenIds) const {
    TdtHypothesis nothing;
    nothing.decState = state;
    if (window.encoderSequenceLength < 2) return nothing; // too short for speech
    const EncoderFrameView frames(window.encoderOutput, window.encoderSequenceLength,
                                  config_.encoderHiddenSize);
    const int start = firstFrame(options, state.timeJump);
    const int length = std::min(window.actualAudioFrames, window.encoderSequenceLength);
    if (start >= length) return nothing;

    const TdtConfig& config = config_.tdtConfig;
    TdtModelInference networks(decoder_, joint_, config_.encoderHiddenSize, state);
    Decoding decoding(config, options, vocabulary, frames, length, networks, state.lastToken);
    if (state.predictorOutput) {
        networks.normalizeDecoderProjection(*state.predictorOutput); // despite the name, only copies
        decoding.reusePrediction();
    } else if (!state.lastToken) {
        state.hiddenState.fill(0);
        state.cellState.fill(0);
        decoding.feed(config.blankId);
    }
    const int nextFrame = decoding.decode(start);
    if (options.isLastChunk) decoding.flush(nextFrame);

    TdtHypothesis hypothesis = std::move(decoding.hypothesis());
    hypothesis.decState = state; // before `lastToken` and `timeJump` are updated
    state.lastToken = hypothesis.lastToken;
    // A new sentence doesn't continue from the saved output.
    if (state.lastToken && punctuationTokenIds.contains(*state.lastToken)) state.predictorOutput.reset();
    state.timeJump = options.isLastChunk ? std::nullopt : std::optional(nextFrame - length);
    return hypothesis;
}

} // namespace vantor
