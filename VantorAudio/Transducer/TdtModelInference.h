#pragma once

#include "Platform/Models/MLModel.h"
#include "VantorAudio/Recognition/EncoderFrameView.h"
#include "VantorAudio/Transducer/TdtDecoderState.h"

#include <cstdint>
#include <span>

namespace vantor {

/// The joint network's result for one frame.
struct TdtJointDecision {
    int tokenId = 0;
    float probability = 0;
    int durationBin = 0; ///< the duration class; see TdtConfig::durationBins
    /// The best tokens and their scores, if requested and supported. Valid until the next call of `runJoint`.
    std::span<const int> topKIds = {};
    std::span<const float> topKLogits = {};
};

/// Runs the two small networks of a transducer for one window. The prediction network follows the tokens
/// found so far. The joint network combines its output with a frame of sound and predicts the next token.
///
/// The arrays are allocated once, for speed. Throws ASRError `processingFailed` for unexpected results. Not
/// thread-safe.
class TdtModelInference {
public:
    /// `runDecoder` updates the arrays of `state` in place.
    TdtModelInference(const platform::MLModel& decoder, const platform::MLModel& joint, int encoderHiddenSize,
                      const TdtDecoderState& state);

    /// Feeds a token to the prediction network. The next calls of `runJoint` use its output.
    void runDecoder(int token);
    /// Makes `runJoint` use an earlier output of the prediction network, of shape [1, 640, 1] or [1, 1, 640].
    void normalizeDecoderProjection(const platform::MLMultiArray& projection);
    /// Returns what the joint network predicts for a frame. `needsTopK` requests the best tokens, too.
    TdtJointDecision runJoint(const EncoderFrameView& encoderFrames, std::int64_t frame, bool needsTopK);

private:
    const platform::MLModel decoder_, joint_;
    const platform::MLMultiArray token_, encoderStep_, decoderStep_;
    const platform::MLDictionaryFeatureProvider decoderInput_, jointInput_;
    const platform::MLPredictionOptions decoderOptions_, jointOptions_;
    platform::MLModel::Features decision_;
};

} // namespace vantor
